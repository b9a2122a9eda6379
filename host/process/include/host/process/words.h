// Converts between the console's UTF-8 and the product's UTF-16.
#pragma once

#include "host/process/require.h"
#include "tuva/text.h"

namespace host {

inline std::string Narrow(std::u16string_view text) {
    return std::string(tuva::text::Utf16ToUtf8(text));
}

// Throws if the text isn't valid UTF-8.
inline tuva::string16_t Wide(std::string_view word) {
    tuva::string16_t text;
    Require(Succeeded(tuva::text::Utf8ToUtf16(word, text)), "this text isn't valid UTF-8");
    return text;
}

}  // namespace host
