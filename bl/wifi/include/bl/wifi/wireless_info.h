// The Wi-Fi networks that the machine is connected to, and how safe each is.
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

// Empty for other values.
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
    std::optional<std::uint32_t> zephVerdict;  // the reputation network's category, 0 to 4, if it is sure
    tuva::vector_t<WlanSecurityFlaw> flaws;    // ascending, none twice

    bool operator==(const NetworkReputation&) const = default;
};

struct WirelessNetworkInfo {
    tuva::string16_t ssid;  // whoever runs the access point chooses it: any units, zeros too
    tuva::vector_t<std::uint8_t> bssid;
    tuva::string8_t adapterId;  // a GUID in braces
    std::uint32_t authAlgorithm = 0xFFFFFFFF;
    std::uint32_t cipherAlgorithm = 0xFFFFFFFF;
    std::uint32_t osBasedCategory = 0;  // 0: the system doesn't say
    std::uint32_t connectionAttribute = 0;
    NetworkReputation reputation;
};

struct IWirelessInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6EC9D939};
    // One for each name, in the order of their names. Never waits for a rating.
    virtual tuva::result_t GetConnectedNetworks(tuva::vector_t<WirelessNetworkInfo>& networks) = 0;
};

// One at a time, on a thread of the provider.
struct IWirelessInfoEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA5539F7E};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7900CB4D};
    // At the delayed start. The networks that are there already are told after it.
    virtual tuva::result_t OnProviderInitialized() = 0;
    virtual tuva::result_t OnNetworkConnected(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnNetworkReputationChanged(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnAccessPointChanged(const WirelessNetworkInfo& network) = 0;
    virtual tuva::result_t OnNetworkDisconnected(const WirelessNetworkInfo& network) = 0;  // as it was last
};
using IWirelessInfoEventsSubscription = tuva::ISubscriptionTo<IWirelessInfoEvents>;

}  // namespace bl::wifi
