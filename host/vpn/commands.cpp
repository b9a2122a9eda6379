#include "commands.h"

#include <algorithm>

#include "bl/agreements/agreements_service.h"
#include "bl/vpn/vpn_connection.h"
#include "host/console/console.h"
#include "host/vpn/vpn_client.h"

namespace host::vpn {
namespace {

using namespace vesp;
using tuva::result_t;

std::string Describe(const ConnectionInfo& info) {
    std::string text(GetName(info.state));
    if (IsTrafficLeakPrevention(info.state)) return "Off, and all traffic is blocked";
    if (!IsDisconnected(info.state)) text += " to " + DescribeRoute({info.location, info.proxyLocation});
    if (info.stateReason != ConnectionStateReason::ClientRequest)
        text.append(" (").append(GetName(info.stateReason)).append(")");
    return text;
}

class Watcher final : public Teller<IVpnConnectionEvents> {
public:
    using Teller::Teller;

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        return Tell(Describe(now));
    }
    result_t OnConnectionEvent(std::uint32_t event) override {
        return Tell(event == 0 ? "Your DNS server fails" : "Event " + std::to_string(event));
    }
    result_t OnReconnectionAttempt(const ConnectionInfo&,
                                   const vpn_client_facade::ReconnectionAttempt& attempt) override {
        return Tell("Attempt " + std::to_string(attempt.number));
    }

private:
    result_t Tell(const std::string& event) { return Teller::Tell("VPN: " + event + "."); }
};

ConnectionInfo InfoOf(Host& host) {
    ConnectionInfo info;
    tuva::Check(OfProduct<IVpnConnectionController>(host)->GetConnectionInfo(info));
    return info;
}

void Connect(Console& console, Arguments arguments) {
    Host& host = console.host;
    const Route route = ParseRoute(arguments);
    ConnectionSettings request{.location = route.location,
                               .proxyLocation = route.proxyLocation,
                               .scenario = ConnectionScenario::ExplicitClientRequest,
                               .reconnectCondition = ReconnectCondition::LocationDiffer};
    const ConnectionInfo before = InfoOf(host);
    // Who names no place is content with the tunnel that there is.
    if (arguments.empty()) request.reconnectCondition = ReconnectCondition::None;
    if (IsTrafficLeakPrevention(before.state)) request.reconnectCondition = ReconnectCondition::Force;

    const result_t result = OfProduct<IVpnConnectionController>(host)->ConnectAsync(request);
    if (result == tuva::sOk) return console.Say("The VPN connects.");
    Require(result);
    if (!bl::agreements::IsEulaAccepted(*host.locator))
        throw std::runtime_error("the licence agreement isn't accepted");
    if (!before.connectionCreated) throw std::runtime_error("the product refuses this connection");
    console.Say("The VPN stays as it is: " + Describe(before) + ".");
}

void Disconnect(Console& console, Arguments) {
    if (Failed(OfProduct<IVpnConnectionController>(console.host)
                   ->Disconnect({.actionReason = ConnectionScenario::ExplicitClientRequest})))
        throw std::runtime_error("the VPN client refuses");
    console.Say("The VPN is off.");
}

}  // namespace

Route ParseRoute(Arguments words) {
    const auto via = std::ranges::find(words, "via");
    Route route{tuva::string8_t(Join({words.begin(), via}))};
    if (via != words.end()) route.proxyLocation.emplace(Join({via + 1, words.end()}));
    return route;
}

std::string DescribeRoute(const Route& route) {
    return DescribePlace(route.location) +
           (route.proxyLocation ? " via " + DescribePlace(*route.proxyLocation) : "");
}

std::string DescribePlace(std::string_view id) {
    return std::string(id.empty() ? "the optimal location" : id);
}

std::string DescribeVpn(Console& console) {
    Host& host = console.host;
    if (!host.isRunning()) return "not running";
    const ConnectionInfo info = InfoOf(host);
    std::string text = Describe(info);
    if (const auto tunnel = host.Get<VpnClient>().tunnel(); tunnel && IsConnected(info.state))
        text += ", " + std::to_string(tunnel->bytesSent) + " bytes sent and " +
                std::to_string(tunnel->bytesReceived) + " received";
    return text;
}

void TellOfVpn(Console& console) {
    console.Listen<Watcher>();
}

const Command kConnect{
    "connect", "[LOCATION] [via [LOCATION]]", "turns the VPN on, or leads it elsewhere", Connect,
    "Such as \"connect us_New_York\" or \"connect us via nl\"; where none is named, it is "
    "the optimal location.\n"
    "\"locations\" lists the names. Those for \"via\" need \"provider Pango\", then \"locations\".\n"
    "The tunnel is simulated: vpn.json in the product's data folder changes its servers, "
    "times and failures."};
const Command kDisconnect{"disconnect", "", "turns it off", Disconnect};

}  // namespace host::vpn
