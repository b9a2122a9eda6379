/*
 * Two ways of reading a GUID from text are checked against one constant: a strict parser for the
 * dashed form with or without braces, and a lenient one that collects hex digits. The sixteen
 * bytes of the constant differ from one another, so a swapped pair of bytes would show.
 */
#include "tuva/guid.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace tuva {
namespace {

constexpr Guid kGuid{0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                     0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

TEST(GuidTest, ShowsTheBytesInOrder) {
    EXPECT_EQ(FormatGuid(kGuid), "00112233-4455-6677-8899-AABBCCDDEEFF");
    EXPECT_EQ(GuidFromString("00112233-4455-6677-8899-AABBCCDDEEFF"), kGuid);
    EXPECT_EQ(GuidFromString("{00112233-4455-6677-8899-aabbccddeeff}"), kGuid);
}

TEST(GuidTest, RejectsInvalidText) {
    for (const char* text :
         {"", "{00112233-4455-6677-8899-AABBCCDDEEFF", "00112233-4455-6677-8899-AABBCCDDEEFF}}",
          "00112233 4455-6677-8899-AABBCCDDEEFF", "0011223G-4455-6677-8899-AABBCCDDEEFF",
          "-0112233-4455-6677-8899-AABBCCDDEEFF", "00112233445566778899AABBCCDDEEFF"}) {
        Guid guid = kGuid;
        // A failure code leaves the output untouched; the overload without an output throws for
        // the same text.
        EXPECT_EQ(GuidFromString(text, guid), eGUIDSyntaxError) << text;
        EXPECT_EQ(guid, kGuid);
        EXPECT_THROW(GuidFromString(text), std::runtime_error);
    }
}

TEST(GuidTest, IgnoresOtherCharactersInHexText) {
    EXPECT_EQ(ParseGuidHexText(u"{00112233-4455-6677-8899-aabbccddeeff}"), kGuid);
    // One digit after the 32nd is ignored, whereas two more, a seventeenth byte, are an error.
    EXPECT_EQ(ParseGuidHexText(u"00112233445566778899 AABBCCDDEEFF, 0"), kGuid);
    EXPECT_THROW(ParseGuidHexText(u"00112233445566778899AABBCCDDEE"), std::runtime_error);
    EXPECT_THROW(ParseGuidHexText(u"00112233445566778899AABBCCDDEEFF00"), std::runtime_error);
}

}  // namespace
}  // namespace tuva
