// Manages the proxy settings (proxy_settings_provider.cpp), and gets credentials (proxy_credentials.cpp).
//
// Lock order: requests, settings, prompt limits. Callbacks are called without these locks.
#pragma once

#include <functional>
#include <vector>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/tm_events.h"
#include "bl/network/internet_state.h"
#include "bl/network/proxy.h"
#include "bl/notifications/questions.h"
#include "prompt_limits.h"
#include "tuva/bool_text.h"
#include "tuva/host/data_protector.h"
#include "tuva/host/service_settings.h"
#include "tuva/host/sessions.h"

namespace bl::network {

using namespace product_platform;
using namespace network_services;

inline const char* Presence(bool empty) {
    return empty ? "is empty" : "provided";
}

class ProxySettingsProvider final
    : public Logic<ProxySettingsProvider, ManagedByHost, WithPipeline, Requires<IBl>,
                   Uses<IProxyDetector, IProxyCredentialsChecker, tuva::IDataProtector>,
                   Serves<IProxyProvider, IProxyCredentialsRequester, IProxyCredentialsAsyncRequester,
                          IProxyAuthStore, IProxyPromptControl, IProxySettingsControl>,
                   Answers<IProxySettingsInput, IProxySettingsAccess>,
                   Listens<tuva::ISessionChangeEvent, network_state_provider::INetworkStateEvents>,
                   CreatedBy<IAlertAppearanceEvent, ICustomizeServiceSettingsEvent, IAlertDefaultActionEvent,
                             IStartupEvent, IStartupDelayedEvent, IGoingToStopEvent>> {
public:
    using result_t = tuva::result_t;
    static constexpr tuva::ClassId kClassId = kProxySettingsProviderClass;
    static constexpr char kName[] = "ProxyProvider";

    explicit ProxySettingsProvider(Context context);

    // --- Settings
    result_t SetProxySettings(const ProxySettings* settings) override;
    result_t OnProxySettingsChanged(const ProxySettings* settings) override;
    result_t GetProxySettings(ProxySettings* settings) override;
    result_t SetProxyCredentials(std::u16string_view userName, std::u16string_view password) override;

    // --- The host's detector
    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override;
    result_t ResolveProxy(const ProxyTarget& target, ProxyType type,
                          tuva::vector_t<ProxyInfo>& proxies) override;
    result_t StoreSucceedProxyAuth(const ProxyTarget& target, const ProxyInfo& proxy) override;
    result_t InvalidateProxyDetectorCache() override;
    result_t OnSessionChange(std::uint8_t code, std::uint64_t session) override;
    result_t OnNetworkStateChanged(NetworkState state) override;

    // --- Credentials
    result_t RequestCredentialsAsync(std::uint32_t, const ProxyServer& server,
                                     IProxyCredentialsCallback* callback,
                                     tuva::InterfacePtr<IProxyCredentialsRequest>* handle) override;
    result_t RequestCredentials(std::uint32_t reserved, ProxyServer& server) override;
    result_t RequestProxyCredentials(ProxyInfo& proxy) override;
    result_t ResetPromptTimeout() override { return limits_.EndQuiet(), tuva::sOk; }

    // --- Credential prompts of the older framework
    result_t OnAdjustAppearance(ost::Serializable&, ost::ActionId action, ost::GuiId*,
                                bool& waitForGui) override;
    bool OnTakeDefaultAction(ost::ActionId action, ost::Serializable&) override;

    // --- Lifecycle
    result_t OnStartup(bool) override;
    result_t OnStartupDelayed() override;
    result_t OnGoingToStop() override;
    void Shutdown() override;

private:
    class Request;
    class PromptCallback;
    struct Waiting {
        tuva::InterfacePtr<IProxyCredentialsRequest> handle;
        ProxyServer server;
        tuva::InterfacePtr<IProxyCredentialsCallback> callback;
    };
    // Distinguishes a prompt from earlier ones, which may still be answered.
    using PromptId = std::uint64_t;
    using Lock = std::unique_lock<std::mutex>;

    tuva::IServiceLocator& locator() const { return *context().locator; }
    tuva::IDataProtector& protector() { return Get<tuva::IDataProtector>(); }

    // proxy_settings_provider.cpp
    ProxySettings Settings();
    void SetProxyInfo(const ProxySettings& settings, bool reapply);
    void Change(const std::function<result_t(ProxySettings&)>& change);
    ProxyServer StoredServer(const ProxySettings& settings);
    ProxySettingsProviderSettings DetectorSettings(const ProxySettings& settings);
    template <class I>
    tuva::InterfacePtr<I> DetectorAs();
    ProxyInfo ToInfo(const ProxyServer& server);
    ProxyServer ToServer(const ProxyInfo& info);

    // proxy_credentials.cpp
    void TraceCredentials(const char* what, const ProxyAuth& auth);
    bool Arrange(const Waiting& request);
    bool IsAskedAbout(const Waiting& request) const;
    bool IsNewer(const ProxyServer& stored, const ProxyServer& refused);
    std::optional<Waiting> Withdraw(const IProxyCredentialsRequest* handle);
    bool PromptAuthentication(const ProxyServer& server, ProxyPromptHint hint);
    void OnPromptCompleted(PromptId prompt, result_t result, const tuva::any_struct_t& answer);
    void OnPromptAnswered(PromptId prompt, const ProxyCredentialsPromptAnswer& answer);
    ProxyPromptHint Verify(const ProxyServer& server, const ProxyCredentialsPromptAnswer& answer);
    void SaveCredentials(const ProxyServer& server);
    void ResetPromptCounters();
    void EndPrompt(Lock lock, const std::function<void(const Waiting&)>& tell);
    void AskNext();
    void Fail(const Waiting& request, result_t error);
    void Answer(const Waiting& request, const ProxyAuth& auth);
    void CancelForStop();

    const bool isVpnProduct_;
    std::atomic<bool> networkStateSeen_ = false;
    PromptLimits limits_;

    std::mutex settingsLock_;
    ProxySettings settings_;
    PersistentParam<bool> needDirectConnection_{*this, "NeedAdjustUseDirectConnection"};

    std::mutex requestsLock_;           // guards the rest
    std::vector<Waiting> waiting_;      // in order of arrival
    ProxyServer currentServer_;         // proxy in the current prompt
    std::uint32_t promptAttempts_ = 0;  // 0 without a prompt
    PromptId currentPrompt_ = 0;
    tuva::InterfacePtr<IActionRequest> shownPrompt_;
    bool stopped_ = false;
};

}  // namespace bl::network
