#include "ostrel/text_writer.h"

#include <gtest/gtest.h>

#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"

namespace ost {
namespace {

TEST(TextWriterTest, WritesValuesAndCountsEmptyOnes) {
    EXPECT_EQ(SerializableToString(nullptr), "(null)");
    SwitchAndLimit pair;
    pair.enabled = pair.limit = 0;
    EXPECT_EQ(SerializableToString(&pair), "2 empty or null value(s)");
    pair.enabled = 5;
    EXPECT_EQ(SerializableToString(&pair), "enabled = 5\n\tand 1 empty or null value(s)");

    cProfileEntry entry;
    entry.name = u"\u00e9";
    entry.reserved3 = {7, 300};
    EXPECT_EQ(SerializableToString(&entry),
              "name = \"\xC3\xA9\"\n\treserved2 = ffffffffffffffff\n\treserved3[0] = 7\n\t"
              "reserved3[1] = 300 (0x12c)\n\tand 2 empty or null value(s)");
}

TEST(TextWriterTest, NeverWritesSecrets) {
    cBLSettings settings;
    settings.passwordProtection.passwordHash = settings.passwordProtection.passwordSalt = u"hidden";
    settings.proxy.password = u"hidden";
    auto account = std::make_unique<cTaskRunAs>();
    account->password = u"hidden";
    settings.extension = std::move(account);
    settings.proxy.userName = u"shown";
    const std::string text = SerializableToString(&settings);
    EXPECT_NE(text.find("userName = \"shown\""), std::string::npos);
    EXPECT_EQ(text.find("hidden"), std::string::npos);
}

TEST(TextWriterTest, WritesNumbersThatLookLikeFlagsInHexadecimal) {
    EXPECT_EQ(FormatUnsigned(7, NumberForm::Both), "7");
    EXPECT_EQ(FormatUnsigned(300, NumberForm::Both), "300 (0x12c)");
    EXPECT_EQ(FormatUnsigned(65536, NumberForm::Decimal), "0x10000");
    EXPECT_EQ(FormatUnsigned(0xFFFFFFFF, NumberForm::Decimal), "0xffffffff");
    EXPECT_EQ(FormatUnsigned(0, NumberForm::Hexadecimal), "0x0");
    EXPECT_EQ(FormatSigned(-1), "ffffffffffffffff");
    EXPECT_EQ(FormatSigned(-10), "-10 (0xfffffffffffffff6)");
}

}  // namespace
}  // namespace ost
