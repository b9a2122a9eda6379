// Host services that find the proxy for a target, and check proxy credentials.
#pragma once

#include "tuva/sensitive.h"

namespace network_services {

enum class ProxyType : std::uint32_t { HTTP = 1 };

struct ProxyTarget {
    tuva::string16_t host;
    std::uint16_t port = 0;
};

struct ProxyAuth {
    std::uint32_t authType = 0;
    tuva::string16_t reserved1, reserved2;
    tuva::SecureBytes encryptedUserName, encryptedPassword;  // blocks of tuva::IDataProtector
    TUVA_RECORD(ProxyAuth, 0x9B81245D, authType, reserved1, reserved2, encryptedUserName, encryptedPassword)
};

struct ProxyServer {
    tuva::string16_t address;
    std::uint16_t port = 0;
    ProxyAuth proxyAuth;
    ProxyType type = ProxyType::HTTP;
    TUVA_RECORD(ProxyServer, 0x9B81245C, address, port, proxyAuth, type)
};

enum class ProxyMode : std::uint32_t { Direct = 0, Manual = 1, System = 3 };

// Settings of the proxy detector. The module provides them before the detector starts.
inline constexpr char16_t kProxyDetectorService[] = u"network_services.ProxySettingsProvider";
struct ProxySettingsProviderSettings {
    ProxyMode mode = ProxyMode::System;
    ProxyServer manualServer;
    bool useSystemSettings = true;
    bool useProxyForLocalAddresses = false;
    std::uint32_t first = 600'000, second = 600'000, third = 3000;
    TUVA_RECORD(ProxySettingsProviderSettings, 0x9B81245B, mode, manualServer, useSystemSettings,
                useProxyForLocalAddresses, first, second, third)
};

struct IProxyDetector : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7EEC5F72};
    // `target` is a URL or "host:port". No servers mean a direct connection.
    virtual tuva::result_t GetProxies(std::u16string_view target, ProxyType type, std::uint32_t timeoutMs,
                                      tuva::vector_t<ProxyServer>& servers) = 0;
    // Makes GetProxies return the server with these credentials for this target.
    virtual tuva::result_t StoreSucceedProxyAuth(const ProxyTarget& target, const ProxyServer& server) = 0;
};

// The detector also implements the next two interfaces.
struct IProxyDetectorSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x00BF4877};
    virtual tuva::result_t ApplySettings(const ProxySettingsProviderSettings& settings) = 0;
};
struct IProxyDetectorCache : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8A7079F3};
    virtual tuva::result_t Invalidate() = 0;
};

struct ProxyCredentials {
    tuva::string16_t userName;
    tuva::SecureBytes password;  // block of IPasswordCrypt::Protect
};
enum class CredentialsVerdict : std::uint32_t {
    Valid = 0,
    Incorrect = 1,
    AccountLocked = 2,
    UnknownError = 3
};

struct IProxyCredentialsChecker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD68B265E};
    virtual tuva::result_t CheckCredentials(const ProxyTarget& proxy, const ProxyCredentials& credentials,
                                            CredentialsVerdict& verdict) = 0;
};

}  // namespace network_services
