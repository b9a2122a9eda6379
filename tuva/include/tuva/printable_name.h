// Makes names from external sources safe to print in traces and on consoles.
#pragma once

#include <string>

#include "tuva/text.h"

namespace tuva {

// Escapes characters that would start a line, control a terminal, or hide adjacent text, such as "\x1b".
inline std::string PrintableName(std::u16string_view name) {
    string16_t printable;
    for (const char16_t unit : name) {
        const auto between = [unit](char16_t first, char16_t last) { return unit >= first && unit <= last; };
        if (unit < u' ' || between(0x7F, 0x9F) || between(0x2028, 0x202E) || between(0x2066, 0x2069)) {
            printable += u"\\x" + ToString16(unsigned{unit}, {.width = 2, .base = 16, .fill = '0'});
        } else {
            printable += unit;
        }
    }
    return std::string(text::Utf16ToUtf8(printable));
}
inline std::string PrintableName(std::string_view name) {
    string16_t wide;
    if (Succeeded(text::Utf8ToUtf16(name, wide))) return PrintableName(wide);
    wide.clear();
    for (const char byte : name) wide += byte < 0 ? u'?' : char16_t(byte);  // not UTF-8
    return PrintableName(wide);
}

}  // namespace tuva
