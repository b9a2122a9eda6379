/*
 * Checks which stream names are parsed as numbers, which are hashed, and that "ü" is rejected.
 */
#include "tuva/host/statistics.h"

#include <gtest/gtest.h>

namespace tuva {
namespace {

TEST(StatisticsStreamIdTest, ParsesHexadecimalNamesAndHashesOthers) {
    EXPECT_EQ(StatisticsStreamId("0Xae69AE6"), 0xAE69AE6u);
    // This is the well-known CRC-32 check value: digits without a 0x prefix are hashed, not
    // parsed.
    EXPECT_EQ(StatisticsStreamId("123456789"), 0xCBF43926u);
    EXPECT_THROW(StatisticsStreamId("ü"), std::runtime_error);
}

}  // namespace
}  // namespace tuva
