// Data about the product, its user, and the machine for requests to the reputation network.
#pragma once

#include "bl/agreements/acceptance_statistic.h"
#include "tuva/guid.h"
#include "tuva/structure.h"

namespace bl::statistics {

// Class of the product's IZephAdditionalInfoProvider. It supports ProductStatisticInfo, the three records
// after it, ProductFacts, and AgreementAcceptanceStatistic. Returns 0x80000063 if an ID was never read and
// its service is missing, and 0x8000004C for other types and failures.
inline constexpr tuva::ClassId kAdditionalInfoProviderClass{0xC024914A};

struct ModuleVersionNumber {
    std::uint16_t major = 0, minor = 0, revision = 0, build = 0;
    TUVA_RECORD(ModuleVersionNumber, 0xD9147425, major, minor, revision, build)
};
struct ModuleInfoParsed {
    tuva::string16_t name;
    ModuleVersionNumber versionNumber;
    TUVA_RECORD(ModuleInfoParsed, 0x776A3E46, name, versionNumber)
};
struct GuidWrapper {
    tuva::Guid guid{};
    TUVA_RECORD(GuidWrapper, 0xCA896B41, guid)
};
struct ProductStatisticInfo {
    tuva::vector_t<ModuleInfoParsed> modulesInfo;
    tuva::vector_t<GuidWrapper> patchesInfo;
    std::uint32_t updateTarget = 0;
    std::optional<std::uint8_t> bundleProductType;
    TUVA_RECORD(ProductStatisticInfo, 0x0490077B, modulesInfo, patchesInfo, updateTarget, bundleProductType)
};

struct DwelHardwareId {
    tuva::vector_t<std::uint8_t> hardwareId;
    TUVA_RECORD(DwelHardwareId, 0x224BA655, hardwareId)
};
struct DwelUserId {
    tuva::Guid userId{};
    TUVA_RECORD(DwelUserId, 0xEE96BDD1, userId)
};

struct OsStatisticInfo {
    std::uint32_t platformId = 0;
    std::uint32_t osMajor = 0, osMinor = 0, build = 0;
    tuva::string16_t servicePack;
    tuva::string16_t edition;
    std::uint32_t osProperties = 0;  // 1: a hypervisor protects code integrity
    std::uint8_t processorType = 3;  // 0 x86, 1 x64, 2 ia64, 3 other, 4 arm, 5 arm64
    TUVA_RECORD(OsStatisticInfo, 0xBD8F6221, platformId, osMajor, osMinor, build, servicePack, edition,
                osProperties, processorType)
};

}  // namespace bl::statistics

namespace product_platform {

// Supported only by the IZephAdditionalInfoProvider that the host finds by interface, not by class ID.
struct ZephMetaInformation {
    tuva::Guid userId{};
    tuva::vector_t<std::uint8_t> hardwareId;
    TUVA_RECORD(ZephMetaInformation, 0x8F17F238, userId, hardwareId)
};

// Stores the IDs of user and hardware that this provider returns during a migration.
struct IZephAdditionalInfoCache : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6E04C733};
    virtual tuva::result_t UpdateCache() = 0;  // 0x8000006A during an upgrade or a migration
    virtual tuva::result_t ResetCache() = 0;
};

}  // namespace product_platform
