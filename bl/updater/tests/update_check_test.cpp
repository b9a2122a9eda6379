#include "bl/updater/update_check.h"

#include <gtest/gtest.h>

namespace updater {
namespace {

TEST(UpdateCheckTest, UsesTheResultCodeOnlyWhenTheOutcomeIsInconclusive) {
    const auto good = [](std::uint32_t outcome, tuva::result_t code) {
        return IsSuccessfulUpdateCheck({UpdateCheckResult{outcome, code}});
    };
    EXPECT_FALSE(IsSuccessfulUpdateCheck({}));
    EXPECT_TRUE(good(18, tuva::eNetworkError));
    EXPECT_FALSE(good(14, tuva::sOk));
    EXPECT_TRUE(good(3, tuva::sFalse));
    EXPECT_FALSE(good(3, tuva::eNetworkError));
}

}  // namespace
}  // namespace updater
