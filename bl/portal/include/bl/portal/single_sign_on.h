// The other providers' accounts with which the portal lets a user sign in.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

// The only option while the portal has never answered: its own accounts.
inline constexpr char kPortalAccountOption[] = "{Account_portal_option}";

struct SsoOption {
    tuva::string8_t id;
    bool isAvailable = false;
    bool operator==(const SsoOption&) const = default;
};

struct ISsoOptionsCallback : tuva::IObject {
    virtual tuva::result_t OnSsoOptions(const tuva::vector_t<SsoOption>& options) = 0;
};

struct ISsoOptionsAvailability : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x276E15E7};
    // Calls back once, also when it fails: at once if the last answer is of the last 24 hours, else later.
    virtual tuva::result_t GetAvailableSsoOptions(ISsoOptionsCallback* callback) = 0;
    // Of the last answer. 0x8000006A before the first one, 0x8000004C for a provider that it doesn't have.
    virtual tuva::result_t GetAuthorizeUrl(std::string_view providerId, tuva::string8_t& url) = 0;
    virtual tuva::result_t GetAuthUnavailableHelpUrl(std::string_view providerId, tuva::string8_t& url) = 0;
};

// --- As it is stored

struct SsoProviderAvailability {
    tuva::string8_t id;
    bool isAvailable = false;
    tuva::string8_t authorizeUrl, authUnavailableHelpUrl;
    TUVA_RECORD(SsoProviderAvailability, 0x3FBBB7F9, id, isAvailable, authorizeUrl, authUnavailableHelpUrl)
};
struct SsoAvailabilityCache {
    tuva::DateTime responseDate;  // 0: never
    tuva::vector_t<SsoProviderAvailability> ssoOptions;
    TUVA_RECORD(SsoAvailabilityCache, 0xB146A5D3, responseDate, ssoOptions)
};

}  // namespace product_platform
