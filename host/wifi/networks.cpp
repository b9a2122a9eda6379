/*
 * Carries out the console's commands to list, join and leave Wi-Fi networks, and prints news about
 * them. Joining and leaving change the machine's adapters, while the list printed afterwards is
 * what the product reports, so it shows whether the product has noticed the change. That's why
 * List first lets the product settle. NetworkTeller prints the product's events in the same words,
 * as both share Describe.
 */
#include "networks.h"

#include "bl/wifi/printable_name.h"
#include "bl/wifi/wireless_info.h"
#include "host/console/console.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "tuva/hex.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"
#include "winapi/machine/wlan.h"

namespace host::wifi {
namespace {

using namespace bl::wifi;
using tuva::result_t;
using winapi::WlanSecurity;

// Limits the wait in List. When it runs out, the list is still printed, after a note that it may
// be out of date.
constexpr std::chrono::seconds kTimeToRate{10};

// Such as "Public, insecure (no password and a common name)".
std::string Describe(const NetworkReputation& reputation) {
    std::string flaws;
    // Only the first flaw goes without a separator, so two flaws read "no password and a common
    // name".
    for (const WlanSecurityFlaw flaw : reputation.flaws)
        flaws.append(flaws.empty() ? "" : " and ").append(WordFlaw(GetName(flaw)));
    std::string text(GetName(reputation.networkType));
    if (reputation.securingType == WlanSecuringType::Unsecure) {
        text += ", insecure" + (flaws.empty() ? "" : " (" + flaws + ")");
    } else {
        // A network that isn't unsecure may be secure or not rated at all, and can still have
        // flaws. They then follow "despite", as in "Public, secure despite a common name".
        text += reputation.securingType == WlanSecuringType::Secure ? ", secure" : ", not rated";
        if (!flaws.empty()) text += " despite " + flaws;
    }
    return reputation.zephVerdict ? text + "; rated by the reputation network" : text;
}

class NetworkTeller final : public Teller<IWirelessInfoEvents> {
public:
    using Teller::Teller;

    result_t OnProviderInitialized() override { return Tell("Wi-Fi: the product monitors the networks."); }
    result_t OnNetworkConnected(const WirelessNetworkInfo& network) override {
        return TellOf(network, "is connected: " + Describe(network.reputation));
    }
    result_t OnNetworkReputationChanged(const WirelessNetworkInfo& network) override {
        return TellOf(network, "has a new rating: " + Describe(network.reputation));
    }
    result_t OnAccessPointChanged(const WirelessNetworkInfo& network) override {
        // Prints the six bytes without separators: 1, 2, 3, 4, 5, 0xFE gives 0102030405fe.
        return TellOf(network, "uses the access point " + std::string(tuva::ToLowerHexString(network.bssid)));
    }
    result_t OnNetworkDisconnected(const WirelessNetworkInfo& network) override {
        return TellOf(network, "is disconnected");
    }

private:
    result_t TellOf(const WirelessNetworkInfo& network, const std::string& news) {
        // Names come from the air and may hold any bytes. PrintableName escapes control
        // characters, a line feed as \x0a, so a name can't start a console line of its own.
        return Tell("Wi-Fi: " + PrintableName(network.ssid) + " " + news + ".");
    }
};

winapi::Wlan& Wlan() {
    return winapi::Machine::Current().network().wlan();
}

void List(Console& console, Arguments = {}) {
    RequireRunning(console.host);
    if (!console.host.Settle(kTimeToRate)) console.Say("The product is busy, so this may be out of date.");
    tuva::vector_t<WirelessNetworkInfo> networks;
    // Asks the product, not the adapters. The two differ during sleep, for example, when the
    // product reports no networks.
    Require(tuva::Get<IWirelessInfo>(*console.host.locator)->GetConnectedNetworks(networks));
    if (networks.empty()) return console.Say("The product sees no Wi-Fi networks.");
    for (const WirelessNetworkInfo& network : networks)
        console.Say(PrintableName(network.ssid) + ": " + Describe(network.reputation) + ".");
}

// Without a name, removes all. Returns false if there were none.
bool RemoveAdapters(const std::string* ssid) {
    bool found = false;
    for (const winapi::WlanAdapter& adapter : Wlan().adapters()) {
        // A null name matches every adapter. The loop doesn't stop at the first match, so all
        // adapters with the given name go.
        if (ssid && adapter.ssid != *ssid) continue;
        Wlan().Remove(adapter.id);
        found = true;
    }
    return found;
}

void Join(Console& console, Arguments arguments) {
    // arguments[0] is the word "join" itself, so the name, kind and optional key follow from index
    // 1.
    const std::string &ssid = arguments[1], &kind = arguments[2];
    const std::string_view key = arguments.size() > 3 ? std::string_view(arguments[3]) : "";
    // Both checks come before RemoveAdapters, so a refused command leaves the existing connections
    // alone. The limit counts bytes, not characters.
    Require(!ssid.empty() && ssid.size() <= winapi::Wlan::kLongestSsid, "expected a name of 1 to 32 bytes");
    Require(kind != "open" || key.empty(), "an open network has no key");
    // Joining a name again replaces its connection: "join Home open" and then "join Home wpa2 KEY"
    // leave one Home, with WPA2. Networks with other names stay.
    RemoveAdapters(&ssid);
    Wlan().Join(ssid,
                kind == "open"  ? WlanSecurity::Open
                : kind == "wep" ? WlanSecurity::Wep
                : kind == "wpa" ? WlanSecurity::Wpa
                                : WlanSecurity::Wpa2,
                key);
    List(console);
}

void Leave(Console& console, Arguments arguments) {
    const bool named = arguments.size() > 1;
    // The removal happens inside the condition. It yields false only if nothing matched, so a
    // failure here means that nothing has changed.
    Require(RemoveAdapters(named ? &arguments[1] : nullptr),
            named ? "the machine isn't connected to this network"
                  : "the machine isn't connected to a Wi-Fi network");
    List(console);
}

}  // namespace

std::string WordFlaw(std::string_view name) {
    constexpr std::pair<std::string_view, const char*> kWords[] = {
        {"NoPassword", "no password"},
        {"PublicNetwork", "open to the public"},
        {"WeakEncryption", "weak encryption"},
        {"PopularSSID", "a common name"},
        {"WPSAvailable", "WPS"},
        {"WeakPassword", "a weak password"},
    };
    for (const auto& [known, words] : kWords)
        if (known == name) return words;
    // An unknown name is returned as it is, so a flaw missing from the table still shows up in the
    // output.
    return std::string(name);
}

void TellOfNetworks(Console& console) {
    console.Listen<NetworkTeller>();
}

const Command kList{"wifi", "", "List the connected Wi-Fi networks and how safe they are", List};
const Command kJoin{
    "wifi", "join NAME open|wep|wpa|wpa2 [KEY]", "Connect the machine to a Wi-Fi network", Join,
    "A wep, wpa, or wpa2 network without a key is an enterprise network. The connection lasts until\n"
    "this program ends. It doesn't change the state that \"net\" has set."};
const Command kLeave{"wifi", "leave [NAME]", "Disconnect the machine from one or all Wi-Fi networks", Leave};

}  // namespace host::wifi
