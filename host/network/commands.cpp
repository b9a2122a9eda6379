/*
 * Lets the console change the machine's network, its cost and the product's traffic limit, and
 * check the hosts file. The network commands change the simulated machine, wait until the product
 * has settled, and then print what the product reports, not what was set. The describing functions
 * are shared with the status lines, and the tellers print changes as the product announces them.
 * The traffic limit goes through the product's user interface facade instead of the machine.
 */
#include "commands.h"

#include "bl/network/cost_aware_networking.h"
#include "bl/network/hosts_file.h"
#include "bl/network/internet_state.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "ostrel/blob.h"
#include "ostrel/records/bl_settings.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"

namespace host::network {
namespace {

using tuva::result_t;

// The longest wait for the product after a change. When it has passed, the command fails with a
// message, but the change itself stays in effect.
constexpr std::chrono::seconds kTimeToNotice{10};

// Any state other than Connected is told as a loss.
struct NetworkTeller final : Teller<network_state_provider::INetworkStateEvents> {
    using Teller::Teller;
    result_t OnNetworkStateChanged(NetworkState state) override {
        return Tell(state == NetworkState::Connected ? "Network: detected." : "Network: lost.");
    }
};

struct InternetTeller final : Teller<IInternetStateEvents> {
    using Teller::Teller;
    result_t OnInternetStateChanged(InternetState state) override {
        return Tell(state == InternetState::Available ? "Internet: detected." : "Internet: lost.");
    }
};

// Call this after the change and before describing the state. The descriptions ask the product, so
// without the wait they could still show the state before the change.
void AwaitNotice(Console& console) {
    Require(console.host.Settle(kTimeToNotice),
            "the product is busy and may not have noticed the change yet");
}

void SwitchNetwork(Console& console, Arguments arguments) {
    using enum winapi::Network::Reach;
    // Every word except "on" and "off" ends up as Local, so a new word in the command's pattern
    // needs its own case here.
    winapi::Machine::Current().network().SetReach(arguments[0] == "on"    ? Internet
                                                  : arguments[0] == "off" ? Off
                                                                          : Local);
    AwaitNotice(console);
    console.Say("The network is " + DescribeNetwork(console) + ".");
}

void ChangeCost(Console& console, Arguments arguments) {
    using enum winapi::NetworkCostType;
    // The fixed word of the pattern counts as an argument: "net cost free" has "cost" at index 0
    // and "free" at index 1. Any word but "free" makes the connection Fixed.
    winapi::Machine::Current().network().SetCost({.type = arguments[1] == "free" ? Unrestricted : Fixed});
    AwaitNotice(console);
    console.Say("The connection is " + DescribeCost(console) + ".");
}

// Acts as the user interface, so that the product asks for its password.
void LimitTraffic(Console& console, Arguments arguments) {
    const bool limit = arguments[1] == "on";
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) {
        ost::SerializablePtr record;
        ost::Blob blob;
        // The blob goes in with a default record and comes back with the current one. The whole
        // record is later sent back with one field changed, so the other settings keep their
        // values.
        ost::PutToBlob(ost::cBLSettings(), blob);
        Require(tasks.GetProfileInfo("Product", blob), "the setting can't be read");
        ost::GetFromBlob(blob, record);
        auto* const settings = record.As<ost::cBLSettings>();
        // The cast gives null if the product returned a record of another type, so this must come
        // before the field is set.
        Require(settings != nullptr, "the product has no such setting");
        settings->limitTrafficOnMeteredConnections = limit;
        ost::PutToBlob(*record, blob);
        Require(tasks.SetProfileInfo("Product", blob, 0));
    });
    AwaitNotice(console);
    console.Say(limit ? "The limit is on, but it applies to none of the product's tasks."
                      : "The limit is off.");
}

void CheckHosts(Console& console, Arguments arguments) {
    const auto controller = tuva::Get<IHostFileController>(*console.host.locator);
    tuva::vector_t<tuva::string16_t> lines;
    // The check must come before the cure, because its lines are the only source for the list
    // printed below.
    Require(controller->CheckHostsFile(lines), "the hosts file or the update configuration can't be read");
    if (lines.empty()) return console.Say("The hosts file redirects none of the product's sites.");
    const bool cure = !arguments.empty();
    // The cure comes before the loop, so that "Removed" is printed only if the removal has
    // succeeded.
    if (cure) Require(controller->CureHostsFile(), "the hosts file can't be changed");
    for (const tuva::string16_t& line : lines) {
        // Keeps the text before the first line break, or all of it if there is none, since
        // `substr` accepts `npos` as a length. With the next step, "A\tB\r\n" becomes "A B".
        auto text = tuva::text::Utf16ToUtf8(line.substr(0, line.find_first_of(u"\r\n")));
        std::ranges::replace(text, '\t', ' ');
        console.Say((cure ? "Removed: " : "Redirects a site: ") + text);
    }
}

}  // namespace

std::string DescribeNetwork(Console& console) {
    // While the host isn't running, no service is asked for a state.
    if (!console.host.isRunning()) return "not monitored";
    const auto provider = tuva::Get<INetworkStateProvider>(*console.host.locator);
    NetworkState network{};
    InternetState internet{};
    Require(provider->GetNetworkState(network));
    Require(provider->GetInternetState(internet));
    // The network state takes precedence: the Internet state matters only when the network is
    // connected.
    if (network != NetworkState::Connected) return "not connected";
    return internet == InternetState::Available ? "connected, with Internet access"
                                                : "connected, without Internet access";
}

std::string DescribeCost(Console& console) {
    using product_platform::PaidStatus;
    if (!console.host.isRunning()) return "not monitored";
    const PaidStatus status =
        tuva::Get<product_platform::ICostAwareNetworking>(*console.host.locator)->GetPaidStatus();
    // Every status other than Paid and NotPaid reads as not rated yet.
    return status == PaidStatus::Paid ? "paid" : status == PaidStatus::NotPaid ? "free" : "not rated yet";
}

// The two subscriptions are independent, so a change that affects both the network and the
// Internet prints two lines.
void TellOfNetwork(Console& console) {
    console.Listen<NetworkTeller>();
    console.Listen<InternetTeller>();
}

const Command kNet{
    "net", "on|local|off", "Connect or disconnect the machine's network", SwitchNetwork,
    "In a local network, no site responds. The command shows the state that the product has detected."};
const Command kNetCost{"net", "cost free|fixed", "Make the connection free or paid", ChangeCost,
                       "Without a network, the product keeps the last known cost."};
// The flag is needed because saving the setting can make the product ask for its password.
const Command kNetLimit{"net", "limit on|off", "Turn the limit for paid connections on or off", LimitTraffic,
                        {},    kMayPrompt};
const Command kHosts{"hosts", "[cure]", "List or remove redirections of the product's sites", CheckHosts,
                     "They are in C/Windows/System32/drivers/etc/hosts in the machine's folder."};

}  // namespace host::network
