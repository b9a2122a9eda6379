// The words that a manifest uses for kinds of patches and the products they are for.
#pragma once

#include <cstdint>
#include <string_view>

#include "tuva/string.h"

namespace patch_metadata {

enum class PatchType : std::uint32_t { Unknown, MinorUpdate, MajorUpdate };
PatchType PatchTypeFromName(std::string_view name);

enum class CryptoModuleType : std::uint32_t { NotSpecified, Aes56, Aes256, Unidentified };
CryptoModuleType CryptoModuleTypeFromName(std::string_view name);  // an empty name specifies none
std::string_view CryptoModuleTypeName(CryptoModuleType type);

// The ids of names; 0 is an unknown name.
std::uint32_t ProductFamilyFromName(std::string_view name);
std::uint32_t ServicePackFromName(std::string_view name);
std::uint32_t MaintenanceReleaseFromName(std::string_view name);
std::string_view ProductFamilyName(std::uint32_t id);
std::string_view ServicePackName(std::uint32_t id);
std::string_view MaintenanceReleaseName(std::uint32_t id);

struct PatchFamily {
    std::uint32_t product = 0;
    std::uint32_t servicePack = 0;         // 1: none
    std::uint32_t maintenanceRelease = 0;  // 1: none

    bool operator==(const PatchFamily&) const = default;
};

// Reads "WEND10-SP1-MR2" or, for all later products, "WEND11_12_3", in either case. Throws
// CheckFailedException for an empty text, for more than three parts, and for a name that the older products
// don't know.
PatchFamily ParsePatchFamily(std::string_view text);
bool IsHyphenPatchFamily(std::string_view text);
PatchFamily ParseHyphenPatchFamily(std::string_view text);
PatchFamily ParseUnderscorePatchFamily(std::string_view text);

// Throws CheckFailedException for a maintenance release without a service pack: this form has no place for
// it.
tuva::string8_t PatchFamilyToHyphenString(const PatchFamily& family);
tuva::string8_t PatchFamilyToUnderscoreString(const PatchFamily& family);
// In the form of its product, as far as that can hold it.
tuva::string8_t PatchFamilyToDisplayString(const PatchFamily& family);

}  // namespace patch_metadata
