// What the machine is connected to. Nothing of it touches a real socket or resolver.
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

// The names that exist, without regard to case. At first: "norvane.example" and all names under it.
class HostNames {
public:
    static constexpr char kMakerAddress[] = "192.0.2.10";

    // "*.name" stands for all names under that one. Without addresses the name is gone.
    void Set(std::string_view name, std::vector<std::string> addresses);
    // An address resolves to itself. Empty for an unknown name.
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

// At first one wired adapter with Internet. Who listens to a change is called on a thread of the layer, and
// has returned when the change returns.
class Network {
public:
    Network();

    enum class Reach {
        Off,    // the adapter is gone
        Local,  // every endpoint refuses
        Internet,
    };
    Reach reach() const;
    // Also sets the connectivity, and adds or deletes the adapter.
    void SetReach(Reach reach);

    // What the network list manager says, be it true or not.
    DWORD connectivity() const;
    void SetConnectivity(DWORD connectivity);
    // Tells of an adapter: 1 added, 2 deleted, 0 changed.
    void ChangeAdapter(int notification);

    NetworkCost cost() const;
    void SetCost(const NetworkCost& cost);

    HostNames& hosts() { return hosts_; }
    // Its adapters come and go without a change of the above.
    Wlan& wlan() { return *wlan_; }

    // At first the maker's address accepts on ports 80 and 443, and everything else refuses.
    enum class Endpoint { Refuses, Accepts, Silent };
    void SetEndpoint(std::string_view address, WORD port, Endpoint endpoint);
    Endpoint EndpointAt(std::string_view address, WORD port) const;
    // Called on the thread that connects.
    using ConnectHandler = std::function<void(const std::string& address, WORD port)>;
    void OnConnect(ConnectHandler handler);
    Endpoint Connect(const std::string& address, WORD port) const;

    // HTTP has no other way out than a route, to a port of the real 127.0.0.1; 0 is none. A route makes its
    // name known, and its endpoint accept.
    void SetRoute(std::string_view name, WORD port, WORD loopbackPort);
    WORD RouteTo(std::string_view name, WORD port) const;  // 0 also while the Internet is out of reach

    // The state of each, such as RASCS_Connected. None at first.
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
    std::map<std::pair<std::u16string, WORD>, WORD> routes_;  // by folded name
    ConnectHandler onConnect_;
    std::vector<DWORD> dialUps_;
};

}  // namespace winapi
