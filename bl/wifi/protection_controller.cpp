// Decides what to do in each connected Wi-Fi network, and again for each new rating: nothing, show a balloon,
// ask, or start the VPN.
//
// Until the shutdown, only the pipeline uses the table of networks, so it needs no lock. The user's answer
// arrives on another thread, and contains everything needed to handle it.
#include "protection_controller.h"

#include <map>

#include "bl/core/logic.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/scenarios.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/balloon_utilities.h"
#include "bl/vpn_features/feedback.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/wifi/connection_precondition.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/protection_balloons.h"
#include "protection_notifications.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using Request = tuva::InterfacePtr<IActionRequest>;

// What the controller knows about one connected network. Process also accepts a temporary entry,
// so changes are made to the table's entry, which is found by name.
struct ProtectedNetworkEntry {
    WirelessNetworkInfo info;
    // Set when an action is taken, when the VPN is already in use, or when the network is deleted
    // from the settings. It isn't reset: the network gets a fresh entry after a disconnection.
    bool processed = false;
    // Limits the notification about an impossible connection while the VPN's readiness changes
    // back and forth.
    bool impossibleNotified = false;
    Request request;  // the latest question to the user
};

ConnectionScenario GetConnectionScenario(const NetworkAction& action) {
    using enum ConnectionScenario;
    // A reason means that the rating led to the connection. Without one, the user has set this
    // network to Connect.
    if (action.rule.action == VpnAutoConnectAction::Connect)
        return action.reason ? AutostartOnInsecureWiFiNetwork : AutostartOnUserDefinedWiFiNetwork;
    // NotifyOnly and Nothing don't start a connection, so they have no scenario and fail the
    // check.
    tuva::Check(action.rule.action == VpnAutoConnectAction::Ask);
    // A missing reason counts as a public network, which the default case handles.
    switch (action.reason.value_or(InsecureReason::PublicNetwork)) {
        case InsecureReason::NoPassword:
            return UserDecisionOnWiFiNetworkWithoutPassword;
        case InsecureReason::PopularSSID:
            return UserDecisionOnWiFiNetworkWithPopularSsid;
        case InsecureReason::WeakEncryption:
            return UserDecisionOnWiFiNetworkWithWeakEncryption;
        case InsecureReason::WPSAvailable:
            return UserDecisionOnWiFiNetworkWithAvailableWps;
        default:
            return UserDecisionOnPublicWiFiNetwork;
    }
}

bool IsAutostart(ConnectionScenario scenario) {
    return scenario == ConnectionScenario::AutostartOnInsecureWiFiNetwork ||
           scenario == ConnectionScenario::AutostartOnUserDefinedWiFiNetwork;
}

