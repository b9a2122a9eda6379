// The machine's network. Nothing here uses a real socket or resolver.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/winrt.h"

namespace winapi {

// The host names that exist, ignoring case. Initially "norvane.example" and all names under it.
class HostNames {
public:
    static constexpr char kMakerAddress[] = "192.0.2.10";

    // "*.name" means all names under that name. An empty list makes a name unknown.
    void Set(std::string_view name, std::vector<std::string> addresses);
    // Returns nothing for unknown names. An address resolves to itself.
    std::vector<std::string> Resolve(std::string_view name) const;

private:
    mutable std::mutex mutex_;
    std::map<std::string, std::vector<std::string>, std::less<>> names_{
        {"norvane.example", {kMakerAddress}}, {"*.norvane.example", {kMakerAddress}}};
};

struct NetworkCost {
    NetworkCostType type = NetworkCostType::Unrestricted;
    bool roaming = false;
    bool overDataLimit = false;
    bool approachingDataLimit = false;
};

struct NetworkListeners;
class Wlan;

// Initially has one wired adapter with Internet access. Changes call listeners on another thread, and wait
// for them.
class Network {
public:
    Network();

    enum class Reach {
        Off,    // the adapter is gone
        Local,  // all endpoints refuse connections
        Internet,
    };
    Reach reach() const;
    // Also updates the connectivity, and adds or deletes the adapter.
    void SetReach(Reach reach);

    // Returns what the network list manager reports, which may differ from `reach`.
    DWORD connectivity() const;
    void SetConnectivity(DWORD connectivity);
    // Reports that the adapter was changed (0), added (1) or deleted (2).
    void ChangeAdapter(int notification);

    NetworkCost cost() const;
    void SetCost(const NetworkCost& cost);

    HostNames& hosts() { return hosts_; }
    // Wi-Fi adapters don't affect the states above.
    Wlan& wlan() { return *wlan_; }

    // Initially, the vendor's address accepts on ports 80 and 443, and everything else refuses.
    enum class Endpoint { Refuses, Accepts, Silent };
    void SetEndpoint(std::string_view address, WORD port, Endpoint endpoint);
    Endpoint EndpointAt(std::string_view address, WORD port) const;
    // Called on the connecting thread.
    using ConnectHandler = std::function<void(const std::string& address, WORD port)>;
    void OnConnect(ConnectHandler handler);
    Endpoint Connect(const std::string& address, WORD port) const;

    // Routes HTTP to a port of the real 127.0.0.1; 0 removes the route. HTTP reaches only routed names. A
    // route also makes its name known and its endpoint accept.
    void SetRoute(std::string_view name, WORD port, WORD loopbackPort);
    WORD RouteTo(std::string_view name, WORD port) const;  // 0 if there is no route or no Internet access

    // The state of each dial-up connection, such as RASCS_Connected. Initially empty.
    std::vector<DWORD> dialUps() const;
    void SetDialUps(std::vector<DWORD> states);

    NetworkListeners& listeners() { return *listeners_; }

private:
    HostNames hosts_;
    const std::shared_ptr<Wlan> wlan_;
    const std::shared_ptr<NetworkListeners> listeners_;

    mutable std::mutex mutex_;
    Reach reach_ = Reach::Internet;
    DWORD connectivity_;
    NetworkCost cost_;
    std::map<std::pair<std::string, WORD>, Endpoint> endpoints_;
    std::map<std::pair<std::u16string, WORD>, WORD> routes_;  // by folded name and port
    ConnectHandler onConnect_;
    std::vector<DWORD> dialUps_;
};

}  // namespace winapi
