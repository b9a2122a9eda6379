// Decides for each connection to a Wi-Fi network: nothing, a balloon, a question or the VPN. It decides again
// when the VPN has failed, or when the rules want more than they did.
//
// The table of networks belongs to the pipeline, so it needs no lock. The user's answer comes on the thread
// of the questions, and brings along all that it needs.
#include "protection_controller.h"

#include <map>

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/vpn/connection_retry.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/scenarios.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/balloon_utilities.h"
#include "bl/vpn_features/connection_balloons.h"
#include "bl/vpn_features/feedback.h"
#include "bl/vpn_features/settings_access.h"
#include "bl/wifi/connection_precondition.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/protection_balloons.h"
#include "protection_notifications.h"
#include "tuva/host/modern_standby.h"

namespace bl::wifi {
namespace {

using namespace product_platform;
using namespace vesp;
using licensing::agreements::IAcceptanceFactChangedEvent;
using tuva::result_t;

using Request = tuva::InterfacePtr<IActionRequest>;

enum class Decision {
    None,  // the VPN isn't ready, or the rules want nothing
    Warned,
    Asked,  // and there is no answer yet
    LeftToVpn,
    CalledOff,   // by the user, before the VPN was begun: until the machine wakes up
    LeftToUser,  // who ignored or refused the question
};

struct ProtectedNetworkEntry {
    WirelessNetworkInfo info;
    Decision decision = Decision::None;
    VpnAutoConnectAction wanted = VpnAutoConnectAction::Nothing;  // by the rules, when it was last decided
    bool startChosen = false;   // in answer to the question, for this rating
    bool vpnDeclined = false;   // by the user, and not begun since: it doesn't come by itself
    bool vpnHasFailed = false;  // and the user knows
    bool impossibleNotified = false;
    Request request;  // the question to the user
};

int WeightOf(VpnAutoConnectAction action) {
    switch (action) {
        case VpnAutoConnectAction::Connect:
            return 3;
        case VpnAutoConnectAction::Ask:
            return 2;
        case VpnAutoConnectAction::NotifyOnly:
            return 1;
        default:
            return 0;
    }
}

ConnectionScenario GetConnectionScenario(const NetworkAction& action) {
    using enum ConnectionScenario;
    if (action.rule.action == VpnAutoConnectAction::Connect)
        return action.reason ? AutostartOnInsecureWiFiNetwork : AutostartOnUserDefinedWiFiNetwork;
    tuva::Check(action.rule.action == VpnAutoConnectAction::Ask);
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

class WiFiProtectionController final
    : public Logic<WiFiProtectionController, WithPipeline,
                   Requires<IWiFiNetworkActionProvider, IWiFiNetworkSettingsManager, IWirelessInfo,
                            IVpnReadinessStateProvider, IVpnConnectionController, IVpnFeedbackController>,
                   Uses<IConnectionPrecondition, IConnectionPreconditionPrompt, tuva::ITimer>,
                   Serves<IWiFiProtectionController, IInsecureWiFiRequestCallback>,
                   Follows<IWirelessInfoEvents, IVpnConnectionEvents, IVpnDeclinedEvent,
                           IVpnReadinessStateProviderEvents, IAcceptanceFactChangedEvent,
                           tuva::IModernStandbyEvents, tuva::ISettingsChangedEvent>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x82632878};
    static constexpr char kName[] = "vpn.wifi_protection.controller";

    using Logic::Logic;

    // A request leads back to this logic, also after its answer.
    void Shutdown() override {
        Logic::Shutdown();
        RevokeAll();
    }

    result_t StartProtection() override {
        TUVA_TRACE(tracer(), 700) << "Start protection";
        protectionEnabled_ = true;
        return Later([this] { ProcessAll(); });
    }

    result_t StopProtection() override {
        TUVA_TRACE(tracer(), 700) << "Stop protection";
        protectionEnabled_ = false;
        return Later([this] { RevokeAll(); });
    }

