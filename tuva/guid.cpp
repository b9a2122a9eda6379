#include "tuva/guid.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <stdexcept>

#include "tuva/exception.h"
#include "winapi/com.h"

namespace tuva {
namespace {

constexpr std::size_t kTextLength = 36;

bool HasHyphenBefore(std::size_t byte) {
    return byte == 4 || byte == 6 || byte == 8 || byte == 10;
}

bool ParseByte(std::string_view digits, std::uint8_t& byte) {
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), byte, 16);
    return error == std::errc() && end == digits.end();
}

}  // namespace

result_t GuidFromString(std::string_view text, Guid& guid) {
    if (text.size() == kTextLength + 2 && text.front() == '{' && text.back() == '}')
        text = text.substr(1, kTextLength);
    if (text.size() != kTextLength) return eGUIDSyntaxError;
    Guid bytes;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (HasHyphenBefore(i)) {
            if (text.front() != '-') return eGUIDSyntaxError;
            text.remove_prefix(1);
        }
        if (!ParseByte(text.substr(0, 2), bytes[i])) return eGUIDSyntaxError;
        text.remove_prefix(2);
    }
    guid = bytes;
    return sOk;
}

Guid GuidFromString(std::string_view text) {
    Guid guid;
    if (Failed(GuidFromString(text, guid))) throw std::runtime_error("Bad guid syntax");
    return guid;
}

Guid ParseGuidHexText(std::u16string_view text) {
    std::string digits;
    for (const char16_t unit : text) {
        // Only the low byte of each unit counts.
        const char c = static_cast<char>(unit);
        const char lower = c | 0x20;
        if ((c >= '0' && c <= '9') || (lower >= 'a' && lower <= 'f')) digits += c;
        if (digits.size() > 33) throw std::runtime_error("Invalid GUID. Too much hexes");
    }
    if (digits.size() < 32) throw std::runtime_error("Invalid GUID. Not enough hexes");
    Guid guid;
    for (std::size_t i = 0; i < guid.size(); ++i)
        ParseByte(std::string_view(digits).substr(2 * i, 2), guid[i]);
    return guid;
}

Guid NewGuid() {
    winapi::GUID made;
    Check(winapi::CoCreateGuid(&made) == winapi::S_OK);
    const std::uint64_t head = std::uint64_t{made.Data1} << 32 | std::uint64_t{made.Data2} << 16 | made.Data3;
    Guid guid;
    for (std::size_t i = 0; i < 8; ++i) guid[i] = static_cast<std::uint8_t>(head >> (56 - 8 * i));
    std::ranges::copy(made.Data4, guid.begin() + 8);
    return guid;
}

string8_t FormatGuid(const Guid& guid) {
    string8_t text;
    for (std::size_t i = 0; i < guid.size(); ++i) {
        char digits[4];
        std::snprintf(digits, sizeof(digits), HasHyphenBefore(i) ? "-%02X" : "%02X", guid[i]);
        text += digits;
    }
    return text;
}

string8_t FormatGuidBraced(const Guid& guid) {
    return "{" + FormatGuid(guid) + "}";
}

}  // namespace tuva
