// Sign-in to the portal with accounts of other providers.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

// The portal's own accounts, the only option before its first answer.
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
    // Calls back once, even on failure. If the last answer is at most 24 hours old, calls back immediately.
    virtual tuva::result_t GetAvailableSsoOptions(ISsoOptionsCallback* callback) = 0;
    // Both use the last answer. They return 0x8000006A if there is none yet, and 0x8000004C if it lacks the
    // provider.
    virtual tuva::result_t GetAuthorizeUrl(std::string_view providerId, tuva::string8_t& url) = 0;
    virtual tuva::result_t GetAuthUnavailableHelpUrl(std::string_view providerId, tuva::string8_t& url) = 0;
};

// --- Stored data

struct SsoProviderAvailability {
    tuva::string8_t id;
    bool isAvailable = false;
    tuva::string8_t authorizeUrl, authUnavailableHelpUrl;
    TUVA_RECORD(SsoProviderAvailability, 0x3FBBB7F9, id, isAvailable, authorizeUrl, authUnavailableHelpUrl)
};
struct SsoAvailabilityCache {
    tuva::DateTime responseDate;  // 0 before the first answer
    tuva::vector_t<SsoProviderAvailability> ssoOptions;
    TUVA_RECORD(SsoAvailabilityCache, 0xB146A5D3, responseDate, ssoOptions)
};

}  // namespace product_platform
