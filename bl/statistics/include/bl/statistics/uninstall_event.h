// Record that reports the result of the product's removal to the reputation network.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace bl::statistics {

struct InstallEventBase {
    std::uint32_t errorCategory = 0;  // 0 success, 1 canceled, 9 failed
    std::uint32_t errorCode = 0;      // of the installer
    tuva::string8_t machineId;
    std::uint32_t applicationId = 0, zivaId = 0;
    tuva::string8_t localization, localizationCustomization;
    tuva::string16_t partnerName;
    std::uint32_t osType = 0, osMajorVer = 0, osMinorVer = 0, osBuildNumber = 0, osServicePackNumber = 0;
    std::uint32_t osEdition = 0, osProductType = 0, osBits = 0;
    tuva::string16_t osAdditionalInfo;
    std::uint32_t pcType = 0;
    tuva::string8_t bringAFriendId;
    std::uint32_t installType = 0;
    std::uint32_t thirdPartyProductsOffered = 0, thirdPartyProductsSelectedToInstall = 0,
                  thirdPartyProductsInstalled = 0;
    std::uint32_t osEditionEx = 0;
    tuva::string16_t deviceType;
    std::uint32_t installTime = 0;
    std::uint8_t installModificationFlags = 0;
    tuva::vector_t<std::uint8_t> installationId;
    std::uint32_t windowsPartitionOnMacStatus = 0;
    tuva::Guid webVisitorId{};
    TUVA_RECORD(InstallEventBase, 0x3FCA3403, errorCategory, errorCode, machineId, applicationId, zivaId,
                localization, localizationCustomization, partnerName, osType, osMajorVer, osMinorVer,
                osBuildNumber, osServicePackNumber, osEdition, osProductType, osBits, osAdditionalInfo,
                pcType, bringAFriendId, installType, thirdPartyProductsOffered,
                thirdPartyProductsSelectedToInstall, thirdPartyProductsInstalled, osEditionEx, deviceType,
                installTime, installModificationFlags, installationId, windowsPartitionOnMacStatus,
                webVisitorId)
};

// Same members as its base, with its own ID.
struct UninstallEvent : InstallEventBase {
    static constexpr tuva::SerId kSerId{0x914BC16A};
    static constexpr char kSerName[] = "UninstallEvent";
};

}  // namespace bl::statistics
