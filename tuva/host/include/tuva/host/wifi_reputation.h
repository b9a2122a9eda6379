// Asks the reputation network about a Wi-Fi network.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace tuva {

// Addresses as numbers, with the first byte as the highest. 0: unknown.
struct Ipv4Address {
    std::uint32_t value = 0;
    TUVA_RECORD(Ipv4Address, 0x58E5A230, value)
};
struct Ipv6Address {
    std::uint64_t high = 0, low = 0;
    TUVA_RECORD(Ipv6Address, 0x5B61765E, high, low)
};

struct Ipv4NetworkConfig {
    Ipv4Address gateway, subnetMask, dhcp, dns1, dns2, localAddr;
    TUVA_RECORD(Ipv4NetworkConfig, 0x1BC1CE43, gateway, subnetMask, dhcp, dns1, dns2, localAddr)
};
struct Ipv6NetworkConfig {
    Ipv6Address gateway, dhcp, dns1, dns2, localAddr;
    std::uint32_t networkPrefixLength = 0;
    TUVA_RECORD(Ipv6NetworkConfig, 0xFAAF0AEE, gateway, dhcp, dns1, dns2, localAddr, networkPrefixLength)
};
struct NetworkConfig {
    Ipv4NetworkConfig ipv4Config;
    Ipv6NetworkConfig ipv6Config;
    TUVA_RECORD(NetworkConfig, 0xFBD8C95B, ipv4Config, ipv6Config)
};

struct WiFiDescriptor {
    string8_t ssid;  // any bytes, not only text
    vector_t<std::uint8_t> bssid;
    std::uint32_t authAlgorithm = 0;  // one bit for each algorithm; 0: unknown
    std::uint32_t cipherAlgorithm = 0;
    std::uint8_t signalQuality = 0;
    TUVA_RECORD(WiFiDescriptor, 0x1EA2B45A, ssid, bssid, authAlgorithm, cipherAlgorithm, signalQuality)
};

struct WiFiNetworkReputationRequest {
    Guid machineId{};
    Guid pcid{};
    WiFiDescriptor networkDescriptor;
    NetworkConfig networkConfig;
    vector_t<WiFiDescriptor> availableNetworks;
    TUVA_RECORD(WiFiNetworkReputationRequest, 0x1EE40B03, machineId, pcid, networkDescriptor, networkConfig,
                availableNetworks)
};

// The response comes from outside: every field can contain other numbers than these.
struct WiFiNetworkReputationResponse {
    enum Category : std::uint32_t { kPublic = 1, kHome = 2, kWork = 3, kFurther = 4 };
    enum Security : std::uint32_t { kSecure = 1, kUnsecure = 2 };
    enum Flag : std::uint32_t { kNoVerdict = 1, kOverride = 2 };
    enum Flaw : std::uint32_t { kNoPassword, kWeakEncryption, kPublicNetwork, kPopularSsid, kWpsAvailable };

    std::uint32_t networkCategory = 0;
    std::uint32_t networkSecurity = 0;
    std::uint32_t flags = 0;
    vector_t<std::uint32_t> networkSecurityList;  // Flaw values
    TUVA_RECORD(WiFiNetworkReputationResponse, 0xC7E7A710, networkCategory, networkSecurity, flags,
                networkSecurityList)
};

// The client calls exactly one of the two methods, on one of its threads.
struct IZephWifiReputationCallback : IObject {
    static constexpr InterfaceId kIid{0xD05F7EE2};
    virtual result_t OperationCompleted(const WiFiNetworkReputationResponse& response) = 0;
    virtual result_t OperationFailed(result_t error) = 0;
};

// Both waits succeed after the callback has returned.
struct IZephOperation : IObject {
    virtual result_t Wait() = 0;
    virtual result_t WaitFor(std::uint32_t milliseconds) = 0;  // 0x80000221: timed out
    virtual void Cancel() = 0;  // the operation fails with 0x80000051, unless it has already ended
};

struct IZephWifiReputation : IObject {
    static constexpr InterfaceId kIid{0xC04869DC};
    virtual result_t SendRequest(const WiFiNetworkReputationRequest& request, std::uint32_t options,
                                 IZephWifiReputationCallback* callback,
                                 InterfacePtr<IZephOperation>& operation) = 0;
};

}  // namespace tuva
