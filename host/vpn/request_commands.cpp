// Commands for locations, providers, and the VPN client, and events about its requests.
#include <algorithm>

#include "bl/agreements/agreements_service.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/provider_mode.h"
#include "bl/vpn/providers.h"
#include "bl/vpn_features/vpn_statements.h"
#include "commands.h"
#include "host/console/console.h"
#include "host/vpn/vpn_client.h"
#include "record_members.h"
#include "tuva/letter_case.h"
#include "tuva/printable_name.h"
#include "tuva/text.h"

namespace host::vpn {
namespace {

using namespace vesp;
using tuva::result_t;
using vpn_client_facade::RequestKind;
using vpn_client_facade::VpnProvider;

// Keeps the latest value that a sink received, for the console's thread.
template <class T>
class Heard {
public:
    std::optional<T> Last() {
        // Events may arrive on another thread than the console's. The value is returned as a copy,
        // so the caller needs no lock afterwards.
        std::scoped_lock lock(mutex_);
        return last_;
    }

protected:
    result_t Keep(const T& value) {
        std::scoped_lock lock(mutex_);
        // Replaces the earlier value, so only the latest one can be read.
        last_ = value;
        return tuva::sOk;
    }

private:
    std::mutex mutex_;
    std::optional<T> last_;
};

// --- Events -------------------------------------------------------------------------------------------

class FailureTeller final : public Teller<IInfraRequestErrorPublisherEvents> {
public:
    using Teller::Teller;

    result_t OnInfraRequestError(const ErrorInfo& error) override {
        // For a connection, the error number is a ConnectionStateReason. For other requests it is
        // a result code, so the two need different ways to get words.
        if (error.request == RequestKind::VpnConnection)
            return Tell("VPN: The connection is refused (" +
                        std::string(GetName(ConnectionStateReason{error.error})) + ").");
        return Tell("VPN: The request for " + std::string(GetName(error.request)) + " failed" +
                    (error.retryScheduled ? " and will be repeated: " : ": ") +
                    PlainWords(tuva::Result(error.error)) + ".");
    }
};

class ListTeller final : public Teller<ILocationsProviderEvents> {
public:
    using Teller::Teller;

