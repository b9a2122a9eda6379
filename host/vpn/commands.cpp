/*
 * Connects and disconnects the VPN on command and puts its state into words. A connect command is
 * parsed into a Route and handed to the product's connection controller, which works
 * asynchronously; the code then polls until the product and the simulated tunnel agree on the
 * outcome. If the request isn't taken up, the state read beforehand serves to explain why.
 * Replies, status text and event lines share one description of the connection, so they read
 * alike.
 */
#include "commands.h"

#include <algorithm>

#include "bl/agreements/agreements_service.h"
#include "bl/vpn/vpn_connection.h"
#include "host/console/console.h"
#include "host/vpn/vpn_client.h"
#include "tuva/printable_name.h"
#include "winapi/machine/clock.h"

namespace host::vpn {
namespace {

using namespace vesp;
using tuva::result_t;

std::string Describe(const ConnectionInfo& info) {
    std::string text(GetName(info.state));
    // Replaces the whole text, so neither a place nor a reason follows.
    if (IsTrafficLeakPrevention(info.state)) return "Off, and all traffic is blocked";
    if (!IsDisconnected(info.state)) text += " to " + DescribeRoute({info.location, info.proxyLocation});
    // A reason is shown only if it isn't the client's own request, so an ordinary connection reads
    // "Connected to us" with nothing in parentheses.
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
    // Hides the inherited Tell, so the base must be named here; an unqualified call would recurse
    // forever. The period is added here, which is why the event texts have none.
    result_t Tell(const std::string& event) { return Teller::Tell("VPN: " + event + "."); }
};

constexpr std::chrono::seconds kTimeToConnect{60};

ConnectionInfo InfoOf(Host& host) {
    ConnectionInfo info;
    tuva::Check(OfProduct<IVpnConnectionController>(host)->GetConnectionInfo(info));
    return info;
}

// Returns the route to which the VPN will switch when the old tunnel has ended.
std::optional<Route> PlannedRoute(Host& host) {
    ConnectionSettings goal;
    bool isPlanned = false;
    // The result can be ignored because isPlanned starts as false: a call that fails without
    // setting it counts as no plan.
    std::ignore = OfProduct<IVpnConnectionGoal>(host)->GetGoal(goal, isPlanned);
    if (!isPlanned) return std::nullopt;
    return Route{goal.location, goal.proxyLocation};
}

// Waits for the tunnel. Returns early if the old one is still connecting or reconnecting, because this can
// take long.
void AwaitConnection(Console& console) {
    Host& host = console.host;
    const winapi::Clock& clock = winapi::Machine::Current().clock();
    // The deadline is set once, and each further round starts after a pause of 100 ms. It is
    // tested last in a round, so an outcome found late is still reported.
    for (const auto deadline = clock.Uptime() + kTimeToConnect;; winapi::Sleep(100)) {
        host.Settle(kPatience);
        const ConnectionInfo now = InfoOf(host);
        const auto planned = PlannedRoute(host);
        const auto tunnel = host.Get<VpnClient>().tunnel();
        // The product's state can lag behind the tunnel's, so neither outcome below is accepted
        // until both match. Without a tunnel, the product's state alone decides.
        const bool isReported = !tunnel || tunnel->state == now.state;
        const bool isUnderWay =
            now.state == ConnectionState::Connecting || now.state == ConnectionState::Reconnecting;
        if (isReported && isUnderWay && planned)
            return console.Say("The VPN will switch to " + DescribeRoute(*planned) +
                               " when the current operation ends: " + Describe(now) + ".");
        // Final only when no switch is pending. An old tunnel that is still connected while a new
        // route is planned matches neither branch, so polling goes on.
        if (isReported && !isUnderWay && !planned) {
            Require(IsConnected(now.state), "the VPN can't connect: " + Describe(now));
            return console.Say("The VPN is on: " + Describe(now) + ".");
        }
        if (host.IsInterrupted())
            return console.Say("The VPN continues in the background: " + Describe(now) + ".");
        Require(clock.Uptime() < deadline, "the VPN is taking too long: " + Describe(now));
    }
}

void Connect(Console& console, Arguments arguments) {
    Host& host = console.host;
    const Route route = ParseRoute(arguments);
    // Without a location, any existing tunnel will do.
    const bool anywhere = arguments.empty();
    // Read before the request, which may change the state; the checks below compare against the
    // old one.
    const ConnectionInfo before = InfoOf(host);
    const result_t result = OfProduct<IVpnConnectionController>(host)->ConnectAsync(
        {.location = route.location,
         .proxyLocation = route.proxyLocation,
         .scenario = ConnectionScenario::ExplicitClientRequest,
         .reconnectCondition = anywhere ? ReconnectCondition::None : ReconnectCondition::LocationDiffer});
    Require(result, "the VPN client failed");
    // Failures have thrown by now. Any other success code goes on to the checks below, from the
    // most specific explanation to the most general.
    if (result == tuva::sOk) return AwaitConnection(console);
    Require(bl::agreements::IsEulaAccepted(*host.locator), "the license agreement isn't accepted");
    const bool isThere =
        anywhere || (route.location == before.location && route.proxyLocation == before.proxyLocation);
    // Called only for its exception, which names an unknown location before the general rejection
    // below can hide it.
    if (!isThere) OfferedRoute(host, route);
    // Passes only if a connection exists and already has the requested route. With "us" connected
    // directly, "connect us via nl" differs in proxyLocation and is rejected with the hint about
    // "via".
    Require(before.connectionCreated && isThere,
            std::string("the product rejects this connection") +
                (route.proxyLocation ? "; \"help connect\" explains \"via\"" : ""));
    // Reconnecting counts as up, so such a tunnel is reported as unchanged instead of being waited
    // for, unless a switch is planned.
    const bool isUp = IsConnected(before.state) || before.state == ConnectionState::Reconnecting;
    if (!isUp || PlannedRoute(host)) return AwaitConnection(console);
    console.Say("The VPN is unchanged: " + Describe(before) + ".");
}

void Disconnect(Console& console, Arguments) {
    if (Failed(OfProduct<IVpnConnectionController>(console.host)
                   ->Disconnect({.actionReason = ConnectionScenario::ExplicitClientRequest})))
        throw std::runtime_error("the VPN client refuses or doesn't respond");
    console.Say("The VPN is off.");
}

}  // namespace

Route ParseRoute(Arguments words) {
    const auto place = [](Arguments name) {
        const std::string id = Join(name);
        return tuva::string8_t(id == "optimal" ? "" : id);
    };
    // Splits at the first "via": "us via nl" gives location "us" and proxyLocation "nl". A "via"
    // with nothing after it still sets proxyLocation, to the empty, optimal location; without
    // "via" it stays unset.
    const auto via = std::ranges::find(words, "via");
    Route route{place({words.begin(), via})};
    if (via != words.end()) route.proxyLocation = place({via + 1, words.end()});
    return route;
}

std::string DescribeRoute(const Route& route) {
    // Tests whether proxyLocation is set, not whether it is empty: an empty one adds " via the
    // optimal location".
    return DescribePlace(route.location) +
           (route.proxyLocation ? " via " + DescribePlace(*route.proxyLocation) : "");
}

std::string DescribePlace(std::string_view id) {
    return id.empty() ? "the optimal location" : tuva::PrintableName(id);
}

std::string DescribeVpn(Console& console) {
    Host& host = console.host;
    // Must come first, since InfoOf asks the running product.
    if (!host.isRunning()) return "not running";
    return Describe(InfoOf(host));
}

void TellOfVpn(Console& console) {
    console.Listen<Watcher>();
}

const Command kConnect{
    "connect", "[LOCATION] [via [LOCATION]]", "Connect the VPN, or switch its location", Connect,
    "Examples: \"connect us_New_York\", \"connect us via nl\". \"locations\" lists the names.\n"
    "Without a location, an existing connection stays; otherwise the VPN connects to the optimal location.\n"
    "To use \"via\", first enter \"provider Pango\" and then \"locations\".\n"
    "The tunnel is simulated. vpn.json in the product's data folder sets its servers, times, and failures."};
const Command kDisconnect{"disconnect", "", "Disconnect the VPN", Disconnect};

}  // namespace host::vpn
