// Encodes texts for use in URLs.
#pragma once

#include "tuva/exception.h"
#include "tuva/text.h"

namespace pp::url_utils {

// Keeps letters, digits, and "-._~". Encodes every other byte of the UTF-8 text, as in "%C3".
inline tuva::result_t EncodeUrlUtf16(std::u16string_view text, tuva::string16_t& encoded) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        constexpr std::string_view kMarks = "-._~", kDigits = "0123456789ABCDEF";
        tuva::string16_t out;
        for (const char c : tuva::text::Utf16ToUtf8(text)) {
            const auto byte = static_cast<std::uint8_t>(c);
            if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                kMarks.find(c) != kMarks.npos)
                out += byte;
            else
                out += {u'%', char16_t(kDigits[byte >> 4]), char16_t(kDigits[byte & 0xF])};
        }
        encoded = std::move(out);
    });
}

}  // namespace pp::url_utils
