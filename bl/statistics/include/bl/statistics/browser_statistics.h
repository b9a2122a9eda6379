// Statistics of the secure browser and of password protection.
#pragma once

#include "tuva/structure.h"

namespace bl::statistics {

struct PasswordEvent {
    std::uint8_t scenarioEvent = 0;
    TUVA_RECORD(PasswordEvent, 0x664C7D47, scenarioEvent)
};

struct IPasswordEventStatistics : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC9D53ADA};
    // Returns 0 even if the stream isn't wanted.
    virtual tuva::result_t SendPasswordEvent(std::uint8_t scenarioEvent) = 0;
};

struct SafeBrowserLaunchInfo {
    tuva::string8_t url, referer;
    tuva::string16_t launchedFromBrowserType, safeBrowserType;
    bool isTrustedEnvironment = false;
    std::uint32_t launchDuration = 0;
    std::int32_t launchResult = 0;  // negative: failed
    std::optional<bool> wasProfileCopied;
};

struct SafeBrowserLaunch {
    bool isTrustedEnvironment = false;
    std::uint32_t launchDuration = 0;
    tuva::string16_t launchedFromBrowserType, safeBrowserType;
    std::uint8_t launchType = 0;  // 2: failed
    std::uint32_t browserLaunchResult = 0;
    std::uint8_t browserProtectionResult = 0;
    tuva::string16_t url, referer;
    std::optional<bool> wasProfileCopied;
    TUVA_RECORD(SafeBrowserLaunch, 0x43DEF103, isTrustedEnvironment, launchDuration, launchedFromBrowserType,
                safeBrowserType, launchType, browserLaunchResult, browserProtectionResult, url, referer,
                wasProfileCopied)
};

// Event data of the feature "Coffrel".
struct SafeBrowserFunnel {
    tuva::string8_t funnel;
    TUVA_RECORD(SafeBrowserFunnel, 0x18C79D61, funnel)
};

// Only scheme, host, port, and path of a URL are sent or traced. Records with malformed URLs aren't sent.
struct ISafeBrowserStatistics : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x027E7FC0};
    virtual tuva::result_t SendSafeBankingError(std::uint32_t code, std::uint32_t detail) = 0;
    virtual tuva::result_t SendUserUrlChange(std::string_view url, std::uint32_t editAction,
                                             std::uint32_t urlAction) = 0;
    virtual tuva::result_t SendUserUrlChangeWithReferer(std::string_view url, std::string_view referer,
                                                        std::uint32_t urlAction, bool keep,
                                                        bool isPersistentChange) = 0;
    virtual tuva::result_t SendSafeBrowserLaunch(const SafeBrowserLaunchInfo& launch) = 0;
    virtual tuva::result_t OnSafeBrowserLaunchRequestFromExtension() = 0;
};

}  // namespace bl::statistics