    result_t OnLocationsChanged(const Locations& now) override { return Tell("Locations", now); }
    result_t OnProfileLocationsChanged(const tuva::string8_t& profile, const Locations& now) override {
        return Tell("Locations of the profile " + std::string(profile), now);
    }
    result_t OnProxyLocationsChanged(const Locations& now) override { return Tell("Proxy locations", now); }
    result_t OnUltraReliableLocationsChanged(const Locations& now) override {
        return Tell("Ultra-reliable locations", now);
    }

private:
    // Gives the four events one form with the size of the list, such as "VPN: Proxy locations:
    // 3.". It hides the inherited Tell within this class, hence the qualified call.
    result_t Tell(const std::string& list, const Locations& now) {
        return Teller::Tell("VPN: " + list + ": " + std::to_string(now.size()) + ".");
    }
};

// --- Locations ----------------------------------------------------------------------------------------

struct NewLocations final : tuva::Implements<ILocationsProviderEvents>, Heard<Locations> {
    result_t OnLocationsChanged(const Locations& now) override { return Keep(now); }
    result_t OnProfileLocationsChanged(const tuva::string8_t&, const Locations&) override {
        return tuva::sOk;
    }
    result_t OnProxyLocationsChanged(const Locations&) override { return tuva::sOk; }
    result_t OnUltraReliableLocationsChanged(const Locations&) override { return tuva::sOk; }
};

// Returns the known locations, or new ones if the servers send them soon.
Locations AskForLocations(Host& host, ILocationsProvider& provider) {
    const auto events = OfProduct<tuva::ISubscriptionTo<ILocationsProviderEvents>>(host);
    const auto news = tuva::Make<NewLocations>();
    // Subscribes before asking, so that a list sent in response to the request can't be missed.
    Require(events->Subscribe(news.get()));
    Locations known, proxies;
    const result_t result = provider.GetLocations(known);
    std::ignore = provider.GetProxyLocations(proxies);  // otherwise the product rejects "via" with a name
    // Gives the servers time to answer. Without it, the first call would mostly return what was
    // known before.
    host.Settle(kPatience);
    // Comes before the check of the result, so that a failed request doesn't leave the sink
    // subscribed.
    std::ignore = events->Unsubscribe(news.get());
    Require(result);
    // A list from an event wins over the one returned at once, even if the new list is empty.
    return news->Last().value_or(known);
}

void ListLocations(Console& console, Arguments) {
    const auto provider = OfProduct<ILocationsProvider>(console.host);
    const Locations locations = AskForLocations(console.host, *provider);
    if (locations.empty()) {
        // Asked only if there are no locations, because a missing acceptance then explains the
        // empty list better than the general answer below.
        Require(bl::agreements::IsEulaAccepted(*console.host.locator),
                "the license agreement isn't accepted");
        return console.Say("No locations are known yet.");
    }
    Locations ultraReliable;
    Require(provider->GetUltraReliableLocations(ultraReliable));
    for (const Location& location : locations) {
        // The ultra-reliable locations come as a separate list, so the two are matched by ID.
        const bool isUltraReliable = std::ranges::count(ultraReliable, location.id, &Location::id) != 0;
        console.Say(std::string(location.id) + (isUltraReliable ? " (ultra-reliable)" : ""));
    }
}

// --- Providers ----------------------------------------------------------------------------------------

struct ModeAnswer final : tuva::Implements<IVpnProviderModeCallback>, Heard<VpnProviderMode> {
    result_t OnVpnProviderModeReceived(const VpnProviderMode& mode) override { return Keep(mode); }
};

// Finds a supported provider by name in upper or lower case. The names collected on the way form
// the complete list of choices by the time the loop ends without a match.
VpnProvider ParseProvider(std::string_view name) {
    std::string known;
    for (const VpnProvider provider : GetSupportedVpnProviders()) {
        if (tuva::text::EqualsIgnoreCase(name, GetName(provider))) return provider;
        known.append(known.empty() ? "" : ", ").append(GetName(provider));
    }
    throw std::runtime_error("unknown provider; the choices are " + known);
}

// With a name, accepts that provider's statement, which is how a provider is chosen here. In both
// cases it then asks for the provider mode and shows it, so the answer reflects the choice just
// made.
void ChooseProvider(Console& console, Arguments arguments) {
    Host& host = console.host;
    if (!arguments.empty()) {
        tuva::InterfacePtr<IVpnStatement> statement;
        Require(OfProduct<IVpnStatementProvider>(host)->GetStatement(ParseProvider(arguments[0]), statement),
                "the provider's statement can't be read");
        Require(statement->SetAccepted(true), "the provider's statement can't be accepted");
    }
    const auto answer = tuva::Make<ModeAnswer>();
    tuva::InterfacePtr<tuva::IAsyncController> request;
    Require(OfProduct<IVpnProviderModeRequester>(host)->PerformRequest(answer.get(), request));
    // The answer comes through the callback, so the host must get time to deliver it before it is
    // read.
    host.Settle(kPatience);
    // Ends the request if it is still open. An answer that came in time is already kept in the
    // callback object, and without one `mode` stays unset.
    std::ignore = request->Cancel();
    const auto mode = answer->Last();
    console.Say(mode ? ToString(*mode) : "The servers haven't sent the available providers yet.");
}

// --- The client ---------------------------------------------------------------------------------------

std::string DescribeTunnel(const vpn_client_facade::ConnectionSettings& wanted) {
    std::string text = "with the protocol " + std::string(GetName(wanted.vpnProtocol));
    text.append(", the locale ").append(wanted.locale);
    if (!wanted.userDnsUrl.empty()) text.append(", the DNS server ").append(wanted.userDnsUrl);
    if (wanted.overrideMtu != 0) text += ", the MTU " + std::to_string(wanted.overrideMtu);
    if (wanted.trafficLeakPrevention) text += ", the kill switch";
    for (const tuva::string8_t& feature : wanted.protectionFeatures) text.append(", ").append(feature);
    if (const auto& split = wanted.splitTunneling) {
        // Mode 0 excludes the listed applications here, whereas 0 in the user's SplitTunnelingMode
        // setting stands for the included programs. Don't pass one number on as the other.
        text += split->mode == 0 ? ", not for" : ", only for";
        for (const tuva::string16_t& application : split->applications)
            text.append(" \"").append(tuva::text::Utf16ToUtf8(application)).append("\"");
    }
    return text;
}

std::string DescribeOrders(const VpnOrders& orders) {
    std::string text;
    const auto add = [&](std::string_view order) {
        // Joins the orders into one sentence, such as "to prefer SdWanGlobal, and to connect to
        // us-nyc".
        text.append(text.empty() ? "to " : ", and to ").append(order);
    };
    if (orders.provider) add("prefer " + std::string(GetName(*orders.provider)));
    if (const auto& wanted = orders.connection) {
        // Prefers the exact location and falls back to the region, since an order for a whole
        // region may carry no ID.
        const auto place = [](const tuva::string8_t& region, const tuva::string8_t& id) {
            return DescribePlace(id.empty() ? region : id);
        };
        add("connect to " + place(wanted->outLocationRegion, wanted->outLocationId));
        // Appended directly and not with add(), because the proxy belongs to the same order.
        if (wanted->hasProxyLocation)
            text += " via " + place(wanted->proxyLocationRegion, wanted->proxyLocationId);
        text += " " + DescribeTunnel(*wanted);
    }
    return "The VPN client was told " + (text.empty() ? "nothing yet" : text) + ".";
}

void SayStart(Console& console, const tuva::VpnClientSettings& start) {
    console.Say("Installation ID: " + tuva::FormatGuid(start.installationId));
    console.Say("Discovery: " + start.discoveryUrl);
    console.Say("Known problems: " + tuva::PrintableName(start.knownProblemsUrl));
    // Prints one line for each host, with its addresses separated by spaces.
    for (const auto& [host, ips] : start.serviceHosts) {
        tuva::string8_t line = "Host " + host + ":";
        for (const tuva::string8_t& ip : ips) line.append(" ").append(ip);
        console.Say(line);
    }
}

// The number of arguments selects the action: none shows the orders, one drops the tunnel, and two
// change a member of the simulated setup.
void ChangeClient(Console& console, Arguments arguments) {
    Host& host = console.host;
    VpnClient& client = host.Get<VpnClient>();
    if (arguments.empty()) {
        host.Settle(kPatience);  // the first orders may be on their way
        // Works on one copy, so the orders and the start settings printed below belong to the same
        // moment.
        const VpnOrders orders = client.orders();
        console.Say(DescribeOrders(orders));
        if (orders.start) SayStart(console, *orders.start);
        return;
    }
    if (arguments.size() == 1) {
        // DropTunnel reports whether there was a tunnel, so the command fails with a message when
        // nothing is connected.
        Require(client.DropTunnel(), "there is no tunnel");
        return console.Say("The tunnel drops.");
    }
    client.Change(
        [&](VpnSetup& setup) { ParseChange(*host.locator, arguments[0], arguments[1], setup)(setup); });
    console.Say("The simulated VPN now has " + arguments[0] + " = " + arguments[1] + ".");
}

}  // namespace

// Reports failed requests and changed lists as they happen, apart from the commands, which wait
// for their own answers.
void TellOfRequests(Console& console) {
    console.Listen<FailureTeller>();
    console.Listen<ListTeller>();
}

const Command kLocations{"locations", "", "List the available VPN locations", ListLocations};
const Command kProvider{
    "provider", "[NAME]", "Show or set the VPN provider", ChooseProvider,
    "The providers are SdWanGlobal, SdWanRu, Pango, and RuvuVpn. Setting a provider accepts its statement.\n"
    "The product uses the provider if the servers offer it."};
const Command kVpn{"vpn", "[drop | NAME VALUE]",
                   "Show what the product told the VPN client, or change the simulated VPN", ChangeClient,
                   "Examples: \"vpn regionsRequests.error 0xA0010006\", \"vpn connectFailure null\",\n"
                   "\"vpn providers [{'provider':1}]\". NAME is a setting in vpn.json. The change lasts "
                   "until the product stops.\n"
                   "\"drop\" makes the tunnel fail. The VPN client then restores it."};

}  // namespace host::vpn
