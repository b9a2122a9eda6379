// The machine's Wi-Fi adapters: network().wlan(). There is none at first.
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "winapi/com.h"

namespace winapi {

// Texts of both families, in the order in which the system lists them.
struct IpConfiguration {
    std::vector<std::string> addresses, gateways, dnsServers, dhcpServers;
    std::string mask = "255.255.255.0";  // of the IPv4 addresses
};

enum class WlanSecurity { Open, Wep, Wpa, Wpa2 };

// An adapter, and the one network that it sees.
struct WlanAdapter {
    GUID id{};
    bool connected = true;
    std::string ssid;  // any bytes
    std::array<BYTE, 6> bssid{};
    WlanSecurity security = WlanSecurity::Open;
    DWORD signalQuality = 80;
    DWORD category = 1;  // 1 public, 2 home, 3 work
    std::u16string profileName;
    std::u16string profileXml;  // empty: it is deleted
    IpConfiguration ip;         // counts while it is connected
};

class Wlan {
public:
    static constexpr std::size_t kLongestSsid = 32;

    // Adds an adapter that is connected to this network, and answers its id. The key is kept only in the
    // profile, protected for the calling account; a closed network without one is that of an enterprise.
    // Throws std::runtime_error.
    GUID Join(std::string_view ssid, WlanSecurity security, std::string_view key = {});
    // These two do nothing for an unknown adapter.
    void Change(const GUID& id, const std::function<void(WlanAdapter&)>& change);
    void Remove(const GUID& id);

    std::vector<WlanAdapter> adapters() const;  // the oldest first

    // Null stands for an adapter that isn't there. The handler runs under the list's lock, so that it hears
    // of changes in their order, and never after it was replaced.
    using Handler = std::function<void(const WlanAdapter* before, const WlanAdapter* now)>;
    void OnChange(Handler handler);

private:
    mutable std::mutex mutex_;
    std::vector<WlanAdapter> adapters_;
    WORD joined_ = 0;
    Handler handler_;
};

}  // namespace winapi
