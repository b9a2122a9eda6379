#include "tuva/windows/scrambled_name.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/system.h"

namespace tuva {
namespace {

TEST(ScrambledNameTest, DependsOnComputerAndSalt) {
    winapi::Machine machine;
    machine.facts()->computerName = u"ab";  // 'A' ^ 'B' is 3
    // 'Q' ^ 'M' ^ 'X' is 0x44, so each character changes by 0x47.
    EXPECT_EQ(ScrambleName(u"Marker", u"qmx"), u"a26352c2235");
    EXPECT_EQ(ScrambleName(u"Marker", u"QMX"), u"a26352c2235");
    // Without a salt, the program's name is used: "service".
    EXPECT_EQ(ScrambleName(u"M_", u""), u"131");
    EXPECT_EQ(ScrambleName(std::u16string(200, u'M'), u"").size(), 259);
    machine.facts()->computerName = u"ac";
    EXPECT_NE(ScrambleName(u"Marker", u"qmx"), u"a26352c2235");
    machine.Fail("GetComputerNameA", {.error = 5});
    EXPECT_FALSE(ScrambleName(u"Marker", u"qmx").empty());
}

}  // namespace
}  // namespace tuva
