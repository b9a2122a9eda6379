// The only logic that talks to the host's VPN client. It keeps the connection and the requests to the
// servers, and reports their results.
#pragma once

#include "bl/agreements/acceptance_events.h"
#include "bl/agreements/feature_permission.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/network/internet_state.h"
#include "bl/vpn/infra_errors.h"
#include "infra_requests.h"

namespace bl::vpn {

using namespace product_platform;

template <class E>
using SourceOf = tuva::EventSource<tuva::ISubscriptionTo<E>>;

// `generalLock_` is taken before `clientLock_`.
class VpnClientFacade final
    : public Logic<
          VpnClientFacade, Requires<vesp::IInfraRequestErrorPublisher>,
          Uses<licensing::agreements::IFeatureAllowedChecker, tuva::ITimer>,
          Publishes<vpn_client_facade::IFacadeConfigurator, vpn_client_facade::IVpnConnectionController,
                    vpn_client_facade::IRegionsRequester, vpn_client_facade::IFeaturesRequester,
                    vpn_client_facade::IKnownProblemsRequester,
                    vpn_client_facade::IVpnProviderSettingsRequester,
                    SourceOf<vpn_client_facade::IRegionsRequesterEvents>,
                    SourceOf<vpn_client_facade::IFeaturesRequesterEvents>,
                    SourceOf<vpn_client_facade::IKnownProblemsRequesterEvents>,
                    SourceOf<vpn_client_facade::IVpnProviderSettingsRequesterEvents>,
                    SourceOf<vpn_client_facade::IVpnConnectionEvents>, tuva::IVpnServiceConnectionEvents>,
          Follows<IInternetStateEvents, licensing::agreements::IAcceptanceFactChangedEvent>,
          CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x17E1B2E0};
    static constexpr char kName[] = "VpnClientFacade";

    using Logic::Logic;

    tuva::result_t SetPreferredVpnProvider(vpn_client_facade::VpnProvider provider) override;
    tuva::result_t BlockRequests(std::uint32_t reason) override;
    tuva::result_t RemoveBlockRequests(std::uint32_t reason) override;

    tuva::result_t GetRegions() override;
    tuva::result_t GetProxyRegions() override;
    tuva::result_t GetAvailableProfiles() override;
    tuva::result_t GetProfileRegions(const tuva::string8_t& profile) override;
    tuva::result_t GetFeatures() override;
    tuva::result_t GetProblems(const vpn_client_facade::KnownProblemsParams& params) override;
    tuva::result_t GetSettings(const vpn_client_facade::ProviderSettingsParams& params) override;

    tuva::result_t Connect(const vpn_client_facade::ConnectionSettings& settings) override;
    tuva::result_t GetConnectionInfo(vpn_client_facade::ConnectionInfo& info) override;
    tuva::result_t BlockInternetTraffic() override;
    tuva::result_t Disconnect(vesp::ConnectionStateReason reason) override;

    // Called on the client's threads. Don't hold `generalLock_` while notifying subscribers.
    tuva::result_t OnStateChanged(vesp::ConnectionState state, vesp::ConnectionStateReason reason,
                                  const tuva::string8_t& text) override;
    tuva::result_t OnReconnectionAttempt(const vpn_client_facade::ReconnectionAttempt& attempt) override;
    tuva::result_t OnConnectionEvent(std::uint32_t event) override;

    tuva::result_t OnInternetStateChanged(InternetState state) override;
    tuva::result_t OnAcceptanceFactChanged(
        const licensing::agreements::AgreementAcceptanceFact& fact) override;
    tuva::result_t OnGoingToStop() override;
    // The client and the timer hold sinks of the facade, which must be released even after an unannounced
    // stop.
    void Shutdown() override { std::ignore = OnGoingToStop(); }

    // --- For `InfraRequests`

    using Logic::Get, Logic::GetWeakSelf, Logic::IsStopping;
    tuva::InterfacePtr<tuva::IVpnServiceClient> GetClient();
    template <class E, class... Parameters, class... Arguments>
    void Tell(tuva::result_t (E::*event)(Parameters...), const Arguments&... arguments) {
        SourceOf<E>::Fire(event, arguments...);
    }

private:
    void ReleaseClient();

    bool EnsureDisconnectedOrTrafficLeakPreventionState();
    void CreateConnection(const vpn_client_facade::ConnectionSettings& settings);
    void SetSplitTunneling(const std::optional<vpn_client_facade::SplitTunnelingSettings>& settings);
    template <class Call>
    tuva::result_t WithConnection(Call call);

    InfraRequests requests_{*this};

    // Guarded by `generalLock_`:
    tuva::InterfacePtr<tuva::IVpnServiceConnection> connection_;
    std::optional<vpn_client_facade::SplitTunnelingSettings> splitTunneling_;  // last accepted by the client

    std::mutex clientLock_;
    tuva::InterfacePtr<tuva::IVpnServiceClient> client_;  // set at its first use
};

}  // namespace bl::vpn
