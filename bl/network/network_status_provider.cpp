// Provides the states of the network and the Internet, and the settings of the detector.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/network/hosts_file.h"
#include "bl/network/internet_state.h"
#include "bl/network/net_detect.h"
#include "bl/network/proxy.h"
#include "bl/product/password_crypt.h"
#include "ostrel/records/config.h"
#include "ping_list.h"
#include "tuva/host/network.h"
#include "tuva/host/token_provider.h"
#include "tuva/text.h"

namespace bl::network {
namespace {

using namespace product_platform;
using network_state_provider::INetworkStateEvents;
using tuva::InterfacePtr;
using tuva::result_t;

using NetworkSubscribers = tuva::EventSource<tuva::ISubscriptionTo<INetworkStateEvents>>;
using InternetSubscribers = tuva::EventSource<tuva::ISubscriptionTo<IInternetStateEvents>>;

const char* GetName(NetDetectStatus status) {
    constexpr const char* kNames[] = {"Unspecified", "InternetLost", "InternetDetected", "NetworkLost",
                                      "NetworkDetected"};
    const auto index = static_cast<std::size_t>(status);
    return kNames[index < std::size(kNames) ? index : 0];
}

class NetworkStatusProviderLogic final
    : public Logic<NetworkStatusProviderLogic, Requires<INetDetect>, MayUse<IHostFileController>,
                   Publishes<NetworkSubscribers, InternetSubscribers, INetworkStatusProvider,
                             INetDetectSettings, INetworkStateProvider, INetworkAvailability>,
                   Listens<tuva::INetworkInfoProviderEvents, INetDetectEvents>,
                   CreatedBy<IStartupDelayedEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x87EDBAFF};
    static constexpr char kName[] = "NetworkStatusProviderLogic";

    explicit NetworkStatusProviderLogic(Context context) : Logic(std::move(context)) {
        tuva::Check(Logic::Subscribe<INetDetectEvents>());
    }

    // --- States

    result_t GetNetworkState(NetworkState& state) override { return state = network_, tuva::sOk; }
    result_t GetInternetState(InternetState& state) override { return state = internet_, tuva::sOk; }
    result_t IsNetworkAvailable(std::uint32_t& available) override {
        available = network_ == NetworkState::Connected;
        return tuva::sOk;
    }

    result_t Subscribe(INetworkStatusSink* sink) override { return sinks_.Subscribe(sink); }
    result_t Unsubscribe(INetworkStatusSink* sink) override { return sinks_.Remove(sink); }
    result_t UnsubscribeAndWait(INetworkStatusSink* sink) override { return sinks_.RemoveAndWait(sink); }

    result_t OnNetDetectStatusChanged(NetDetectStatus status) override {
        TUVA_TRACE(tracer(), 700) << "OnNetDetectStatusChanged: " << GetName(status);
        switch (status) {
            case NetDetectStatus::InternetLost:
                return SetInternetState(InternetState::NotAvailable, "disconnected");
            case NetDetectStatus::InternetDetected:
                return SetInternetState(InternetState::Available, "detected");
            case NetDetectStatus::NetworkLost:
                return SetNetworkState(NetworkState::NotConnected, "disconnected");
            case NetDetectStatus::NetworkDetected:
                return SetNetworkState(NetworkState::Connected, "detected");
            default:
                return tuva::sOk;
        }
    }

