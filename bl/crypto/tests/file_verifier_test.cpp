/*
 * Checks that one vendor's name is accepted within a longer signer name, another's only as the
 * whole name, both ignoring letter case.
 */
#include "bl/crypto/file_verifier.h"

#include <gtest/gtest.h>

namespace bl::crypto {
namespace {

TEST(SignersTest, AcceptsSignersWithTheVendorsName) {
    for (const char16_t* const name : {u"NORVANE", u"The Norvane Lab, Inc.", u"too veldaro trading"})
        EXPECT_TRUE(IsAcceptedSigner(name));
    for (const char16_t* const name : {u"", u"Nor-vane", u"TOO VELDARO TRADING Ltd"})
        EXPECT_FALSE(IsAcceptedSigner(name));
}

}  // namespace
}  // namespace bl::crypto
