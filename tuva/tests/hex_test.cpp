/*
 * Checks eight-digit number output and the round trip between bytes and hex text, where decoding
 * accepts both cases and skips white space between bytes.
 */
#include "tuva/hex.h"

#include <gtest/gtest.h>

namespace tuva {
namespace {

TEST(HexTest, FormatsNumbersWithEightDigits) {
    EXPECT_EQ(FormatHex32(0x1F), "0x0000001f");
}

TEST(HexTest, ConvertsBytesToTextAndBack) {
    const vector_t<std::uint8_t> bytes = {0x0A, 0xFF};
    EXPECT_EQ(ToLowerHexString(bytes), "0aff");
    EXPECT_EQ(DecodeHexText(u"0aff"), bytes);
    EXPECT_EQ(DecodeHexText(u" 0A\t fF\r\n"), bytes);
    // The position counts from zero and names the start of the failing pair: "0G" reports 0,
    // although G is at 1.
    for (const auto& [text, position] :
         {std::pair(u"ABC", "2"), std::pair(u"0G", "0"), std::pair(u"0a f", "3")}) {
        try {
            DecodeHexText(text);
            ADD_FAILURE();
        } catch (const std::invalid_argument& error) {
            EXPECT_EQ(std::string(error.what()), std::string("bad hex character at position ") + position);
        }
    }
}

}  // namespace
}  // namespace tuva