    // --- Lifecycle

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            if (const result_t result = Logic::Subscribe<tuva::INetworkInfoProviderEvents>(); Failed(result))
                TUVA_TRACE(tracer(), 500)
                    << "Cannot subscribe to INetworkInfoProviderEventsSubscription, rc = " << result;
            return Get<INetDetect>().Subscribe(INetDetect::kInternet);
        });
    }

    // Another subscription makes the detector check immediately.
    result_t OnNetworkChanged(std::uint32_t) override {
        TUVA_TRACE(tracer(), 700) << "Network configuration changed";
        return Guarded([&] { return Get<INetDetect>().Subscribe(INetDetect::kInternet); });
    }

    result_t OnGoingToStop() override {
        return Guarded([&] {
            std::ignore = Get<INetDetect>().Unsubscribe(INetDetect::kInternet);
            std::ignore = Logic::Unsubscribe<tuva::INetworkInfoProviderEvents>();
            std::ignore = Logic::Unsubscribe<INetDetectEvents>();
            std::ignore = Logic::Unsubscribe<IStartupDelayedEvent>();
        });
    }

    // --- Settings for the detector

    void GetProxy(ProxyQuery& query) override {
        InterfacePtr<IProxyProvider> proxyProvider;
        if (Failed(TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), proxyProvider)))) return;
        const network_services::ProxyTarget target{tuva::text::Cast<tuva::string16_t>(query.target)};
        tuva::vector_t<ProxyInfo> proxies;
        using network_services::ProxyType;
        if (Failed(TUVA_TRY(tracer(), proxyProvider->ResolveProxy(target, ProxyType::HTTP, proxies)))) {
            TUVA_TRACE(tracer(), 300) << "Failed to resolve proxy for address " << query.target;
        } else if (proxies.empty()) {
            TUVA_TRACE(tracer(), 800) << "Use direct connection";
            query.address.clear();
        } else {
            query.address = tuva::text::Utf16ToUtf8(proxies.front().host);
            query.port = proxies.front().port;
        }
    }

    void GetPingUrls(tuva::vector_t<tuva::string8_t>& urls) override {
        const auto getUpdaterUrls = [&] {
            const auto list =
                BuildPingList(locator(), tracer(), GetUpdateConfigPath(context().environment.get()));
            urls.clear();
            for (const tuva::string16_t& url : list) urls.push_back(tuva::text::Utf16ToUtf8(url));
        };
        std::ignore = tuva::Guarded(tracer(), getUpdaterUrls, "GetUpdaterVXUrls failed");
    }

    // Probe with the account that is set for updates, or else as the user at the screen: a firewall may
    // allow only this account.
    void ImpersonateForDetection() override {
        InterfacePtr<tuva::ITokenProvider> tokenProvider;
        if (Failed(TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), tokenProvider)))) return;

        ost::cCfg config;
        ost::ITaskManager* const taskManager = context().container->GetTaskManager();
        const bool runsAs = taskManager && Succeeded(taskManager->GetProfileInfo("Updater", config)) &&
                            !config.runAs.userName.empty();
        InterfacePtr<tuva::IToken> token;
        const result_t created = runsAs ? CreateRunAsToken(*tokenProvider, config.runAs, token)
                                        : TUVA_TRY(tracer(), tokenProvider->CreateUserToken(token));
        if (Succeeded(created) && Succeeded(TUVA_TRY(tracer(), token->Impersonate())))
            TUVA_TRACE(tracer(), 700) << "Impersonation on user succeed";
    }

private:
    tuva::IServiceLocator& locator() const { return *context().locator; }

    result_t SetInternetState(InternetState state, const char* word) {
        if (internet_.exchange(state) == state) return Skip("Internet", word);
        InternetSubscribers::Fire(&IInternetStateEvents::OnInternetStateChanged, state);
        return tuva::sOk;
    }

    result_t SetNetworkState(NetworkState state, const char* word) {
        if (network_.exchange(state) == state) return Skip("Network", word);
        NetworkSubscribers::Fire(&INetworkStateEvents::OnNetworkStateChanged, state);
        if (state == NetworkState::Connected) sinks_.Fire(&INetworkStatusSink::OnNetworkStatusChanged, 1u);
        return tuva::sOk;
    }

    result_t Skip(const char* what, const char* word) const {
        TUVA_TRACE(tracer(), 800) << what << " connection already " << word << ". Skip notification";
        return tuva::sOk;
    }

    result_t CreateRunAsToken(tuva::ITokenProvider& tokenProvider, const ost::cTaskRunAs& runAs,
                              InterfacePtr<tuva::IToken>& token) {
        const std::u16string_view userName = runAs.userName;
        TUVA_TRACE(tracer(), 700) << "Impersonating netdetect as " << userName;
        InterfacePtr<IPasswordCrypt> passwordCrypt;
        result_t result = TUVA_TRY(tracer(), GetInterfaceNoThrow(locator(), passwordCrypt));
        if (Failed(result)) return result;
        tuva::string16_t password(runAs.password);
        const tuva::WipeAtEnd wipe(password);
        result = TUVA_TRY(
            tracer(), passwordCrypt->LegacyCryptoHelperCryptPassword(password, secure::crypt_mode::Decrypt));
        if (Failed(result)) return result;
        return TUVA_TRY(tracer(), tokenProvider.CreateThisUserToken(
                                      userName, tuva::sensitive_string16_t(password), token));
    }

    std::atomic<NetworkState> network_ = NetworkState::NotConnected;
    std::atomic<InternetState> internet_ = InternetState::NotAvailable;
    tuva::EventList<INetworkStatusSink> sinks_;
};

}  // namespace

extern const LogicRegistryRecord kNetworkStatusProviderLogic =
    LogicRegistryRecord::Of<NetworkStatusProviderLogic>();

}  // namespace bl::network
