// Settings of traffic inspection, which this product doesn't have. Old settings files contain them.
#pragma once

#include "tuva/structure.h"

namespace tuva {

inline constexpr char16_t TrustedUrlsServiceName[] = u"traffic_processing.traffic_monitor.TrustedUrls";

// Old files hold these records, so keep the IDs and the fields listed in TUVA_RECORD; after a
// change, they may no longer match.
struct TrustedUrl {
    string16_t url;
    bool flag = false;
    TUVA_RECORD(TrustedUrl, 0x40F68D7B, url, flag)
};
struct TrustedUrlsSettings {
    bool UseTrustedSites = false;
    vector_t<TrustedUrl> urls;
    TUVA_RECORD(TrustedUrlsSettings, 0x40F68D7A, UseTrustedSites, urls)
};

// Shared by exclusions and trusted applications: a change here affects both.
struct ApplicationEntry {
    string16_t path;
    TUVA_RECORD(ApplicationEntry, 0x4BAB601D, path)
};
struct TrafficProcessingSettings {
    // A separate number from the record ID 0x35A4CEF6 in TUVA_RECORD; neither can replace the
    // other.
    static constexpr std::uint32_t kKey = 0xE750E572;
    vector_t<ApplicationEntry> exclusions1, exclusions2, exclusions3;  // paths are masks
    TUVA_RECORD(TrafficProcessingSettings, 0x35A4CEF6, exclusions1, exclusions2, exclusions3)
};
struct TrustedApplicationsSettings {
    static constexpr std::uint32_t kKey = 0xE80A6845;
    vector_t<ApplicationEntry> applications;
    TUVA_RECORD(TrustedApplicationsSettings, 0x4BAB601C, applications)
};

}  // namespace tuva
