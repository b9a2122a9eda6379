#include "bl/patches/patch_family.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"

namespace patch_metadata {
namespace {

TEST(PatchFamilyTest, ParsesAndFormatsPatchFamilies) {
    const struct {
        const char* text;
        PatchFamily family;
        const char* shown;
    } cases[] = {
        {"WEND10", {1, 1, 1}, "WEND10"},
        {"WEND10-SP1", {1, 2, 1}, "WEND10-SP1"},
        {"wend10cm256-sp2-mr4", {3, 3, 5}, "WEND10CM256-SP2-MR4"},
        {"WEND10-0-MR2", {1, 1, 3}, "WEND10_0_MR2"},  // hyphens can't express this family
        {"WEND11", {4, 1, 1}, "WEND11_0_0"},
        {"WEND11_12_3", {4, 15, 8}, "WEND11_12_3"},
        {"WEND12_0_MR2", {7, 1, 3}, "WEND12_0_MR2"},
        {"yarv11_29_4", {9, 32, 9}, "YARV11_29_4"},
        {"WEND11__3", {4, 0, 8}, "WEND11_unknown_3"},
        {"WEND11-SP1", {0, 1, 1}, "unknown"},
    };
    for (const auto& [text, family, shown] : cases) {
        EXPECT_EQ(ParsePatchFamily(text), family) << text;
        EXPECT_EQ(PatchFamilyToDisplayString(family), shown);
    }
    EXPECT_EQ(PatchFamilyToDisplayString({}), "unknown-unknown-unknown");
    EXPECT_THROW(PatchFamilyToHyphenString({1, 1, 3}), tuva::CheckFailedException);
}

TEST(PatchFamilyTest, RejectsInvalidPatchFamilies) {
    for (const char* text :
         {"", "WEND10-SP3", "WEND10--SP1", "WEND10-SP1-MR1-X", "WEND10X", "WEND11_1_2_3", "WEND10-"})
        EXPECT_THROW(ParsePatchFamily(text), tuva::CheckFailedException) << text;
}

TEST(PatchFamilyTest, ConvertsCryptoModuleNames) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "not specified"}, {"aes56", "aes56"}, {"aes256", "aes256"}, {"AES256", "unidentified"}};
    for (const auto& [text, name] : cases)
        EXPECT_EQ(CryptoModuleTypeName(CryptoModuleTypeFromName(text)), name);
}

}  // namespace
}  // namespace patch_metadata
