// Converts the names of patch types, crypto modules, and product families in manifests.
#pragma once

#include <cstdint>
#include <string_view>

#include "tuva/string.h"

namespace patch_metadata {

enum class PatchType : std::uint32_t { Unknown, MinorUpdate, MajorUpdate };
PatchType PatchTypeFromName(std::string_view name);

enum class CryptoModuleType : std::uint32_t { NotSpecified, Aes56, Aes256, Unidentified };
CryptoModuleType CryptoModuleTypeFromName(std::string_view name);  // NotSpecified if the name is empty
std::string_view CryptoModuleTypeName(CryptoModuleType type);

// Convert between names and IDs. Unknown names have ID 0.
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

// Parses "WEND10-SP1-MR2" or, for all later products, "WEND11_12_3", ignoring case. Throws
// CheckFailedException for an empty text, for more than three parts, and for an unknown name in the first
// form.
PatchFamily ParsePatchFamily(std::string_view text);
bool IsHyphenPatchFamily(std::string_view text);
PatchFamily ParseHyphenPatchFamily(std::string_view text);
PatchFamily ParseUnderscorePatchFamily(std::string_view text);

// Throws CheckFailedException for a maintenance release without a service pack, which this form can't
// express.
tuva::string8_t PatchFamilyToHyphenString(const PatchFamily& family);
tuva::string8_t PatchFamilyToUnderscoreString(const PatchFamily& family);
// Uses the form of the product, or underscores if that form can't express the family.
tuva::string8_t PatchFamilyToDisplayString(const PatchFamily& family);

}  // namespace patch_metadata
