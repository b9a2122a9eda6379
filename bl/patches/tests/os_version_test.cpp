#include "bl/patches/os_version.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"

namespace patch_metadata {
namespace {

TEST(OsVersionTest, ReadsAsterisksAsMissingValues) {
    const OsVersion version = ParseOsVersion(u"10..0.19045abc.*.anything.-1.x64");
    EXPECT_EQ(version.major, 10);
    EXPECT_EQ(version.minor, 0);
    EXPECT_EQ(version.build, 19045);
    EXPECT_EQ(version.number4, std::nullopt);
    EXPECT_EQ(version.number6, 0xFFFFFFFF);
    EXPECT_EQ(version.text7, u"x64");
    EXPECT_EQ(ParseOsVersion(u"*.*.*.*.*.*.*").text7, std::nullopt);
}

TEST(OsVersionTest, RejectsInvalidVersions) {
    for (const char16_t* text : {u"", u"6.1.7601", u"1.2.3.4.5.6.7.8"})
        EXPECT_THROW(ParseOsVersion(text), tuva::CheckFailedException);
    EXPECT_THROW(ParseOsVersion(u".1.2.3.4.5.6"), std::invalid_argument);
    EXPECT_THROW(ParseOsVersion(u"1.2.3000000000.4.5.6.7"), std::out_of_range);
}

}  // namespace
}  // namespace patch_metadata