// Events are traced on the caller's thread and then queued, so the table changes in the order of
// the events. On the pipeline, Process checks whether a decision is due, Decide looks at the VPN
// and the settings, and Act notifies, connects or asks. An answer to a question comes back through
// OnRequestCompleted, which works without the table.
class WiFiProtectionController final
    : public Logic<WiFiProtectionController, WithPipeline,
                   Requires<IWiFiNetworkActionProvider, IWiFiNetworkSettingsManager, IWirelessInfo,
                            IVpnReadinessStateProvider, IVpnConnectionController, IVpnFeedbackController>,
                   Uses<IConnectionPrecondition, IConnectionPreconditionPrompt>,
                   Serves<IWiFiProtectionController, IInsecureWiFiRequestCallback>,
                   Follows<IWirelessInfoEvents, IVpnConnectionEvents, IVpnReadinessStateProviderEvents,
                           tuva::ISettingsChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x82632878};
    static constexpr char kName[] = "vpn.wifi_protection.controller";

    using Logic::Logic;

    // Requests reference this logic even after their answer, so release them.
    void Shutdown() override {
        // Must come first: RevokeAll uses the table on this thread, which is allowed only when the
        // pipeline no longer does.
        Logic::Shutdown();
        RevokeAll();
    }

    result_t StartProtection() override {
        TUVA_TRACE(tracer(), 700) << "Start protection";
        // Set before the task is queued, because Process checks it. ProcessAll then catches up on
        // networks that were registered while the protection was off.
        protectionEnabled_ = true;
        return Later([this] { ProcessAll(); });
    }

    result_t StopProtection() override {
        TUVA_TRACE(tracer(), 700) << "Stop protection";
        // Takes effect at once, so decisions that are already queued are skipped. The open
        // questions are revoked afterwards on the pipeline.
        protectionEnabled_ = false;
        return Later([this] { RevokeAll(); });
    }

    result_t OnRequestCompleted(result_t result, const InsecureWiFiDecision& decision,
                                const NetworkAction& action) override {
        // Any result other than sOk, even another success code, means that there is no decision to
        // carry out.
        if (result != tuva::sOk) {
            TUVA_TRACE(tracer(), 700) << "Request doesn't processed with rc = " << result;
            return tuva::sOk;
        }
        return Guarded([&] {
            // Choice 0 starts the VPN, and any other number ignores the network.
            const bool start = decision.userChoice == 0;
            TUVA_TRACE(tracer(), 700)
                << "On alert for network [" << PrintableName(decision.ssid) << "] user select '"
                << (start ? "start" : "ignore") << "' vpn connection";
            if (decision.remember) {
                // A remembered start keeps the location of the rule that was shown, but turns Ask
                // into Connect. The next time, the action has no reason, so the scenario is
                // AutostartOnUserDefinedWiFiNetwork. A remembered refusal stores an empty rule
                // with Nothing.
                VpnAutoConnectRule rule = start ? action.rule : VpnAutoConnectRule();
                rule.action = start ? VpnAutoConnectAction::Connect : VpnAutoConnectAction::Nothing;
                // A failure is only traced, so the VPN starts even if the choice couldn't be
                // saved.
                std::ignore = TraceFailure(
                    tracer(), Get<IWiFiNetworkSettingsManager>().UpdateNetwork(decision.ssid, rule),
                    "Get<IWiFiNetworkSettingsManager>()->UpdateNetwork(request.network, adaptiveAction)");
            }
            if (start) Connect(action);
        });
    }

    // --- Networks

    result_t OnProviderInitialized() override {
        TUVA_TRACE(tracer(), 700) << "Network info provider initialized";
        return Later([this] {
            tuva::vector_t<WirelessNetworkInfo> networks;
            tuva::Check(Get<IWirelessInfo>().GetConnectedNetworks(networks));
            TUVA_TRACE(tracer(), 700) << "Found " << networks.size() << " connected networks";
            // The provider later reports the same networks as connected. Register keeps their
            // entries, so a network that was processed here isn't processed twice.
            for (const WirelessNetworkInfo& network : networks) Process(Register(network));
        });
    }

    result_t OnNetworkConnected(const WirelessNetworkInfo& network) override {
        TUVA_TRACE(tracer(), 700) << (IsSecureNetwork(network) ? "Secure" : "Insecure") << " network '"
                                  << PrintableName(network.ssid) << "' connected";
        // The task runs after this call has returned, so it holds its own copy of the network.
        return Later([this, network] {
            // Register must come first: it adds the network to the settings, where both the
            // decision and UpdateConnectionTime look for it.
            Process(Register(network));
            std::ignore =
                Get<IWiFiNetworkSettingsManager>().UpdateConnectionTime(network, tuva::DateTime::Now());
        });
    }

    result_t OnNetworkReputationChanged(const WirelessNetworkInfo& network) override {
        TUVA_TRACE(tracer(), 700) << "Network " << PrintableName(network.ssid)
                                  << " reputation changed - network is "
                                  << (IsSecureNetwork(network) ? "secure" : "unsecure");
        return Later([this, network] {
            // The decision may have to wait until the VPN is ready.
            if (ProtectedNetworkEntry* const entry = FindEntry(network.ssid)) entry->info = network;
            // The temporary entry isn't marked as processed, so a new rating leads to a new
            // decision even if the network was handled before.
            Process({network});
        });
    }

    // The table is kept by network name, so a change to another access point of the same network
    // needs no new decision.
    result_t OnAccessPointChanged(const WirelessNetworkInfo&) override { return tuva::sOk; }

    result_t OnNetworkDisconnected(const WirelessNetworkInfo& network) override {
        TUVA_TRACE(tracer(), 700) << "Network " << PrintableName(network.ssid) << " disconnected";
        // Hides the balloons at once instead of waiting for the pipeline. They share one tag, so
        // those for other insecure networks disappear too.
        if (!IsSecureNetwork(network)) RevokeWarnings();
        return Later([this, ssid = network.ssid] {
            // The question must be revoked before the entry is erased, because the entry holds the
            // request that is needed for it.
            SetPendingRequest(ssid, nullptr);
            networks_.erase(ssid);
        });
    }

    // --- VPN and settings

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        TUVA_TRACE(tracer(), 700) << "Vpn connection state changed: newState = " << GetName(now.state);
        // Other states, such as a connection in progress, leave balloons and questions in place.
        if (!IsConnected(now.state)) return tuva::sOk;
        RevokeWarnings();
        return Later([this, now] {
            for (const auto& [ssid, entry] : networks_) {
                // Guarded within the loop, so a failed notification doesn't keep the remaining
                // questions open. A connection that wasn't started for Wi-Fi is not announced
                // here, but it still makes the questions pointless.
                if (IsWiFiConnectionScenario(now.scenario))
                    std::ignore = Guarded([&] { NotifyConnected(entry.info, now); });
                SetPendingRequest(ssid, nullptr);
            }
        });
    }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        TUVA_TRACE(tracer(), 700) << "Vpn readiness state changed to " << static_cast<std::uint32_t>(state);
        // Decide leaves a network unprocessed while the VPN isn't ready, so such networks get
        // their turn here.
        return Later([this] { ProcessAll(); });
    }

    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t,
                               const tuva::any_struct_t& changed) override {
        // The event is sent for other services too, whose settings have a different structure.
        if (service != ProductSettingsClsid) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "Product settings changed";
        if (!ExpectProductSettings(tracer(), changed)) return tuva::eInvalidArgument;
        return Later([this] { CheckDeletions(); });
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

private:
    tuva::IServiceLocator& locator() const { return *context().locator; }
    auto Notifications() const { return MakeWiFiProtectionNotifications(locator()); }

    result_t Later(std::function<void()> task) {
        // A task that can't be queued is dropped, and the sender of the event still gets sOk.
        std::ignore = PushSequentialTask(std::move(task));
        return tuva::sOk;
    }

    // Ignores failures, because the table must be updated anyway.
    void RevokeWarnings() { std::ignore = RevokeBalloonsByTag(locator(), kInsecureWiFiTag); }

    void Connect(const NetworkAction& action) {
        TUVA_TRACE(tracer(), 700) << "Create vpn connection";
        auto* const precondition = Find<IConnectionPrecondition>();
        auto* const prompt = Find<IConnectionPreconditionPrompt>();
        // Both interfaces are optional, and without either of them the check is skipped. If the
        // condition isn't met, the prompt takes the place of the connection, and nothing here
        // tries again.
        if (precondition && prompt && !precondition->IsMet()) return tuva::Check(prompt->Show());

        const ConnectionSettings request = ConnectionSettingsBuilder()
                                               .SetScenario(GetConnectionScenario(action))
                                               .UseLocation(action.rule.location)
                                               .UseProxyLocation(action.proxyLocation)
                                               .UseProfile(action.profile)
                                               .ForbidReconnect()
                                               .Build();
        // The failure is only traced. The network remains processed, so it isn't tried again until
        // it reconnects or gets a new rating.
        if (const result_t result = Get<IVpnConnectionController>().ConnectAsync(request);
            result != tuva::sOk)
            TUVA_TRACE(tracer(), 300)
                << __FILE__ << ":" << __LINE__
                << "(Get<vesp::IVpnConnectionController>()->ConnectAsync( ConnectionSettingsBuilder() "
                   ".SetScenario(GetConnectionScenario(action)) .UseLocation(action.regionId) "
                   ".UseProxyLocation(action.proxyLocation) .UseProfile(action.profile) .ForbidReconnect() "
                   ")),(((tuva::sOk) == _result)) failed: result = "
                << result;
    }

    // --- Decisions, on the pipeline

    void ProcessAll() {
        // Process may change entries but doesn't add or erase any, so the loop stays valid.
        for (const auto& [ssid, entry] : networks_) Process(entry);
    }

    // A failure must not leave other networks unprotected. During the stop, the partner suite drops its veto,
    // which must not start the VPN.
    void Process(const ProtectedNetworkEntry& network) {
        if (protectionEnabled_ && !network.processed && !IsStopping())
            std::ignore = Guarded([&] { Decide(network); });
    }

    void Decide(const ProtectedNetworkEntry& network) {
        const tuva::string16_t& ssid = network.info.ssid;
        ConnectionInfo connection;
        tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(connection));
        // A VPN that is connected or changing its state settles the matter. The network is marked,
        // so it isn't decided again just because the VPN is ready later.
        if (!IsDisconnected(connection.state)) {
            TUVA_TRACE(tracer(), 700) << "Vpn connection state is not Disconnected";
            return MarkProcessed(ssid);
        }

        const NetworkAction action = ActionFor(network.info);
        // The network stays unprocessed, so the next pass reads the settings again and can find
        // another action.
        if (!action.IsProvided()) return;
        TUVA_TRACE(tracer(), 700) << "Action for network " << PrintableName(ssid)
                                  << " provided, action: " << static_cast<std::uint32_t>(action.rule.action);
        // Counts the action before the readiness is known, so a network that has to wait is
        // counted again in a later pass.
        std::ignore =
            Get<IVpnFeedbackController>().IncrementTrigger(VpnFeedbackTrigger::WifiDozadIdorederizEnabled);

        VpnReadinessState readiness{};
        tuva::Check(Get<IVpnReadinessStateProvider>().GetState(readiness));
        // In other states the network stays unprocessed and waits for OnReadinessStateChanged.
        if (readiness == VpnReadinessState::Ready) Act(network.info, action);
        if (readiness == VpnReadinessState::InfraError && !network.impossibleNotified) {
            // `network` may be a temporary entry, so the flag is set in the table.
            if (ProtectedNetworkEntry* const entry = FindEntry(ssid)) entry->impossibleNotified = true;
            Notifications()->NotifyImpossibleVpnConnection(ssid);
        }
    }

    // Returns the default action if the settings can't be read, so that the user is still warned of insecure
    // networks.
    NetworkAction ActionFor(const WirelessNetworkInfo& network) {
        NetworkAction action;
        // The provider leaves `action` unchanged on failure, so the default survives and the
        // result can be ignored.
        std::ignore = Get<IWiFiNetworkActionProvider>().GetInsecureNetworkAction(network, action);
        return action;
    }

    void Act(const WirelessNetworkInfo& networkInfo, const NetworkAction& action) {
        // Marked before acting, so an action that throws isn't repeated with each change of the
        // VPN's readiness.
        MarkProcessed(networkInfo.ssid);
        switch (action.rule.action) {
            case VpnAutoConnectAction::NotifyOnly:
                // The default action from ActionFor isn't checked against the rating, so a secure
                // network is excluded here.
                if (TUVA_EXPECT(tracer(), !IsSecureNetwork(networkInfo)))
                    Notifications()->NotifyInsecureNetworkConnected(networkInfo.ssid);
                return;
            case VpnAutoConnectAction::Connect:
                return Connect(action);
            case VpnAutoConnectAction::Ask:
                return Ask(networkInfo, action);
            case VpnAutoConnectAction::Nothing:
                return;
        }
    }

    void Ask(const WirelessNetworkInfo& network, const NetworkAction& action) {
        Request request;
        // Passes this logic as the callback, so the answer arrives in OnRequestCompleted together
        // with `action`.
        std::ignore =
            MakeInsecureWiFiRequestResolver(locator())->SuggestVpnConnection(network, action, this, request);
        // If no question could be created, the previous one stays open.
        if (request) SetPendingRequest(network.ssid, std::move(request));
    }

    void NotifyConnected(const WirelessNetworkInfo& network, const ConnectionInfo& connection) {
        // Nobody was asked before an automatic start, so the rule's `notify` flag decides whether
        // to announce it. After a question, the user is told in any case.
        if (IsAutostart(connection.scenario)) {
            const NetworkAction action = ActionFor(network);
            // The settings are read again, so a rule that was changed after the connection was
            // requested already applies.
            if (!action.IsProvided() || !action.rule.notify) return;
            if (!action.reason)
                return Notifications()->NotifyVpnConnectedOnUserDefinedWiFi(network.ssid,
                                                                            connection.location);
        }
        Notifications()->NotifyVpnConnectedOnInsecureWiFi(network.ssid, connection.location);
    }

    // --- The table, on the pipeline

    ProtectedNetworkEntry* FindEntry(const tuva::string16_t& ssid) {
        // Null is normal here: the network may have disconnected before the task ran, or while a
        // decision was being made.
        const auto found = networks_.find(ssid);
        return found == networks_.end() ? nullptr : &found->second;
    }

    const ProtectedNetworkEntry& Register(const WirelessNetworkInfo& network) {
        // Does nothing for a network that is already in the settings. A failure is ignored, so the
        // network still enters the table.
        std::ignore = Get<IWiFiNetworkSettingsManager>().AddNetwork(network);
        TUVA_TRACE(tracer(), 700) << "Add '" << PrintableName(network.ssid) << "' network";
        // Creates an entry or reuses the old one. Only `info` is replaced, so the flags and an
        // open question survive a repeated event.
        ProtectedNetworkEntry& entry = networks_[network.ssid];
        entry.info = network;
        return entry;
    }

    void MarkProcessed(const tuva::string16_t& ssid) {
        ProtectedNetworkEntry* const entry = FindEntry(ssid);
        if (!entry) return;
        TUVA_TRACE(tracer(), 700) << "Mark network " << PrintableName(ssid) << " as processed";
        entry->processed = true;
    }

    // Revokes the previous request. Without an entry, revokes the new one, which nothing could revoke later.
    void SetPendingRequest(const tuva::string16_t& ssid, Request request) {
        // After the swap, `request` holds whatever must be revoked. If the entry had A and B is
        // passed, the entry keeps B and A is revoked. If null is passed, A is revoked and the
        // entry is left without a question.
        if (ProtectedNetworkEntry* const entry = FindEntry(ssid)) std::swap(entry->request, request);
        if (request) std::ignore = request->Revoke();
    }

    void RevokeAll() {
        for (const auto& [ssid, entry] : networks_) SetPendingRequest(ssid, nullptr);
    }

    // Reads the settings again, because those of the event may lack newer networks.
    void CheckDeletions() {
        if (networks_.empty()) return;
        const ProductSettings settings = GetSettingsOrThrow(locator());
        for (const auto& [ssid, entry] : networks_) {
            // An exact match of the name is enough, whatever rule the entry has.
            if (FindKnownNetwork(settings, ssid)) continue;
            TUVA_TRACE(tracer(), 700) << "Network " << PrintableName(ssid) << " deleted from settings";
            // The network is still connected, so its entry stays in the table. The mark keeps
            // later passes from acting on a network that the user has deleted.
            MarkProcessed(ssid);
            SetPendingRequest(ssid, nullptr);
        }
    }

    // Written on the callers' threads and read on the pipeline, so it must be atomic.
    std::atomic<bool> protectionEnabled_ = false;
    // Access points with the same name share an entry. A map keeps pointers to other entries valid
    // when one is added or erased, which FindEntry and Register rely on.
    std::map<tuva::string16_t, ProtectedNetworkEntry> networks_;
};

}  // namespace

extern const LogicRegistryRecord kWiFiProtectionController =
    LogicRegistryRecord::Of<WiFiProtectionController>();

}  // namespace bl::wifi
