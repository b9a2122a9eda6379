/*
 * Runs DecodeBase64 over a table of texts and options that lead to bytes or to an exception, and
 * EncodeBase64 over growing prefixes of one byte array.
 */
#include "tuva/base64.h"

#include <gmock/gmock.h>

#include <optional>

namespace tuva::text {
namespace {

// Without bytes the text must be refused: if it were decoded, the result would be compared with
// "an error" and the test would fail.
struct Case {
    std::string_view text;
    Base64Options options;
    std::optional<std::string_view> bytes;
    std::string_view error = {};
};
constexpr Base64Options kStrict{};
constexpr Base64Options kPaddingOptional{.paddingOptional = true};
constexpr Base64Options kLenient{.paddingOptional = true, .skipInvalid = true};
constexpr std::string_view kContinues =
    "Base64 encoded sequence unexpectedly continues after padding characters!";

// The number in a message is the last character's place in its group of four, counted from 0: the
// last of the six in QUJDQU has index 5, and 5 % 4 = 1. Padding after a full group is skipped by
// kLenient but invalid for kStrict.
constexpr Case kCases[] = {
    {"", kStrict, ""},
    {"QUJD", kStrict, "ABC"},
    {"QUI=", kStrict, "AB"},
    {"QQ==", kStrict, "A"},
    {"QUJDQUI", kPaddingOptional, "ABCAB"},
    {"QUJD\n", kLenient, "ABC"},
    {"QUJD==", kLenient, "ABC"},
    {"QUJDR", kLenient, {}, "Base64 encoded sequence unexpectedly ended after byte 0"},
    {"QUJDQU", kStrict, {}, "Base64 encoded sequence unexpectedly ended after byte 1"},
    {"QUI", kStrict, {}, "Base64 encoded sequence unexpectedly ended after byte 2"},
    {"QQ=", kStrict, {}, "Base64 encoded sequence unexpectedly ended after byte 2"},
    {"QUI=QUJD", kStrict, {}, kContinues},
    {"QQ=Q", kStrict, {}, kContinues},
    {"QUJD=", kStrict, {}, "Invalid base64 character encountered"},
    {"QU D", kStrict, {}, "Invalid base64 character encountered"},
};

TEST(Base64, DecodesTextAndReportsErrors) {
    for (const auto& [text, options, bytes, error] : kCases) {
        try {
            const auto decoded = DecodeBase64(text, options);
            EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(decoded.data()), decoded.size()),
                      bytes.value_or("an error"))
                << text;
        } catch (const exception& caught) {
            EXPECT_THAT(caught.what(), testing::HasSubstr(error)) << text;
        }
    }
}

TEST(Base64, EncodesWithPadding) {
    // 0xFB and 0xFF bring out + and /: the bits of FB FF 41 split into 62, 63, 61 and 1, which is
    // +/9B.
    const std::uint8_t bytes[] = {0xFB, 0xFF, 0x41, 0x42};
    const std::string_view expected[] = {"", "+w==", "+/8=", "+/9B", "+/9BQg=="};
    for (std::size_t count = 0; count <= std::size(bytes); ++count)
        EXPECT_EQ(EncodeBase64({bytes, count}), expected[count]);
}

}  // namespace
}  // namespace tuva::text
