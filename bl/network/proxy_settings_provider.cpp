#include "proxy_settings_provider.h"

#include "proxy_password.h"
#include "tuva/expect.h"
#include "tuva/host/manager_errors.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::network {
namespace {

using network_state_provider::INetworkStateEvents;
using tuva::result_t;

constexpr std::uint32_t kDetectionTimeoutMs = 30'000;
constexpr ost::ActionId kAskProxyCredentials{0x8EE7A4AF};

}  // namespace

ProxySettingsProvider::ProxySettingsProvider(Context context)
    : Logic(std::move(context)),
      isVpnProduct_(tuva::GetEnvironmentString(this->context().environment.get(), u"%ProductType%") ==
                    u"vesp") {
    std::ignore = Get<IBl>();
    std::ignore = Subscribe<tuva::ISessionChangeEvent>();
}

// --- Settings -----------------------------------------------------------------------------------------

result_t ProxySettingsProvider::SetProxySettings(const ProxySettings* settings) {
    if (!TUVA_EXPECT(tracer(), settings != nullptr)) return tuva::eInvalidArgument;
    return Guarded([&] {
        std::scoped_lock lock(settingsLock_);
        ProxySettings adjusted = *settings;
        if (needDirectConnection_) adjusted.useProxy = false;
        SetProxyInfo(adjusted, false);
    });
}

result_t ProxySettingsProvider::OnProxySettingsChanged(const ProxySettings* settings) {
    const result_t result = Guarded([&] {
        std::scoped_lock lock(settingsLock_);
        if (!settings || *settings == settings_) return;
        SetProxyInfo(*settings, true);
        TUVA_TRACE(tracer(), 700) << "Proxy settings has been changed";
    });
    ResetPromptCounters();
    return result;
}

result_t ProxySettingsProvider::GetProxySettings(ProxySettings* settings) {
    return Guarded([&] {
        if (settings) *settings = Settings();
    });
}

result_t ProxySettingsProvider::SetProxyCredentials(std::u16string_view userName,
                                                    std::u16string_view password) {
    return Guarded([&] {
        const tuva::string16_t encrypted = EncryptPassword(locator(), tracer(), password);
        Change([&](ProxySettings& settings) {
            settings.userName = userName;
            settings.password = encrypted;
            settings.useAuth = true;
            return tuva::sOk;
        });
    });
}

ProxySettings ProxySettingsProvider::Settings() {
    std::scoped_lock lock(settingsLock_);
    return settings_;
}

// Called with `settingsLock_` held, which keeps the detector's tasks in order.
void ProxySettingsProvider::SetProxyInfo(const ProxySettings& settings, bool reapply) {
    TUVA_TRACE(tracer(), 700) << "SetProxyInfo, useProxy: " << tuva::YesOrNo(settings.useProxy)
                              << ", useIEProxySettings: " << tuva::YesOrNo(settings.useIEProxySettings)
                              << ", user name " << Presence(settings.userName.empty()) << ", password "
                              << Presence(settings.password.empty()) << ", host "
                              << Presence(settings.host.empty())
                              << ", bypass local addresses: " << tuva::YesOrNo(settings.bypassLocalAddresses)
                              << ", useAuth " << tuva::YesOrNo(settings.useAuth);
    settings_ = settings;
    if (reapply) {
        std::ignore = PushSequentialTask([this, detectorSettings = DetectorSettings(settings)] {
            tuva::Check(DetectorAs<IProxyDetectorSettings>()->ApplySettings(detectorSettings));
        });
    }
    limits_.EndQuiet();
}

// Changes the stored record, which then arrives through OnProxySettingsChanged.
void ProxySettingsProvider::Change(const std::function<result_t(ProxySettings&)>& change) {
    tuva::Check(tuva::ModifyServiceSettings<ProxySettings>(*tuva::Get<tuva::IServiceManager>(locator()),
                                                           kClassId, change));
}

// --- The host's detector ------------------------------------------------------------------------------

ProxyServer ProxySettingsProvider::StoredServer(const ProxySettings& settings) {
    ProxyServer server{settings.host, settings.port};
    if (!settings.useAuth) return server;
    server.proxyAuth.encryptedUserName = Protect(protector(), settings.userName);
    if (const auto password = DecryptPassword(locator(), tracer(), settings.password))
        server.proxyAuth.encryptedPassword = Protect(protector(), password->view());
    return server;
}

ProxySettingsProviderSettings ProxySettingsProvider::DetectorSettings(const ProxySettings& settings) {
    const ProxyMode mode = !settings.useProxy            ? ProxyMode::Direct
                           : settings.useIEProxySettings ? ProxyMode::System
                                                         : ProxyMode::Manual;
    return {.mode = mode,
            .manualServer = mode == ProxyMode::Manual ? StoredServer(settings) : ProxyServer(),
            .useSystemSettings = settings.useIEProxySettings,
            .useProxyForLocalAddresses = !settings.bypassLocalAddresses};
}

template <class I>
tuva::InterfacePtr<I> ProxySettingsProvider::DetectorAs() {
    tuva::InterfacePtr<I> found;
    tuva::Check(Get<IProxyDetector>().QueryInterface(I::kIid, found.PutVoid()));
    return found;
}

