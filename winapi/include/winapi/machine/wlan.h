// The machine's Wi-Fi adapters: network().wlan(). Initially there are none.
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "winapi/com.h"

namespace winapi {

// IPv4 and IPv6 addresses as text, in the order in which the system lists them.
struct IpConfiguration {
    std::vector<std::string> addresses, gateways, dnsServers, dhcpServers;
    std::string mask = "255.255.255.0";  // of the IPv4 addresses
};

enum class WlanSecurity { Open, Wep, Wpa, Wpa2 };

// A Wi-Fi adapter and the only network that it sees.
struct WlanAdapter {
    GUID id{};
    bool connected = true;
    std::string ssid;  // any bytes
    std::array<BYTE, 6> bssid{};
    WlanSecurity security = WlanSecurity::Open;
    DWORD signalQuality = 80;
    DWORD category = 1;  // 1 public, 2 home, 3 work
    std::u16string profileName;
    std::u16string profileXml;  // empty: the profile was deleted
    IpConfiguration ip;         // used only while connected
};

class Wlan {
public:
    static constexpr std::size_t kLongestSsid = 32;

    // Adds an adapter that is connected to this network, and returns its ID. The key is kept only in the
    // profile, protected for the calling account. Protected networks without a key are enterprise networks.
    // Throws std::runtime_error if the name is too long or the key can't be protected.
    GUID Join(std::string_view ssid, WlanSecurity security, std::string_view key = {});
    // Both functions ignore unknown adapters.
    void Change(const GUID& id, const std::function<void(WlanAdapter&)>& change);
    void Remove(const GUID& id);

    std::vector<WlanAdapter> adapters() const;  // oldest first

    // `before` is null for new adapters, `now` for removed ones. The handler runs under the list's lock, so
    // it receives changes in order, and none after it was replaced.
    using Handler = std::function<void(const WlanAdapter* before, const WlanAdapter* now)>;
    void OnChange(Handler handler);

private:
    mutable std::mutex mutex_;
    std::vector<WlanAdapter> adapters_;
    WORD joined_ = 0;
    Handler handler_;
};

}  // namespace winapi
