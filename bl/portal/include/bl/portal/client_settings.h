// Settings with which the host's portal client starts. The module fills them in.
#pragma once

#include "bl/core/custom_build_info.h"
#include "tuva/structure.h"

namespace tolk {

inline constexpr char16_t kClientService[] = u"TOLK-agent";
inline constexpr char16_t kRegistrationFile[] = u"tolk_agent.bin";  // in %TolkSharedData%

namespace facade {

// If an address is empty, the client chooses it.
struct FacadeSettings {
    std::uint32_t applicationId = 0;
    tuva::string16_t storagePath;  // path of the registration file
    tuva::string16_t uisUrl, disUrl, devInventoryUrl, portalUrl;
    tuva::string8_t locale;
    tuva::string8_t uisRealm, webPortalRealm;
    bool parametersFlag = false;
    tuva::string16_t captchaService;
    tuva::string8_t supportedAuthFactors;
    bool clientFlag = false;
};

struct DovFacadeParameters : FacadeSettings {
    AppInfo appInfo;  // of the running build, so never stored
    TUVA_RECORD(DovFacadeParameters, 0xBC1AB8BF, applicationId, storagePath, uisUrl, disUrl, devInventoryUrl,
                portalUrl, locale, uisRealm, webPortalRealm, parametersFlag, captchaService,
                supportedAuthFactors, clientFlag)
};

}  // namespace facade

// Available through the client's QueryInterface.
struct IClientSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF3BED42E};
    virtual tuva::result_t GetSettings(facade::FacadeSettings& settings) = 0;
};

}  // namespace tolk

namespace product_platform {

struct ITolkSettingsCustomizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD1F9E4F};
    virtual tuva::result_t SetParametersFlag(bool flag) = 0;
};

struct TolkSettings {
    tolk::facade::FacadeSettings facade;
    tuva::string16_t ssoUrl, ssoClientId, ssoState;  // for single sign-on
};
struct ITolkSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDCA0E591};
    // Leaves `settings` unchanged while the product stops.
    virtual tuva::result_t GetSettings(TolkSettings& settings) = 0;
};

// Optional interfaces that adjust the locale for the portal.
struct ILocaleCustomizer : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5DF37D48};
    virtual tuva::result_t CustomizeLocale(tuva::string8_t& localization) = 0;
};
struct IRegionDetector : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC1BC7FE5};
    virtual tuva::result_t GetRegion(tuva::string8_t& region) = 0;
};

}  // namespace product_platform