    result_t OnRequestCompleted(result_t result, const InsecureWiFiDecision& decision,
                                const NetworkAction& action) override {
        // Noted first: the rest changes the settings and the VPN, and what follows from them depends on it.
        const bool start = result == tuva::sOk && decision.userChoice == 0;
        std::ignore = Later([this, ssid = decision.ssid, start] { NoteAnswer(ssid, start); });
        if (result != tuva::sOk) {
            TUVA_TRACE(tracer(), 700) << "Request doesn't processed with rc = " << result;
            return tuva::sOk;
        }
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700)
                << "On alert for network [" << PrintableName(decision.ssid) << "] user select '"
                << (start ? "start" : "ignore") << "' vpn connection";
            if (decision.remember) {
                VpnAutoConnectRule rule = start ? action.rule : VpnAutoConnectRule();
                rule.action = start ? VpnAutoConnectAction::Connect : VpnAutoConnectAction::Nothing;
                std::ignore = TraceFailure(
                    tracer(), Get<IWiFiNetworkSettingsManager>().UpdateNetwork(decision.ssid, rule),
                    "Get<IWiFiNetworkSettingsManager>()->UpdateNetwork(request.network, adaptiveAction)");
            }
            if (start) Connect(action, false);
        });
    }

    // --- The networks

    result_t OnProviderInitialized() override {
        TUVA_TRACE(tracer(), 700) << "Network info provider initialized";
        return Later([this] {
            tuva::vector_t<WirelessNetworkInfo> networks;
            tuva::Check(Get<IWirelessInfo>().GetConnectedNetworks(networks));
            TUVA_TRACE(tracer(), 700) << "Found " << networks.size() << " connected networks";
            for (const WirelessNetworkInfo& network : networks) Process(Register(network));
        });
    }

    result_t OnNetworkConnected(const WirelessNetworkInfo& network) override {
        TUVA_TRACE(tracer(), 700) << (IsSecureNetwork(network) ? "Secure" : "Insecure") << " network '"
                                  << PrintableName(network.ssid) << "' connected";
        return Later([this, network] {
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
            ProtectedNetworkEntry* const entry = FindEntry(network.ssid);
            if (!entry) return;
            entry->info = network;
            entry->startChosen = entry->vpnHasFailed = false;
            DecideAnew(*entry);
        });
    }

    result_t OnAccessPointChanged(const WirelessNetworkInfo&) override { return tuva::sOk; }

    result_t OnNetworkDisconnected(const WirelessNetworkInfo& network) override {
        TUVA_TRACE(tracer(), 700) << "Network " << PrintableName(network.ssid) << " disconnected";
        if (!IsSecureNetwork(network)) RevokeWarnings();
        return Later([this, ssid = network.ssid] {
            const auto entry = networks_.find(ssid);
            if (entry == networks_.end()) return;
            SetPendingRequest(entry->second, nullptr);
            networks_.erase(entry);
        });
    }

    // --- The VPN and the settings

    result_t OnConnectionStateChanged(ConnectionState, const ConnectionInfo& now) override {
        TUVA_TRACE(tracer(), 700) << "Vpn connection state changed: newState = " << GetName(now.state);
        return Guarded([&] {
            retry_.Follow(now);
            if (now.state == ConnectionState::Connecting) return Later([this] { SetVpnDeclined(false); });
            if (!IsConnected(now.state)) return tuva::sOk;
            RevokeWarnings();
            // What was told of the earlier tries goes before the protection's own balloon comes.
            if (now.isRepeated && IsWiFiConnectionScenario(now.scenario))
                std::ignore = RevokeBalloonsByTag(locator(), kVpnConnectionTag);
            return Later([this, now] { OnConnected(now); });
        });
    }

    result_t OnVpnDeclined() override {
        return Later([this] { SetVpnDeclined(true); });
    }

    // From a deeper sleep the networks come back anew.
    result_t OnStandbyLeft() override {
        return Later([this] {
            SetVpnDeclined(false);
            for (auto& [ssid, entry] : networks_)
                if (entry.decision == Decision::CalledOff) DecideAnew(entry);
        });
    }
    result_t OnStandbyEntered() override { return tuva::sOk; }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        TUVA_TRACE(tracer(), 700) << "Vpn readiness state changed to " << static_cast<std::uint32_t>(state);
        return Later([this] { ProcessAll(); });
    }

    result_t OnAcceptanceFactChanged(const licensing::agreements::AgreementAcceptanceFact& fact) override {
        if (fact.agreementId != agreements::kEula || !fact.accepted) return tuva::sOk;
        return Later([this] { ProcessAll(); });
    }

    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t,
                               const tuva::any_struct_t& changed) override {
        if (service != ProductSettingsClsid) return tuva::sOk;
        TUVA_TRACE(tracer(), 800) << "Product settings changed";
        if (!ExpectProductSettings(tracer(), changed)) return tuva::eInvalidArgument;
        return Later([this] { FollowSettings(); });
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

    result_t OnGoingToStop() override {
        retry_.Close();
        return tuva::sOk;
    }

private:
    tuva::IServiceLocator& locator() const { return *context().locator; }
    auto Notifications() const { return MakeWiFiProtectionNotifications(locator()); }

    result_t Later(std::function<void()> task) {
        std::ignore = PushSequentialTask(std::move(task));
        return tuva::sOk;
    }

    // A balloon that stays is no reason to leave the table as it is.
    void RevokeWarnings() { std::ignore = RevokeBalloonsByTag(locator(), kInsecureWiFiTag); }

    void Connect(const NetworkAction& action, bool isRepeated) {
        TUVA_TRACE(tracer(), 700) << "Create vpn connection";
        auto* const precondition = Find<IConnectionPrecondition>();
        auto* const prompt = Find<IConnectionPreconditionPrompt>();
        if (precondition && prompt && !precondition->IsMet()) return tuva::Check(prompt->Show());

        const ConnectionSettings request = ConnectionSettingsBuilder()
                                               .SetScenario(GetConnectionScenario(action))
                                               .UseLocation(action.rule.location)
                                               .UseProxyLocation(action.proxyLocation)
                                               .UseProfile(action.profile)
                                               .ForbidReconnect()
                                               .MarkRepeated(isRepeated)
                                               .Build();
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

    // --- Deciding, on the pipeline

    void ProcessAll() {
        for (auto& [ssid, entry] : networks_) Process(entry);
    }

    // What fails for one network doesn't leave the next one unprotected. And the partner's suite gives up its
    // veto when the product stops, which must not start the VPN.
    void Process(ProtectedNetworkEntry& network) {
        if (protectionEnabled_ && network.decision == Decision::None && !IsStopping())
            std::ignore = Guarded([&] { Decide(network); });
    }

    void DecideAnew(ProtectedNetworkEntry& network) {
        SetPendingRequest(network, nullptr);
        network.decision = Decision::None;
        Process(network);
    }

    void Decide(ProtectedNetworkEntry& network) {
        ConnectionInfo connection;
        tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(connection));
        if (!IsDisconnected(connection.state)) {
            TUVA_TRACE(tracer(), 700) << "Vpn connection state is not Disconnected";
            return MarkProcessed(network, Decision::LeftToVpn);
        }

        const NetworkAction action = ActionFor(network.info);
        network.wanted = action.rule.action;
        if (!action.IsProvided() || !agreements::IsEulaAccepted(locator())) return;
        TUVA_TRACE(tracer(), 700) << "Action for network " << PrintableName(network.info.ssid)
                                  << " provided, action: " << static_cast<std::uint32_t>(action.rule.action);
        if (!network.vpnHasFailed)
            std::ignore = Get<IVpnFeedbackController>().IncrementTrigger(
                VpnFeedbackTrigger::WifiDozadIdorederizEnabled);

        VpnReadinessState readiness{};
        tuva::Check(Get<IVpnReadinessStateProvider>().GetState(readiness));
        if (readiness == VpnReadinessState::Ready) Act(network, action);
        if (readiness == VpnReadinessState::InfraError && !network.impossibleNotified) {
            network.impossibleNotified = true;
            Notifications()->NotifyImpossibleVpnConnection(network.info.ssid);
        }
    }

    // Without the settings the user is warned at least.
    NetworkAction ActionFor(const WirelessNetworkInfo& network) {
        NetworkAction action;
        std::ignore = Get<IWiFiNetworkActionProvider>().GetInsecureNetworkAction(network, action);
        return action;
    }

    void Act(ProtectedNetworkEntry& network, const NetworkAction& action) {
        if (action.rule.action == VpnAutoConnectAction::NotifyOnly) {
            MarkProcessed(network, Decision::Warned);
            if (TUVA_EXPECT(tracer(), !IsSecureNetwork(network.info)))
                Notifications()->NotifyInsecureNetworkConnected(network.info.ssid);
        } else if (action.rule.action == VpnAutoConnectAction::Ask && !network.startChosen) {
            MarkProcessed(network, Decision::Asked);
            Ask(network, action);
        } else {
            MarkProcessed(network, network.vpnDeclined ? Decision::CalledOff : Decision::LeftToVpn);
            if (!network.vpnDeclined) Connect(action, network.vpnHasFailed);
        }
    }

    void Ask(ProtectedNetworkEntry& network, const NetworkAction& action) {
        Request request;
        std::ignore = MakeInsecureWiFiRequestResolver(locator())->SuggestVpnConnection(network.info, action,
                                                                                       this, request);
        if (request) SetPendingRequest(network, std::move(request));
    }

    void NoteAnswer(const tuva::string16_t& ssid, bool start) {
        ProtectedNetworkEntry* const entry = FindEntry(ssid);
        if (!entry) return;
        // Without the licence the VPN doesn't come now, but as soon as that is accepted.
        entry->decision = !start                                  ? Decision::LeftToUser
                          : agreements::IsEulaAccepted(locator()) ? Decision::LeftToVpn
                                                                  : Decision::None;
        entry->startChosen = start;
        entry->vpnHasFailed = false;
    }

    // --- What becomes of the VPN, on the pipeline

    void OnConnected(const ConnectionInfo& now) {
        for (auto& [ssid, entry] : networks_) {
            if (IsWiFiConnectionScenario(now.scenario))
                std::ignore = Guarded([&] { NotifyConnected(entry.info, now); });
            SetPendingRequest(entry, nullptr);
            entry.vpnHasFailed = false;
            if (entry.decision != Decision::None && entry.decision != Decision::LeftToUser)
                entry.decision = Decision::LeftToVpn;
        }
    }

    void SetVpnDeclined(bool declined) {
        for (auto& [ssid, entry] : networks_) entry.vpnDeclined = declined;
    }

    void OnRetryDue() {
        for (auto& [ssid, entry] : networks_) {
            if (entry.decision != Decision::LeftToVpn && entry.decision != Decision::CalledOff) continue;
            entry.decision = Decision::None;
            entry.vpnHasFailed = entry.impossibleNotified = true;
        }
        ProcessAll();
    }

    void NotifyConnected(const WirelessNetworkInfo& network, const ConnectionInfo& connection) {
        if (IsAutostart(connection.scenario)) {
            const NetworkAction action = ActionFor(network);
            if (!action.IsProvided() || !action.rule.notify) return;
            if (!action.reason)
                return Notifications()->NotifyVpnConnectedOnUserDefinedWiFi(network.ssid,
                                                                            connection.location);
        }
        Notifications()->NotifyVpnConnectedOnInsecureWiFi(network.ssid, connection.location);
    }

    // --- The table, on the pipeline

    ProtectedNetworkEntry* FindEntry(const tuva::string16_t& ssid) {
        const auto found = networks_.find(ssid);
        return found == networks_.end() ? nullptr : &found->second;
    }

    ProtectedNetworkEntry& Register(const WirelessNetworkInfo& network) {
        std::ignore = Get<IWiFiNetworkSettingsManager>().AddNetwork(network);
        TUVA_TRACE(tracer(), 700) << "Add '" << PrintableName(network.ssid) << "' network";
        ProtectedNetworkEntry& entry = networks_[network.ssid];
        entry.info = network;
        return entry;
    }

    void MarkProcessed(ProtectedNetworkEntry& network, Decision decision) {
        TUVA_TRACE(tracer(), 700) << "Mark network " << PrintableName(network.info.ssid) << " as processed";
        network.decision = decision;
    }

    // Withdraws the one before it.
    void SetPendingRequest(ProtectedNetworkEntry& network, Request request) {
        std::swap(network.request, request);
        if (request) std::ignore = request->Revoke();
    }

    // Who has no answer yet is asked again when the protection is back.
    void RevokeAll() {
        for (auto& [ssid, entry] : networks_) {
            SetPendingRequest(entry, nullptr);
            if (entry.decision == Decision::Asked) entry.decision = Decision::None;
        }
    }

    // Not by the settings of the event: they lack the networks that have come since.
    void FollowSettings() {
        if (networks_.empty()) return;
        const ProductSettings settings = GetSettingsOrThrow(locator());
        for (auto& [ssid, entry] : networks_) {
            if (!FindKnownNetwork(settings, ssid)) {
                TUVA_TRACE(tracer(), 700) << "Network " << PrintableName(ssid) << " deleted from settings";
                std::ignore = Get<IWiFiNetworkSettingsManager>().AddNetwork(entry.info);
            }
            if (entry.decision == Decision::LeftToVpn || entry.decision == Decision::LeftToUser) continue;
            const VpnAutoConnectAction wanted = ActionFor(entry.info).rule.action;
            if (WeightOf(wanted) <= WeightOf(entry.wanted)) continue;
            entry.wanted = wanted;
            entry.vpnDeclined = false;
            DecideAnew(entry);
        }
    }

    std::atomic<bool> protectionEnabled_ = false;
    std::map<tuva::string16_t, ProtectedNetworkEntry> networks_;

    ConnectionRetry retry_{Get<tuva::ITimer>(), GetWeakSelf(),
                           [this] { std::ignore = Later([this] { OnRetryDue(); }); }};
};

}  // namespace

extern const LogicRegistryRecord kWiFiProtectionController =
    LogicRegistryRecord::Of<WiFiProtectionController>();

}  // namespace bl::wifi
