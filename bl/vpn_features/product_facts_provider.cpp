// Summarizes the product's settings for requests to the reputation network.
#include <algorithm>

#include "bl/core/logic.h"
#include "bl/features/feature_flags.h"
#include "bl/ipm/user_preferences.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/system_user_id.h"
#include "bl/product/ui_theme.h"
#include "bl/vpn/kill_switch.h"
#include "bl/vpn_features/product_facts.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/wifi/protection_balloons.h"
#include "tuva/text.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using ipm::IIpmUserPreferencesPersistentStorage;
using tuva::result_t;
using tuva::string8_t;
using tuva::trace::TraceStream;

// kUnknown has two uses: enum values without a text of their own, and facts whose collector
// throws.
constexpr char kEnabled[] = "Enabled", kDisabled[] = "Disabled", kUnknown[] = "Unknown";

constexpr const char* TrueOrFalse(bool value) {
    return value ? "True" : "False";
}
constexpr const char* EnabledOrDisabled(bool value) {
    return value ? kEnabled : kDisabled;
}

// The default branch keeps a protocol value without a case from failing the fact: it is reported
// as "Unknown".
const char* DescribeProtocol(ProtocolChoice protocol) {
    switch (protocol) {
        case ProtocolChoice::Auto:
            return "Auto";
        case ProtocolChoice::Hydra:
            return "Catapult Hydra";
        case ProtocolChoice::WireGuard:
            return "WireGuard";
        case ProtocolChoice::AmneziaWG:
            return "AmneziaWG";
        default:
            return kUnknown;
    }
}

// The protection and its rule for new networks must both be on before the action counts. With the
// protection on, the rule off and the action Connect, the result is "Disabled".
const char* DescribeProtection(const DozadIdorederizSettings& protection) {
    if (!protection.enabled || !protection.newNetworkRule.enabled) return kDisabled;
    switch (protection.newNetworkRule.action) {
        case VpnAutoConnectAction::Connect:
            return "Enable VPN automatically";
        case VpnAutoConnectAction::Ask:
            return "Propose enable VPN";
        case VpnAutoConnectAction::Nothing:
            return "Ignore";
        default:
            return kDisabled;
    }
}

const char* DescribeMode(SplitTunnelingMode mode) {
    switch (mode) {
        case SplitTunnelingMode::OnlyIncluded:
            return "Enable VPN for selected apps";
        case SplitTunnelingMode::AllButExcluded:
            return "Do not enable VPN for selected apps";
    }
    // Reached for a value outside the two cases above, for example a number from stored settings
    // that matches neither mode.
    return kUnknown;
}

// Exact up to 4, then one open range: 4 gives "4", while 5 and 60 both give "5+".
string8_t CountNetworks(std::size_t count) {
    return count < 5 ? tuva::ToString(count) : "5+";
}
// Exact up to 4, then two ranges: 4 gives "4", 5 and 10 give "5-10", 11 gives "11+".
string8_t CountApplications(std::size_t count) {
    return count < 5 ? tuva::ToString(count) : count < 11 ? "5-10" : "11+";
}

// Prints one list of facts. The overload below relies on it for the common facts and again for the
// facts of each user.
TraceStream& operator<<(TraceStream& out, const tuva::vector_t<ProductFact>& facts) {
    for (const ProductFact& fact : facts) out << fact.Name << ": " << fact.Value << "; ";
    return out;
}
TraceStream& operator<<(TraceStream& out, const ProductFacts& facts) {
    out << facts.CommonFacts;
    for (const ProductPerUserFacts& user : facts.PerUserFacts)
        out << "user " << user.SystemUserId << ": " << user.Facts;
    return out;
}

