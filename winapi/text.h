// UTF-8, UTF-16, and comparisons that ignore case.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace winapi {

std::string ToUtf8(std::u16string_view text);
std::u16string ToUtf16(std::string_view text);

std::optional<std::uint32_t> ParseNumber(std::string_view digits);

char16_t FoldCase(char16_t unit);
std::u16string FoldCase(std::u16string_view text);
bool EqualNoCase(std::u16string_view a, std::u16string_view b);

inline std::u16string_view View(const char16_t* text) {
    return text ? std::u16string_view(text) : std::u16string_view();
}

inline std::u16string FileName(std::u16string_view path) {
    return std::u16string(path.substr(path.find_last_of(u"\\/") + 1));
}

// Orders the keys of maps that ignore case.
struct NoCaseLess {
    using is_transparent = void;
    bool operator()(std::u16string_view a, std::u16string_view b) const;
};

}  // namespace winapi
