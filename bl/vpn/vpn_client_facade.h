// The only logic that talks to the host's VPN client. It keeps the one connection, and passes on its events.
#pragma once

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/network/internet_state.h"
#include "bl/vpn/infra_errors.h"
#include "infra_requests.h"

namespace bl::vpn {

using namespace product_platform;

using FacadeEvents = tuva::EventSource<tuva::ISubscriptionTo<vpn_client_facade::IVpnConnectionEvents>>;

// Locks nest in this order: the general one, then the client's.
class VpnClientFacade final
    : public Logic<
          VpnClientFacade, Requires<vesp::IInfraRequestErrorPublisher>,
          Publishes<vpn_client_facade::IFacadeConfigurator, vpn_client_facade::IVpnConnectionController,
                    FacadeEvents, tuva::IVpnServiceConnectionEvents>,
          Listens<IInternetStateEvents>, CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x17E1B2E0};
    static constexpr char kName[] = "VpnClientFacade";

    explicit VpnClientFacade(Context context, std::unique_ptr<InfraRequests> requests = nullptr);

    tuva::result_t SetPreferredVpnProvider(vpn_client_facade::VpnProvider provider) override;
    tuva::result_t BlockRequests(std::uint32_t reason) override;
    tuva::result_t RemoveBlockRequests(std::uint32_t reason) override;

    tuva::result_t Connect(const vpn_client_facade::ConnectionSettings& settings) override;
    tuva::result_t GetConnectionInfo(vpn_client_facade::ConnectionInfo& info) override;
    tuva::result_t BlockInternetTraffic() override;
    tuva::result_t Disconnect(vesp::ConnectionStateReason reason) override;

    // On the client's thread, which must never wait for a lock of the facade.
    tuva::result_t OnStateChanged(vesp::ConnectionState state, vesp::ConnectionStateReason reason,
                                  const tuva::string8_t& text) override;
    tuva::result_t OnReconnectionAttempt(const vpn_client_facade::ReconnectionAttempt& attempt) override;
    tuva::result_t OnConnectionEvent(std::uint32_t event) override;

    tuva::result_t OnInternetStateChanged(InternetState state) override;
    tuva::result_t OnGoingToStop() override;
    // The connection holds the facade as its sink: a stop that nobody announced must part them as well.
    void Shutdown() override { ReleaseClient(); }

private:
    tuva::InterfacePtr<tuva::IVpnServiceClient> GetClient();
    void ReleaseClient();

    bool EnsureDisconnectedOrTrafficLeakPreventionState();
    void CreateConnection(const vpn_client_facade::ConnectionSettings& settings);
    template <class Call>
    tuva::result_t WithConnection(Call call);

    const std::unique_ptr<InfraRequests> requests_;  // null in a product that asks the servers nothing

    // Under the general lock:
    tuva::InterfacePtr<tuva::IVpnServiceConnection> connection_;
    std::uint32_t blockReasons_ = 0;

    std::mutex clientLock_;
    tuva::InterfacePtr<tuva::IVpnServiceClient> client_;  // from its first use
};

}  // namespace bl::vpn
