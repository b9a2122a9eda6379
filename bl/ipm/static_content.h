// The .cnt files of the shipped content, in JSON.
//
//   {"contents": [{"filter": "Localization=de",
//                  "content": {"type": 210950512, "value": {"contentId": "00112233-...", "items": []}}}]}
#pragma once

#include "tuva/structure.h"

namespace bl::ipm {

struct StaticContentRecord {
    tuva::string8_t filter;  // evaluated by the engine
    tuva::any_struct_t content;
    TUVA_RECORD(StaticContentRecord, 0x9F596F99, filter, content)
};
struct StaticContentFile {
    tuva::vector_t<StaticContentRecord> contents;
    TUVA_RECORD(StaticContentFile, 0x6968246F, contents)
};

// '?' matches one character of a name, '*' any number of them, and "**" also separators. Ignores case and the
// kind of separator.
bool WildcardMask(std::u16string_view name, std::u16string_view mask);

}  // namespace bl::ipm
