// Commands for the user's settings and the product's features.
#include "bl/core/product_features.h"
#include "bl/vpn_features/product_settings.h"
#include "commands.h"
#include "host/console/console.h"
#include "host/security/approval.h"
#include "record_members.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/text.h"

namespace host::vpn {
namespace {

using namespace product_platform;
using vesp::ProductSettings;
using vesp::ProductSettingsClsid;

using Choices = std::span<const std::pair<std::uint32_t, const char*>>;

// The parameter only selects the overload, and its value isn't used. The table is static because
// the returned span refers to it after the call.
Choices ChoicesOf(vesp::ProtocolChoice) {
    static constexpr std::pair<std::uint32_t, const char*> kAll[] = {
        {0, "the client's choice"}, {3, "Wireguard"}, {4, "AmneziaWG"}};
    return kAll;
}
Choices ChoicesOf(vesp::SplitTunnelingMode) {
    static constexpr std::pair<std::uint32_t, const char*> kAll[] = {{0, "only the included programs"},
                                                                     {1, "all except the excluded programs"}};
    return kAll;
}
Choices ChoicesOf(vesp::VpnAutoConnectAction) {
    static constexpr std::pair<std::uint32_t, const char*> kAll[] = {
        {0, "notify"}, {1, "connect"}, {2, "ask"}, {3, "nothing"}};
    return kAll;
}

// Also checks members of records and lists.
template <class T>
void RequireChoices(Host& host, const T& value) {
    // Each enum type within the checked records needs a ChoicesOf overload, or this doesn't
    // compile. Values that fit no branch, such as bools and plain text, pass unchecked.
    if constexpr (std::is_enum_v<T>) {
        std::string all;
        for (const auto& [number, words] : ChoicesOf(value)) {
            // Returns at the first match, so the collected text is complete whenever the exception
            // below is reached. Protocol 7, for example, fails after 0, 3 and 4 have been listed.
            if (number == static_cast<std::uint32_t>(value)) return;
            all += (all.empty() ? "" : ", ") + std::to_string(number) + " (" + words + ")";
        }
        throw std::runtime_error("the choices are " + all);
    } else if constexpr (tuva::Serializable<T>) {
        // Holds for records whose location is text. ProductSettings also has a member of this
        // name, but it is a record, so its text is checked one level deeper.
        if constexpr (requires { value.location.c_str(); }) {
            const auto offered = OfferedRoute(host, {value.location, {}}).location;
            // OfferedRoute ignores case, but the change stores the text as typed. "US" is
            // therefore rejected with a hint to write "us".
            Require(offered == value.location, "the location must be spelled " + std::string(offered));
        }
        detail::ForEachField<T>([&](const auto& field) { RequireChoices(host, value.*field.member); });
    } else if constexpr (requires { requires tuva::Serializable<std::ranges::range_value_t<T>>; }) {
        for (const auto& item : value) RequireChoices(host, item);
    }
}

// Shows the settings within `name`, or all if it is empty.
void SaySettings(Console& console, const std::string& name) {
    std::vector<std::string> lines;
    ListMembers(SettingsOf(console.host), lines);
    // The name must be followed by a space or a dot. "location" thus shows "location.profile =
    // ..." but no setting whose name merely begins with the same letters.
    for (const std::string& line : lines)
        if (name.empty() || line.starts_with(name + " ") || line.starts_with(name + ".")) console.Say(line);
}

void ListOrChangeSettings(Console& console, Arguments arguments) {
    if (arguments.empty()) return SaySettings(console, {});
    Host& host = console.host;
    ProductSettings wanted = SettingsOf(host);
    // Parsed once, then applied to three records: the defaults for the check, the current settings
    // for the approval, and the stored settings when saving.
    const auto change = ParseChange(*host.locator, arguments[0], arguments[1], wanted);
    ProductSettings changed;  // without invalid values from older versions
    // Starting from defaults limits the check to the new value, so an outdated value elsewhere
    // doesn't block this change.
    change(changed);
    RequireChoices(host, changed);
    change(wanted);
    // Must come before saving, and it gets the complete settings as they would be after the
    // change.
    RequireApprovedChange(console, tuva::any_struct_t(wanted));
    // Other settings may have changed while the user was asked.
    Require(tuva::ModifyServiceSettings<ProductSettings>(*host.services, ProductSettingsClsid, change),
            "this change can't be saved");
    // Reads the settings again, so the answer shows the saved value and not the typed one.
    SaySettings(console, arguments[0]);
}

void ListFeatures(Console& console, Arguments) {
    const auto provider = OfProduct<IProductFeatureProvider>(console.host);
    console.host.Settle(kPatience);  // the VPN provider may still be undecided
    ProductFeatures names;
    tuva::vector_t<FeatureStatus> statuses;
    Require(provider->GetFeatures(names));
    Require(provider->GetFeatureStatuses(names, statuses));
    for (std::size_t i = 0; i < names.size(); ++i) {
        // Statuses are matched to names by position, as they were requested with this list of
        // names.
        console.Say(names[i] + (statuses[i].state == FeatureState::Enabled
                                    ? ": enabled"
                                    : ": blocked (" + tuva::text::Join(statuses[i].reasons, ", ") + ")"));
    }
}

}  // namespace

// Returns a copy of the stored settings, or throws. Changing the copy saves nothing.
ProductSettings SettingsOf(Host& host) {
    tuva::any_struct_t settings{ProductSettings()};
    // The call wants a place for the revision, which isn't needed here.
    std::uint32_t revision = 0;
    Require(host.services->GetServiceSettings2(ProductSettingsClsid, settings, revision),
            "the settings can't be read");
    return tuva::Cast<ProductSettings>(settings);
}

const Command kSet{
    "set",
    "[NAME VALUE]",
    "List the user's settings, or change one",
    ListOrChangeSettings,
    "Examples: \"set killSwitchEnabled true\", \"set location.profile null\",\n"
    "\"set splitTunnelingExcludedApps [{'application':'C:\\Game.exe','enabled':true}]\".\n"
    "The protocol is 0 for the client's choice, 3 for Wireguard, or 4 for AmneziaWG.\n"
    "A change of the kill switch rebuilds the tunnel. Other settings of the tunnel apply from the next\n"
    "connection on.",
    kMayPrompt};
const Command kFeatures{"features", "", "List the product's features and what blocks them", ListFeatures};

}  // namespace host::vpn
