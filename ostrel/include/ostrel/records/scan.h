// Settings of scan tasks. Members named "value" are only stored.
#pragma once

#include "ostrel/records/config.h"

namespace ost {

struct ScanOptions : Record<ScanOptions, 0xF1A00> {
    std::uint32_t value1 = 0, value2 = 0, value3 = 0, value4 = 0, value5 = 0, value6 = 0, value7 = 0,
                  value8 = 0, value9 = 0;
    OST_RECORD(ScanOptions, value1, value2, value3, value4, value5, value6, value7, value8, value9)
};

struct ScanSettings : Record<ScanSettings, 0xF5100, 0, TaskSettings> {
    ScanOptions options;
    SerializablePtr ForUnchangedObjects;  // ScanOptions or null
    OST_RECORD(ScanSettings, options, ForUnchangedObjects)
};

struct TrustedSite : Record<TrustedSite, 0x9C550900> {
    std::uint32_t flag = 0;
    String url;
    OST_RECORD(TrustedSite, flag, url)
};

// Settings of the profile "httpscan".
struct HttpScanSettings : Record<HttpScanSettings, HashName("HttpScanSettings"), 0, TaskSettings> {
    std::uint32_t UseTrustedSites = 0;
    tuva::vector_t<TrustedSite> trustedSites;
    OST_RECORD(HttpScanSettings, UseTrustedSites, trustedSites)
};

}  // namespace ost
