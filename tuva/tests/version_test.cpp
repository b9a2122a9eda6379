#include "tuva/version.h"

#include <gtest/gtest.h>

namespace tuva {
namespace {

TEST(VersionTest, ReadsAsManyNumbersAsThereAre) {
    constexpr std::uint32_t kKept = 7;
    const struct {
        std::u16string_view text;
        int count;
        FourPartVersion version;
    } cases[] = {
        {u"10.0.19045.2", 4, {10, 0, 19045, 2}}, {u"1.2.3.4-beta", 4, {1, 2, 3, 4}},
        {u" 1. 2.3", 3, {1, 2, 3, kKept}},       {u"1..2", 1, {1, kKept, kKept, kKept}},
        {u"4294967296", 0, {7, 7, 7, 7}},        {u"", 0, {7, 7, 7, 7}},
    };
    for (const auto& [text, count, expected] : cases) {
        FourPartVersion version{kKept, kKept, kKept, kKept};
        EXPECT_EQ(ParseFourPartVersion(text, version), count);
        EXPECT_EQ(version, expected);
    }
    EXPECT_LT((FourPartVersion{1, 9, 9, 9}), (FourPartVersion{2, 0, 0, 0}));
}

}  // namespace
}  // namespace tuva
