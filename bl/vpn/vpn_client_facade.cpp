#include "vpn_client_facade.h"

#include "tuva/expect.h"

namespace bl::vpn {
namespace {

using namespace vpn_client_facade;
using tuva::result_t;
using vesp::ConnectionState;

using Kind = RequestKind;

// Known problems are still requested: they reveal when the provider is back.
constexpr Kind kCancelledWithProvider[] = {Kind::Regions,  Kind::ProxyRegions,        Kind::Features,
                                           Kind::Profiles, Kind::VpnProviderSettings, Kind::ProfileRegions};
constexpr Kind kCancelledAtStop[] = {
    Kind::Regions,  Kind::ProxyRegions, Kind::KnownProblems, Kind::VpnProviderSettings,
    Kind::Features, Kind::Profiles,     Kind::ProfileRegions};
constexpr Kind kRetried[] = {
    Kind::Regions,      Kind::Profiles,      Kind::Features, Kind::KnownProblems, Kind::VpnProviderSettings,
    Kind::ProxyRegions, Kind::ProfileRegions};

ConnectionSettingsUpdate UpdateFrom(const ConnectionSettings& settings) {
    return {settings.outLocationRegion,   settings.outLocationId,   settings.reserved,
            settings.proxyLocationRegion, settings.proxyLocationId, settings.userDnsUrl};
}

}  // namespace

// --- The client ---------------------------------------------------------------------------------------

tuva::InterfacePtr<tuva::IVpnServiceClient> VpnClientFacade::GetClient() {
    tuva::Check(!IsStopping());
    std::scoped_lock lock(clientLock_);
    if (!client_) tuva::Check(tuva::GetInterfaceNoThrow(*context().locator, client_));
    return client_;
}

void VpnClientFacade::ReleaseClient() {
    // Released after the locks, the connection first.
    tuva::InterfacePtr<tuva::IVpnServiceClient> client;
    tuva::InterfacePtr<tuva::IVpnServiceConnection> connection;
    std::scoped_lock general(generalLock_);
    std::scoped_lock lock(clientLock_);
    client = std::move(client_);
    connection = std::move(connection_);
}

result_t VpnClientFacade::SetPreferredVpnProvider(VpnProvider provider) {
    TUVA_TRACE(tracer(), 700) << "Set preferred vpn provider " << GetName(provider);
    tuva::Check(GetClient()->SetPreferredVpnProvider(provider));
    return tuva::sOk;
}

result_t VpnClientFacade::OnGoingToStop() {
    std::ignore = Guarded([&] { requests_.CancelForStop(kCancelledAtStop); });
    ReleaseClient();
    return tuva::sOk;
}

// --- Requests -----------------------------------------------------------------------------------------

result_t VpnClientFacade::GetRegions() {
    return requests_.Start(Kind::Regions, "DefaultProfile");
}

result_t VpnClientFacade::GetProxyRegions() {
    return requests_.Start(Kind::ProxyRegions, "MultihopProxy");
}

result_t VpnClientFacade::GetAvailableProfiles() {
    return requests_.Start(Kind::Profiles);
}

result_t VpnClientFacade::GetProfileRegions(const tuva::string8_t& profile) {
    return requests_.Start(Kind::ProfileRegions, profile);
}

result_t VpnClientFacade::GetFeatures() {
    return requests_.Start(Kind::Features);
}

result_t VpnClientFacade::GetProblems(const KnownProblemsParams& params) {
    return requests_.Start(Kind::KnownProblems, params);
}

result_t VpnClientFacade::GetSettings(const ProviderSettingsParams& params) {
    return requests_.Start(Kind::VpnProviderSettings, params);
}

result_t VpnClientFacade::BlockRequests(std::uint32_t reason) {
    TUVA_TRACE(tracer(), 700) << "Block requests by reason " << reason;
    requests_.Block(reason);
    // Cancel in a task, because the caller may be handling an answer.
    if (reason == VpnProviderIsDisabled) PushTask([this] { requests_.Cancel(kCancelledWithProvider); });
    return tuva::sOk;
}

result_t VpnClientFacade::RemoveBlockRequests(std::uint32_t reason) {
    if (requests_.RemoveBlock(reason))
        TUVA_TRACE(tracer(), 700) << "Remove block requests with reason " << reason;
    return tuva::sOk;
}

result_t VpnClientFacade::OnInternetStateChanged(InternetState state) {
    const bool available = state == InternetState::Available;
    TUVA_TRACE(tracer(), 800) << "Internet is " << (available ? "available" : "not available");
    return Guarded([&] {
        if (available) requests_.RetryNow(kRetried);
    });
}

result_t VpnClientFacade::OnAcceptanceFactChanged(
    const licensing::agreements::AgreementAcceptanceFact& fact) {
    return Guarded([&] {
        if (fact.accepted) PushTask([this] { requests_.RetryRefused(kRetried); });
    });
}

// --- The connection -----------------------------------------------------------------------------------

result_t VpnClientFacade::Connect(const ConnectionSettings& settings) {
    std::scoped_lock lock(generalLock_);
    if (!TUVA_EXPECT(tracer(), EnsureDisconnectedOrTrafficLeakPreventionState())) return tuva::eAlreadyExists;

    // Reuse a connection that blocks traffic: releasing it would end the block.
    if (connection_) {
        tuva::Check(connection_->ApplySettingsUpdate(UpdateFrom(settings)));
        SetSplitTunneling(settings.splitTunneling);
    } else {
        CreateConnection(settings);
    }
    const auto connection = connection_;
    tuva::Check(connection->PrepareToConnect());
    tuva::Check(connection->Connect());
    return tuva::sOk;
}

// Releases a connection that has ended.
bool VpnClientFacade::EnsureDisconnectedOrTrafficLeakPreventionState() {
    if (!connection_) return true;
    ConnectionInfo connectionInfo;
    if (Failed(TUVA_TRY(tracer(), GetConnectionInfo(connectionInfo)))) return false;
    if (IsDisconnected(connectionInfo.state)) connection_.reset();
    return TUVA_EXPECT(tracer(),
                       IsDisconnected(connectionInfo.state) || IsTrafficLeakPrevention(connectionInfo.state));
}

void VpnClientFacade::CreateConnection(const ConnectionSettings& settings) {
    tuva::Check(GetClient()->PrepareProtocol(settings.vpnProtocol));
    tuva::Check(GetClient()->CreateConnection(settings, this, connection_));
    tuva::Check(connection_ != nullptr);
    splitTunneling_.reset();
    SetSplitTunneling(settings.splitTunneling);
}

void VpnClientFacade::SetSplitTunneling(const std::optional<SplitTunnelingSettings>& settings) {
    if (settings == splitTunneling_) return;
    const auto splitTunneling = connection_.As<tuva::IVpnServiceSplitTunneling>();
    if (!splitTunneling) throw tuva::BadQueryInterfaceException(tuva::IVpnServiceSplitTunneling::kIid);
    tuva::Check(splitTunneling->SetSplitTunnelingSettings(settings.value_or(SplitTunnelingSettings())));
    splitTunneling_ = settings;
}

template <class Call>
result_t VpnClientFacade::WithConnection(Call call) {
    std::scoped_lock lock(generalLock_);
    if (!tuva::Expect(tracer(), connection_ != nullptr, "m_connection")) return tuva::eNotFound;
    return call(*connection_);
}

result_t VpnClientFacade::GetConnectionInfo(ConnectionInfo& info) {
    return WithConnection([&](auto& connection) { return connection.GetConnectionInfo(info); });
}

result_t VpnClientFacade::BlockInternetTraffic() {
    return WithConnection([](auto& connection) { return connection.BlockInternetTraffic(); });
}

result_t VpnClientFacade::Disconnect(vesp::ConnectionStateReason reason) {
    return WithConnection([&](auto& connection) { return connection.Disconnect(reason); });
}

result_t VpnClientFacade::OnStateChanged(ConnectionState state, vesp::ConnectionStateReason reason,
                                         const tuva::string8_t& text) {
    Tell(&IVpnConnectionEvents::OnStateChanged, state, reason, text);
    return tuva::sOk;
}

result_t VpnClientFacade::OnReconnectionAttempt(const ReconnectionAttempt& attempt) {
    Tell(&IVpnConnectionEvents::OnReconnectionAttempt, attempt);
    return tuva::sOk;
}

result_t VpnClientFacade::OnConnectionEvent(std::uint32_t event) {
    Tell(&IVpnConnectionEvents::OnConnectionEvent, event);
    return tuva::sOk;
}

extern const LogicRegistryRecord kVpnClientFacade = LogicRegistryRecord::Of<VpnClientFacade>();

}  // namespace bl::vpn