ProxyInfo ProxySettingsProvider::ToInfo(const ProxyServer& server) {
    const ProxyAuth& auth = server.proxyAuth;
    return {server.address,
            server.port,
            tuva::string16_t(Unprotect(protector(), auth.encryptedUserName).view()),
            Unprotect(protector(), auth.encryptedPassword),
            auth.authType,
            server.type};
}

ProxyServer ProxySettingsProvider::ToServer(const ProxyInfo& info) {
    return {info.host,
            info.port,
            {.authType = info.authType,
             .encryptedUserName = Protect(protector(), info.userName),
             .encryptedPassword = Protect(protector(), info.password.view())},
            info.type};
}

result_t ProxySettingsProvider::OnCustomizeServiceSettings(std::u16string_view service,
                                                           tuva::any_struct_t& settings) {
    if (service != kProxyDetectorService) return tuva::sOk;
    auto* const detectorSettings = settings.As<ProxySettingsProviderSettings>();
    if (!TUVA_EXPECT(tracer(), detectorSettings != nullptr)) return tuva::sOk;
    TUVA_TRACE(tracer(), 700) << "Customizing settings for " << service;
    return Guarded([&] { *detectorSettings = DetectorSettings(Settings()); });
}

result_t ProxySettingsProvider::ResolveProxy(const ProxyTarget& target, ProxyType,
                                             tuva::vector_t<ProxyInfo>& proxies) {
    return Guarded([&] {
        proxies.clear();
        if (!Settings().useProxy) return;
        if (target.host.empty()) {
            TUVA_TRACE(tracer(), 800) << "Skip resolving proxy for empty host";
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Resolving proxy for \"" << target.host << "\"";
        tuva::vector_t<ProxyServer> servers;
        tuva::Check(Get<IProxyDetector>().GetProxies(target.host + u':' + tuva::ToString16(target.port),
                                                     ProxyType::HTTP, kDetectionTimeoutMs, servers));
        for (const ProxyServer& server : servers) proxies.push_back(ToInfo(server));
        TUVA_TRACE(tracer(), 700) << "Found proxies num: " << proxies.size();
    });
}

result_t ProxySettingsProvider::StoreSucceedProxyAuth(const ProxyTarget& target, const ProxyInfo& proxy) {
    TUVA_TRACE(tracer(), 700) << "StoreSucceedProxyAuth to host: " << target.host << ":" << target.port
                              << ", user name " << Presence(proxy.userName.empty()) << ", password "
                              << Presence(proxy.password.empty());
    return Guarded([&] { return Get<IProxyDetector>().StoreSucceedProxyAuth(target, ToServer(proxy)); });
}

result_t ProxySettingsProvider::InvalidateProxyDetectorCache() {
    TUVA_TRACE(tracer(), 700) << "ProxyDetector: invalidate cache";
    return TraceFailure(tracer(), Guarded([&] { return DetectorAs<IProxyDetectorCache>()->Invalidate(); }),
                        "InvalidateProxyDetectorCache()");
}

result_t ProxySettingsProvider::OnSessionChange(std::uint8_t code, std::uint64_t) {
    return code == tuva::kSessionLogon ? InvalidateProxyDetectorCache() : tuva::sOk;
}

// Ignores the first report: it may only be the state at the start.
result_t ProxySettingsProvider::OnNetworkStateChanged(NetworkState state) {
    const bool cameBack = networkStateSeen_.exchange(true) && state == NetworkState::Connected;
    return cameBack ? InvalidateProxyDetectorCache() : tuva::sOk;
}

// --- Credential prompts of the older framework --------------------------------------------------------

result_t ProxySettingsProvider::OnAdjustAppearance(ost::Serializable&, ost::ActionId action, ost::GuiId*,
                                                   bool& waitForGui) {
    if (action == kAskProxyCredentials && !IsStopping()) waitForGui = true;
    return tuva::sOk;
}

bool ProxySettingsProvider::OnTakeDefaultAction(ost::ActionId action, ost::Serializable&) {
    return action == kAskProxyCredentials;
}

// --- Lifecycle ----------------------------------------------------------------------------------------

result_t ProxySettingsProvider::OnStartup(bool) {
    return Guarded([&] {
        if (!needDirectConnection_) return;
        tuva::SetServiceSettings(locator(), kProxySettingsService, Settings());
        needDirectConnection_ = false;
        TUVA_TRACE(tracer(), 700) << "Proxy info adjusted - use direct connection";
    });
}

result_t ProxySettingsProvider::OnStartupDelayed() {
    return TraceFailure(tracer(), Subscribe<INetworkStateEvents>(),
                        "SubscribeTo<network_state_provider::INetworkStateEventsSubscription>()");
}

result_t ProxySettingsProvider::OnGoingToStop() {
    std::ignore = Unsubscribe<tuva::ISessionChangeEvent>();
    std::ignore = Unsubscribe<INetworkStateEvents>();
    TUVA_TRACE(tracer(), 700) << "Going to stop: cancel auth queue";
    CancelForStop();
    return tuva::sOk;
}

// After a failed start, OnGoingToStop may not be called.
void ProxySettingsProvider::Shutdown() {
    CancelForStop();
    Logic::Shutdown();
}

extern const LogicRegistryRecord kProxySettingsProvider = LogicRegistryRecord::Of<ProxySettingsProvider>();

}  // namespace bl::network
