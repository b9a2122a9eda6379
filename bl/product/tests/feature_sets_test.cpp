/*
 * Checks that a known set gives its own product type and an unknown one the caller's default.
 */
#include "bl/product/feature_sets.h"

#include <gtest/gtest.h>

namespace product_platform {
namespace {

TEST(FeatureSetsTest, ReturnsTheDefaultForUnknownSets) {
    EXPECT_EQ(FeatureSetProductType(250, u"x"), u"HUX");
    EXPECT_EQ(FeatureSetProductType(241, u"x"), u"x");
}

}  // namespace
}  // namespace product_platform
