// The connected Wi-Fi networks, and how secure they are.
#pragma once

#include <optional>

#include "tuva/events.h"
#include "tuva/vector.h"

namespace bl::wifi {

enum class WlanNetworkType : std::uint32_t { Unknown = 0, Public = 1, Home = 2, Work = 3 };
enum class WlanSecuringType : std::uint32_t { Unknown = 0, Secure = 1, Unsecure = 2 };
enum class WlanSecurityFlaw : std::uint32_t {
    NoPassword = 10,
    PublicNetwork = 20,
    WeakEncryption = 30,
    PopularSSID = 40,
    WPSAvailable = 50,
    WeakPassword = 60,
};

// Returns an empty string for other values.
inline std::string_view GetName(WlanNetworkType type) {
    constexpr std::string_view kNames[] = {"Unknown", "Public", "Home", "Work"};
    return type <= WlanNetworkType::Work ? kNames[static_cast<std::size_t>(type)] : "";
}
inline std::string_view GetName(WlanSecuringType type) {
    constexpr std::string_view kNames[] = {"Unknown", "Secure", "Unsecure"};
    return type <= WlanSecuringType::Unsecure ? kNames[static_cast<std::size_t>(type)] : "";
}
inline std::string_view GetName(WlanSecurityFlaw flaw) {
    constexpr std::string_view kNames[] = {
        "", "NoPassword", "PublicNetwork", "WeakEncryption", "PopularSSID", "WPSAvailable", "WeakPassword"};
    const auto code = static_cast<std::size_t>(flaw);
    return code % 10 == 0 && code / 10 < std::size(kNames) ? kNames[code / 10] : "";
}

struct NetworkReputation {
    WlanNetworkType networkType = WlanNetworkType::Unknown;
    WlanSecuringType securingType = WlanSecuringType::Unknown;
    std::optional<std::uint32_t> zephVerdict;  // the reputation network's category, 0 to 4, if it has one
    tuva::vector_t<WlanSecurityFlaw> flaws;    // ascending, without duplicates

    bool operator==(const NetworkReputation&) const = default;
};

struct WirelessNetworkInfo {
    tuva::string16_t ssid;  // chosen by the access point's owner: any UTF-16 units, even zeros
    tuva::vector_t<std::uint8_t> bssid;
    tuva::string8_t adapterId;  // a GUID in braces
    std::uint32_t authAlgorithm = 0xFFFFFFFF;
    std::uint32_t cipherAlgorithm = 0xFFFFFFFF;
    std::uint32_t osBasedCategory = 0;  // 0 if the system doesn't know it
    std::uint32_t connectionAttribute = 0;
    NetworkReputation reputation;
};

struct IWirelessInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6EC9D939};
    // Returns one entry for each name, sorted by name. Never waits for a rating.
    virtual tuva::result_t GetConnectedNetworks(tuva::vector_t<WirelessNetworkInfo>& networks) = 0;
};

// Fired one at a time, on a thread of the provider.
struct IWirelessInfoEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA5539F7E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7900CB4D};
    // Fired at the delayed start, before the events for networks that are already connected.
    virtual tuva::result_t OnProviderInitialized() = 0;
    virtual tuva::result_t OnNetworkConnected(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnNetworkReputationChanged(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnAccessPointChanged(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnNetworkDisconnected(const WirelessNetworkInfo& network) = 0;  // its last state
};
using IWirelessInfoEventsSubscription = tuva::ISubscriptionTo<IWirelessInfoEvents>;

}  // namespace bl::wifi
