// The server's content, as one JSON document:
//
//   {"secondsTillNextRequest": 3600,
//    "items": [{"id": "00112233-4455-6677-8899-AABBCCDDEEFF", "locale": "de", "readState": 1,
//               "filter": "OsInfo.PlatformBits=64",
//               "content": {"type": 643774956, "value": {"settings": []}}}]}
//
// Only "items", "id", and "content" with its type and value are required. The type is a serialization ID, or
// text that the module converts to one.
#pragma once

#include <chrono>

#include "tuva/host/ipm_component.h"
#include "tuva/service_locator.h"

namespace host::ipm {

struct Document {
    struct Item {
        tuva::SerId type;
        tuva::string16_t locale;  // empty: all locales
        tuva::string8_t filter;
        tuva::InterfacePtr<ipm_pdk::IContent> content;
    };

    std::chrono::seconds tillNextRequest = std::chrono::hours(3);
    std::vector<Item> items;
};

// Throws if the document is damaged. Traces and skips items that can't be read.
Document ReadDocument(const tuva::ObjectEnvironment& environment, std::string_view text,
                      const tuva::string16_t& cacheFolder);

}  // namespace host::ipm