// Collects the facts afresh on each call and keeps no state of its own. Each fact goes through
// Add(), so a collector that throws costs one value and not the report. Failures outside Add()
// reach further: one in DescribeUser() drops that user, and one while listing the sessions ends
// the call.
class ProductFactsProvider final
    : public Logic<ProductFactsProvider,
                   Requires<IFeatureFlags, ISystemUserIdProvider, IVpnTrafficLeakPreventionSettings,
                            INotificationSettings, pp::IUiSessionsProvider>,
                   Uses<IIpmUserPreferencesPersistentStorage>, Serves<IProductFacts>,
                   Publishes<IProductFactsProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x55484BB1};
    static constexpr char kName[] = "product_facts";
    using Logic::Logic;

    result_t GetProductFacts(ProductFacts& facts) override {
        return Guarded([&] {
            // Clears what the caller passed in, because the two steps below append. The common
            // facts come first, so they are already filled in if listing the sessions fails.
            facts = {};
            AddProductFacts(facts.CommonFacts);
            AddUserFacts(facts.PerUserFacts);
            TUVA_TRACE(tracer(), 800) << "ProductFacts = " << facts;
        });
    }

private:
    using Facts = tuva::vector_t<ProductFact>;

    // Runs `describe` and appends its text under `name`. The entry is appended even if `describe`
    // throws, so the receiver finds the same names in every report and sees "Unknown" for the
    // failed one.
    template <class Describe>
    void Add(Facts& facts, const char* name, Describe describe) {
        // An exception from `describe` skips the assignment, so this initial value is what
        // remains.
        string8_t value = kUnknown;
        try {
            value = describe();
        } catch (...) {
            TUVA_TRACE(tracer(), 300) << "Exception in collector " << name;
            std::ignore = tuva::handle_current_exception(tracer());
        }
        facts.push_back({name, std::move(value)});
    }

    // --- Facts about the product

    void AddProductFacts(Facts& facts) {
        // Reads the settings inside the collector, once for each fact. A failed read therefore
        // becomes "Unknown" for that fact instead of ending the whole list. The explicit return
        // type lets describers return either a literal or a string8_t.
        const auto add = [&](const char* name, auto describe) {
            Add(facts, name, [&]() -> string8_t { return describe(GetSettingsOrThrow(*context().locator)); });
        };
        using Settings = const ProductSettings&;
        add("Autorun application", [](Settings s) { return TrueOrFalse(s.autoRun); });
        add("VPN protocol", [](Settings s) { return DescribeProtocol(s.protocol); });
        Add(facts, "Kill Switch", [&] {
            // The answer is the result code itself: a failure throws in Check() and gives
            // "Unknown", sOk means on, and another success code means off.
            const result_t isOn = Get<IVpnTrafficLeakPreventionSettings>().IsEnabled();
            tuva::Check(isOn);
            return EnabledOrDisabled(isOn == tuva::sOk);
        });
        add("Vudod Oreriruziz", [](Settings s) { return EnabledOrDisabled(s.dozadIdorederiz.enabled); });
        add("Vudod Oreriruziz Mode", [](Settings s) { return DescribeProtection(s.dozadIdorederiz); });
        add("Vudod Oreriruziz well-known networks count", [](Settings s) {
            return s.dozadIdorederiz.enabled ? CountNetworks(s.dozadIdorederiz.knownNetworks.size())
                                             : kDisabled;
        });
        add("Split-Tunneling", [&](Settings s) { return EnabledOrDisabled(IsTunnelSplit(s)); });
        add("Split-Tunneling mode",
            [&](Settings s) { return IsTunnelSplit(s) ? DescribeMode(s.splitTunnelingMode) : kDisabled; });
        // Counts the list that belongs to the mode. With OnlyIncluded and 7 included apps the
        // value is "5-10", however many apps are excluded. Any other mode counts the excluded
        // apps.
        add("Split-Tunneling applications count", [&](Settings s) {
            const auto& applications = s.splitTunnelingMode == SplitTunnelingMode::OnlyIncluded
                                           ? s.splitTunnelingIncludedApps
                                           : s.splitTunnelingExcludedApps;
            return IsTunnelSplit(s) ? CountApplications(applications.size()) : kDisabled;
        });
        add("Autoconnect to VPN after application launch",
            [](Settings s) { return TrueOrFalse(s.appLaunchConnection.enabled); });
        // Reports the stored flag as it is, even while the rule or the whole protection is off.
        add("Notify about VPN connected for new Wi-Fi",
            [](Settings s) { return TrueOrFalse(s.dozadIdorederiz.newNetworkRule.notify); });
        // This choice isn't in ProductSettings but in the notification settings, where it is kept
        // for each channel; the tray channel is the one reported.
        Add(facts, "Notify about VPN connection fail for new Wi-Fi", [&] {
            tuva::InterfacePtr<INotificationSettingsAccessor> settings;
            tuva::Check(Get<INotificationSettings>().GetAccessor(settings));
            bool enabled = false;
            tuva::Check(settings->IsEnabled(wifi::eNtfImpossibleVpnConnection, kTrayChannel, enabled));
            return TrueOrFalse(enabled);
        });
    }

    // With WireGuard the setting alone isn't enough, the feature flag must be on too. If it is
    // off, all three split tunneling facts say "Disabled" although the user enabled the setting.
    // Other protocols don't look at the flag.
    bool IsTunnelSplit(const ProductSettings& settings) {
        return settings.splitTunnelingEnabled &&
               (settings.protocol != ProtocolChoice::WireGuard ||
                IsFeatureFlagEnabled(&Get<IFeatureFlags>(), "vesp.bl.IsWireGuardCompatibilitySplitTunneling",
                                     tracer()));
    }

    // --- Facts about each user

    void AddUserFacts(tuva::vector_t<ProductPerUserFacts>& users) {
        tuva::vector_t<UiSessionInfo> sessions;
        // Stands outside the try block below: without the list of sessions there is nothing to
        // iterate over, so the exception ends GetProductFacts().
        tuva::Check(Get<pp::IUiSessionsProvider>().GetUiSessions(sessions));
        for (const UiSessionInfo& session : sessions) {
            try {
                // The user is appended after DescribeUser() has returned, so an exception leaves
                // no half-filled entry, and the loop goes on with the next session.
                users.push_back(DescribeUser(session));
            } catch (...) {  // the user interface may have ended meanwhile
                TUVA_TRACE(tracer(), 300) << "Exception in ui session " << session.guiId;
                std::ignore = tuva::handle_current_exception(tracer());
            }
        }
    }

    // The user ID, the token and the impersonation are preconditions: if one fails, the exception
    // leaves this method and the user is omitted. After that, a failing collector costs a single
    // fact.
    ProductPerUserFacts DescribeUser(const UiSessionInfo& session) {
        ProductPerUserFacts user;
        tuva::Check(Get<ISystemUserIdProvider>().GetSystemUserId(session.userSid, user.SystemUserId));
        tuva::windows::AccessToken token;
        tuva::Check(tuva::windows::OpenProcessTokenById(session.uiProcessId, token));
        // Both collectors below run on this thread as the session's user, because the theme is
        // that user's own setting. The scope ends when the method is left, also by an exception.
        const tuva::windows::ImpersonationScope asUser(token);
        Add(user.Facts, "AllowPromoMaterials", [&] {
            tuva::InterfacePtr<ipm::IIpmUserPreferences> preferences;
            tuva::Check(
                Get<IIpmUserPreferencesPersistentStorage>().GetUserPreferences(session.userSid, preferences));
            ipm::IpmNewsFlags flags;
            tuva::Check(preferences->GetUserSettings(flags));
            return TrueOrFalse(flags.enableNews);
        });
        Add(user.Facts, "Theme", [&] {
            // An explicit theme wins, and the current one is used if none is set. An empty `theme`
            // with "Dark" as `currentTheme` gives "DefaultDark"; any other non-empty `theme` than
            // "Dark" gives "Light".
            const UserTheme theme = ReadUserTheme(tracer());
            if (!theme.theme.empty()) return theme.theme == u"Dark" ? "Dark" : "Light";
            return theme.currentTheme == u"Dark" ? "DefaultDark" : "DefaultLight";
        });
        return user;
    }
};

}  // namespace

// A const object at namespace scope has internal linkage by default; `extern` makes the record
// visible to other translation units.
extern const LogicRegistryRecord kProductFactsProvider = LogicRegistryRecord::Of<ProductFactsProvider>();

}  // namespace bl::vpn_features
