#include "tuva/base64.h"

#include <string>

namespace tuva::text {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

string8_t EncodeBase64(std::span<const std::uint8_t> bytes) {
    string8_t text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t at = 0; at < bytes.size(); at += 3) {
        const std::size_t count = std::min<std::size_t>(3, bytes.size() - at);
        std::uint32_t bits = 0;
        for (std::size_t i = 0; i < 3; ++i) bits = bits << 8 | (i < count ? bytes[at + i] : 0);
        for (std::size_t i = 0; i < 4; ++i) text += i <= count ? kAlphabet[bits >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

vector_t<std::uint8_t> DecodeBase64(std::string_view text, Base64Options options) {
    vector_t<std::uint8_t> bytes;
    bytes.reserve(text.size() / 4 * 3 + 3);
    std::uint32_t bits = 0;
    int digits = 0, padding = 0;  // in the current group
    for (const char character : text) {
        const std::size_t digit = kAlphabet.find(character);
        if (digit == kAlphabet.npos) {
            if (character == '=' && options.paddingOptional) continue;
            if (character == '=' && digits >= 2 && digits + padding < 4) {
                ++padding;
            } else if (!options.skipInvalid) {
                throw bad_base64_character_exception();
            }
            continue;
        }
        if (padding)
            throw exception("Base64 encoded sequence unexpectedly continues after padding characters!");
        bits = bits << 6 | static_cast<std::uint32_t>(digit);
        if (++digits < 4) continue;
        for (const int shift : {16, 8, 0}) bytes.push_back(static_cast<std::uint8_t>(bits >> shift));
        digits = 0;
    }
    const int last = digits + padding - 1;
    if (digits == 1 || (digits && last < 3 && !options.paddingOptional))
        throw exception("Base64 encoded sequence unexpectedly ended after byte " + std::to_string(last));
    bits <<= 6 * (4 - digits);
    for (int i = 1; i < digits; ++i) bytes.push_back(static_cast<std::uint8_t>(bits >> (24 - 8 * i)));
    return bytes;
}

}  // namespace tuva::text
