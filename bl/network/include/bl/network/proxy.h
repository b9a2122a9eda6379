// The user's proxy settings, the proxy for a target, and proxy credentials.
#pragma once

#include "tuva/host/proxy.h"

inline constexpr tuva::ClassId kProxySettingsProviderClass{0xF54C7DA0};
inline constexpr tuva::ClassId kProxySettingsUpgraderClass{0xF6546EAF};
inline constexpr char16_t kProxySettingsService[] = u"bl.ProxySettingsProvider";

struct ProxySettings {
    bool useProxy = true;
    bool useIEProxySettings = true;  // the system's settings, instead of `host` and `port`
    bool bypassLocalAddresses = true;
    tuva::string16_t host;
    std::uint16_t port = 80;
    tuva::string16_t userName;
    tuva::string16_t password;  // encrypted by IPasswordCrypt::Crypt
    bool useAuth = false;
    TUVA_RECORD(ProxySettings, 0x9136C512, useProxy, useIEProxySettings, bypassLocalAddresses, host, port,
                userName, password, useAuth)

    bool operator==(const ProxySettings&) const = default;
};

// The host passes the initial settings to the first interface, and changed ones to the second.
struct IProxySettingsInput : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD5F50393};
    virtual tuva::result_t SetProxySettings(const ProxySettings* settings) = 0;
};
struct IProxySettingsAccess : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x80822119};
    virtual tuva::result_t OnProxySettingsChanged(const ProxySettings* settings) = 0;
    virtual tuva::result_t GetProxySettings(ProxySettings* settings) = 0;
};

struct IProxySettingsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA2079C72};
    virtual tuva::result_t SetProxyCredentials(std::u16string_view userName,
                                               std::u16string_view password) = 0;
    virtual tuva::result_t InvalidateProxyDetectorCache() = 0;
};

// A ProxyServer with unencrypted credentials.
struct ProxyInfo {
    tuva::string16_t host;
    std::uint16_t port = 0;
    tuva::string16_t userName;
    tuva::sensitive_string16_t password;
    std::uint32_t authType = 0;
    network_services::ProxyType type = network_services::ProxyType::HTTP;
};

struct IProxyProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDD4C14C3};
    // Returns no proxies for a direct connection.
    virtual tuva::result_t ResolveProxy(const network_services::ProxyTarget& target,
                                        network_services::ProxyType type,
                                        tuva::vector_t<ProxyInfo>& proxies) = 0;
    // See IProxyCredentialsRequester.
    virtual tuva::result_t RequestProxyCredentials(ProxyInfo& proxy) = 0;
};

struct IProxyAuthStore : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x219BD025};
    virtual tuva::result_t StoreSucceedProxyAuth(const network_services::ProxyTarget& target,
                                                 const ProxyInfo& proxy) = 0;
};

// --- Credentials for a proxy that has rejected those in `server` -------------------------------------

// One of these functions is called, once. 0x80000051 means that the user or the caller canceled, that the
// user must not be asked now, or that the product stops.
struct IProxyCredentialsCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF9C64829};
    virtual tuva::result_t OnCredentials(const network_services::ProxyServer& server) = 0;
    virtual tuva::result_t OnError(tuva::result_t error) = 0;
};

struct IProxyCredentialsRequest : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAA5E7C67};
    virtual tuva::result_t Cancel() = 0;  // calls OnError, unless already answered
};

struct IProxyCredentialsAsyncRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC5BF34AF};
    // If this fails, the callback isn't called. Returns 0x80000051 if the user must not be asked now (in init
    // mode: 0x80000063).
    virtual tuva::result_t RequestCredentialsAsync(std::uint32_t reserved,
                                                   const network_services::ProxyServer& server,
                                                   IProxyCredentialsCallback* callback,
                                                   tuva::InterfacePtr<IProxyCredentialsRequest>* request) = 0;
};

struct IProxyCredentialsRequester : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4081CB4F};
    // Blocks until the request is answered.
    virtual tuva::result_t RequestCredentials(std::uint32_t reserved,
                                              network_services::ProxyServer& server) = 0;
};

struct IProxyPromptControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7104A65B};
    virtual tuva::result_t ResetPromptTimeout() = 0;  // allows new prompts after a canceled one
};

enum class ProxyPromptHint : std::uint32_t { First = 0, Incorrect = 1, AccountLocked = 2 };

struct ProxyCredentialsPromptRequest {
    static constexpr std::uint32_t kKind = 0x1E937D66;

    ProxyPromptHint hint = ProxyPromptHint::First;
    tuva::string16_t host;
    std::uint32_t port = 0;
    tuva::string16_t userName;
    tuva::SecureBytes password;  // always empty
    TUVA_RECORD(ProxyCredentialsPromptRequest, 0xAB8B35E2, hint, host, port, userName, password)
};

struct ProxyCredentialsPromptAnswer {
    tuva::string16_t userName;
    tuva::SecureBytes password;  // protected by IPasswordCrypt::Protect
    bool savePassword = false;
    TUVA_RECORD(ProxyCredentialsPromptAnswer, 0x105F1AC0, userName, password, savePassword)
};
