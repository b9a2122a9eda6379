// What the user has set up, and what the product offers him.
#include "bl/core/product_features.h"
#include "bl/vpn_features/product_settings.h"
#include "commands.h"
#include "host/console/console.h"
#include "host/security/approval.h"
#include "record_members.h"
#include "tuva/host/settings_modifier.h"

namespace host::vpn {
namespace {

using namespace product_platform;
using vesp::ProductSettings;
using vesp::ProductSettingsClsid;

// Those within this member; all without a name.
void SaySettings(Console& console, const std::string& name) {
    std::vector<std::string> lines;
    ListMembers(SettingsOf(console.host), lines);
    for (const std::string& line : lines)
        if (name.empty() || line.starts_with(name + " ") || line.starts_with(name + ".")) console.Say(line);
}

void ListOrChangeSettings(Console& console, Arguments arguments) {
    if (arguments.empty()) return SaySettings(console, {});
    Host& host = console.host;
    ProductSettings wanted = SettingsOf(host);
    const auto change = ParseChange(*host.locator, arguments[0], arguments[1], wanted);
    change(wanted);
    RequireApprovedChange(console, tuva::any_struct_t(wanted));
    // Others may have changed theirs while the user was asked.
    Require(tuva::ModifyServiceSettings<ProductSettings>(*host.services, ProductSettingsClsid, change),
            "that can't be stored");
    SaySettings(console, arguments[0]);
}

void ListFeatures(Console& console, Arguments) {
    const auto provider = OfProduct<IProductFeatureProvider>(console.host);
    console.host.Settle(kPatience);  // the VPN provider may just be decided on
    ProductFeatures names;
    tuva::vector_t<FeatureStatus> statuses;
    Require(provider->GetFeatures(names));
    Require(provider->GetFeatureStatuses(names, statuses));
    for (std::size_t i = 0; i < names.size(); ++i) {
        std::string reasons;
        for (const tuva::string8_t& reason : statuses[i].reasons)
            reasons.append(reasons.empty() ? "" : ", ").append(reason);
        console.Say(std::string(names[i]) + (statuses[i].state == FeatureState::Enabled
                                                 ? ": enabled"
                                                 : ": blocked (" + reasons + ")"));
    }
}

}  // namespace

ProductSettings SettingsOf(Host& host) {
    tuva::any_struct_t settings{ProductSettings()};
    std::uint32_t revision = 0;
    Require(host.services->GetServiceSettings2(ProductSettingsClsid, settings, revision),
            "the settings can't be read");
    return tuva::Cast<ProductSettings>(settings);
}

const Command kSet{"set",
                   "[NAME VALUE]",
                   "lists or changes the user's settings",
                   ListOrChangeSettings,
                   "Such as \"set killSwitchEnabled true\", \"set location.profile null\" or\n"
                   "\"set splitTunnelingExcludedApps [{'application':'C:\\Game.exe','enabled':true}]\".\n"
                   "The protocol is 0 for the client's choice, 3 for Wireguard or 4 for AmneziaWG.\n"
                   "The kill switch rebuilds the tunnel; other changes count from the next one on.",
                   kMayPrompt};
const Command kFeatures{"features", "", "lists the product's features, and what blocks them", ListFeatures};

}  // namespace host::vpn
