#include "bl/patches/patch_family.h"

#include <algorithm>
#include <span>

#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

// The index of a name is its ID.
using Names = std::span<const std::string_view>;

constexpr std::string_view kPatchTypes[] = {"", "minor_update", "major_update"};
constexpr std::string_view kCryptoModuleTypes[] = {"not specified", "aes56", "aes256"};
constexpr std::string_view kProductFamilies[] = {"",        "WEND10",  "WEND10CM56", "WEND10CM256", "WEND11",
                                                 "TRIVO11", "BEMRA11", "WEND12",     "YARVH11",     "YARV11"};
constexpr std::string_view kServicePacks[] = {
    "",   "0",  "SP1", "SP2", "1",  "2",  "3",  "4",  "5",  "6",  "7",  "8",  "9",  "10", "11", "12", "13",
    "14", "15", "16",  "17",  "18", "19", "20", "21", "22", "23", "24", "25", "26", "27", "28", "29"};
constexpr std::string_view kMaintenanceReleases[] = {"", "0", "MR1", "MR2", "MR3", "MR4", "1", "2", "3", "4"};

constexpr std::uint32_t kNone = 1;  // no service pack or maintenance release
constexpr std::uint32_t kFirstWithUnderscores = 4;

std::uint32_t FindId(Names names, std::string_view name) {
    const auto found = std::find(names.begin() + 1, names.end(), name);
    return found == names.end() ? 0 : static_cast<std::uint32_t>(found - names.begin());
}

std::string_view FindName(Names names, std::uint32_t id) {
    return id > 0 && id < names.size() ? names[id] : "unknown";
}

PatchFamily ParseParts(std::string_view text, std::string_view separator) {
    tuva::Check(!text.empty());
    const tuva::string8_t upper = tuva::text::ToUpperAscii(text);
    const auto parts = tuva::text::Split(upper, separator);
    tuva::Check(parts.size() <= 3);
    return {.product = ProductFamilyFromName(parts[0]),
            .servicePack = parts.size() > 1 ? ServicePackFromName(parts[1]) : kNone,
            .maintenanceRelease = parts.size() > 2 ? MaintenanceReleaseFromName(parts[2]) : kNone};
}

}  // namespace

PatchType PatchTypeFromName(std::string_view name) {
    return static_cast<PatchType>(FindId(kPatchTypes, name));
}

CryptoModuleType CryptoModuleTypeFromName(std::string_view name) {
    if (name.empty()) return CryptoModuleType::NotSpecified;
    const std::uint32_t id = FindId(kCryptoModuleTypes, name);
    return id != 0 ? static_cast<CryptoModuleType>(id) : CryptoModuleType::Unidentified;
}

std::string_view CryptoModuleTypeName(CryptoModuleType type) {
    const auto id = static_cast<std::uint32_t>(type);
    return id < std::size(kCryptoModuleTypes) ? kCryptoModuleTypes[id] : "unidentified";
}

std::uint32_t ProductFamilyFromName(std::string_view name) {
    return FindId(kProductFamilies, name);
}
std::uint32_t ServicePackFromName(std::string_view name) {
    return FindId(kServicePacks, name);
}
std::uint32_t MaintenanceReleaseFromName(std::string_view name) {
    return FindId(kMaintenanceReleases, name);
}
std::string_view ProductFamilyName(std::uint32_t id) {
    return FindName(kProductFamilies, id);
}
std::string_view ServicePackName(std::uint32_t id) {
    return FindName(kServicePacks, id);
}
std::string_view MaintenanceReleaseName(std::uint32_t id) {
    return FindName(kMaintenanceReleases, id);
}

bool IsHyphenPatchFamily(std::string_view text) {
    return tuva::text::ToUpperAscii(text).starts_with(ProductFamilyName(1));
}

PatchFamily ParseHyphenPatchFamily(std::string_view text) {
    const PatchFamily family = ParseParts(text, "-");
    tuva::Check(family.product != 0 && family.servicePack != 0 && family.maintenanceRelease != 0);
    return family;
}

PatchFamily ParseUnderscorePatchFamily(std::string_view text) {
    return ParseParts(text, "_");
}

PatchFamily ParsePatchFamily(std::string_view text) {
    return IsHyphenPatchFamily(text) ? ParseHyphenPatchFamily(text) : ParseUnderscorePatchFamily(text);
}

tuva::string8_t PatchFamilyToHyphenString(const PatchFamily& family) {
    tuva::string8_t text(ProductFamilyName(family.product));
    if (family.servicePack != kNone) text.append("-").append(ServicePackName(family.servicePack));
    if (family.maintenanceRelease != kNone) {
        tuva::Check(family.servicePack != kNone);
        text.append("-").append(MaintenanceReleaseName(family.maintenanceRelease));
    }
    return text;
}

tuva::string8_t PatchFamilyToUnderscoreString(const PatchFamily& family) {
    tuva::string8_t text(ProductFamilyName(family.product));
    text.append("_").append(ServicePackName(family.servicePack));
    return text.append("_").append(MaintenanceReleaseName(family.maintenanceRelease));
}

tuva::string8_t PatchFamilyToDisplayString(const PatchFamily& family) {
    const bool hyphens = family.product < kFirstWithUnderscores &&
                         (family.servicePack != kNone || family.maintenanceRelease == kNone);
    return hyphens ? PatchFamilyToHyphenString(family) : PatchFamilyToUnderscoreString(family);
}

}  // namespace patch_metadata
