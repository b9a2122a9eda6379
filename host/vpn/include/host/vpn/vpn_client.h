// A simulated VPN client. Its tunnels carry no traffic, but connect slowly, fail, and drop like real ones.
//
//   client->Change([](VpnSetup& setup) { setup.attemptsNeeded = 3; });
//   client->DropTunnel();
#pragma once

#include <functional>
#include <memory>

#include "host/vpn/vpn_setup.h"
#include "tuva/host/threads.h"
#include "tuva/host/vpn_client_settings.h"
#include "winapi/types.h"

namespace host {

class Host;
struct VpnWorld;

// The module's latest requests to the client.
struct VpnOrders {
    std::optional<tuva::VpnClientSettings> start;
    std::optional<vpn_client_facade::VpnProvider> provider;
    std::optional<vesp::VpnProtocol> preparedProtocol;
    std::optional<vpn_client_facade::ConnectionSettings> connection;  // with all updates
    std::uint32_t connectionsCreated = 0;
    std::uint32_t preparationsToConnect = 0;
};

class VpnClient final : public tuva::Implements<tuva::IVpnServiceClient> {
public:
    // `timer` must outlive the client's connections.
    VpnClient(tuva::ITimer& timer, tuva::IThreadPoolFactory& pools);
    explicit VpnClient(Host& host);  // for Host::Get
    ~VpnClient() override;

    void Start(const tuva::VpnClientSettings& settings);

    tuva::result_t RequestProfileRegions(const tuva::string8_t& profile, tuva::IRegionsResultSink* sink,
                                         Request& request) override;
    tuva::result_t RequestAvailableProfiles(tuva::IProfilesResultSink* sink, Request& request) override;
    tuva::result_t RequestFeatures(tuva::IFeaturesResultSink* sink, Request& request) override;
    tuva::result_t RequestProblems(const vpn_client_facade::KnownProblemsParams& params,
                                   tuva::IKnownProblemsResultSink* sink, Request& request) override;
    tuva::result_t RequestProviderSettings(const vpn_client_facade::ProviderSettingsParams& params,
                                           tuva::IProviderSettingsResultSink* sink,
                                           Request& request) override;
    tuva::result_t CreateConnection(const vpn_client_facade::ConnectionSettings& settings,
                                    tuva::IVpnServiceConnectionEvents* events,
                                    tuva::InterfacePtr<tuva::IVpnServiceConnection>& connection) override;
    tuva::result_t PrepareProtocol(vesp::VpnProtocol protocol) override;
    tuva::result_t SetPreferredVpnProvider(vpn_client_facade::VpnProvider provider) override;

    // --- Controls for tests and users. The tunnel is that of the newest connection.
    void Change(const std::function<void(VpnSetup&)>& change);
    void AnswerHeldRequests();
    bool DropTunnel();                     // false unless connected
    bool RaiseEvent(std::uint32_t event);  // false without a connection

    // --- State
    VpnOrders orders() const;
    std::optional<vpn_client_facade::ConnectionInfo> tunnel() const;  // empty without a connection

private:
    template <class Sink, class Answer>
    tuva::result_t Ask(VpnRequestFate VpnSetup::* fate, Sink* sink, Request& request, Answer answer);

    const std::shared_ptr<VpnWorld> world_;
    winapi::HANDLE networkChanges_{};
};

}  // namespace host
