// Wi-Fi connections, and the network category of adapters.
#pragma once

#include <array>

#include "tuva/events.h"
#include "tuva/vector.h"
#include "winapi/com.h"

namespace network_services {

struct WlanConnectionInfo {
    static constexpr std::uint32_t kDisconnected = 1, kConnected = 2, kAccessPointChanged = 0x10000;

    std::uint32_t flags = 0;
    std::uint32_t ssidLength = 0;
    std::array<char, 32> ssid{};  // any bytes, without a terminator
    std::uint32_t bssidLength = 0;
    std::array<std::uint8_t, 8> bssid{};
    std::uint32_t authAlgorithm = 0;  // the host's own numbers, not those of Windows
    std::uint32_t cipherAlgorithm = 0;
    winapi::GUID adapterId{};
    std::uint32_t connectionAttribute = 0;  // signal quality
    tuva::string16_t profileName;
};
using WlanConnections = tuva::vector_t<WlanConnectionInfo>;

enum class WlanFilter : std::uint32_t { Connected = 2, All = 3 };

struct IWlanInfoProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x36EE6FAD};
    // Returns 0x80000066 if access to Wi-Fi information is limited.
    virtual tuva::result_t EnumerateConnections(WlanFilter filter, WlanConnections& connections) = 0;
};
struct IWlanConnectionEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x685437F9};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x34C630BF};
    virtual tuva::result_t OnConnectionChanged(const WlanConnectionInfo& connection) = 0;
};

struct IWlanAvailableNetworks : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF23B23BA};
    virtual tuva::result_t GetAvailableNetworks(WlanConnections& networks) = 0;  // visible to the adapters
};

// Categories: 1 public, 2 home, 3 work.
struct INetworkCategoryProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x23A10E5A};
    // Returns 0x8000004C for unknown adapters.
    virtual tuva::result_t GetNetworkCategoryByAdapterId(const winapi::GUID& adapterId,
                                                         std::uint32_t& category) = 0;
};
struct NetworkCategoryChange {
    winapi::GUID adapterId{};
    std::uint32_t category = 0;
};
struct INetworkCategoryEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAC638BDD};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x1564F779};
    virtual tuva::result_t OnCategoryChanged(const NetworkCategoryChange& change) = 0;
};

}  // namespace network_services
