// Asks the servers which VPN providers are offered for the product's locale. If they fail, their last answer
// applies, or else the defaults.
#include <algorithm>

#include "async_controller.h"
#include "bl/core/autotest.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/providers.h"
#include "bl/vpn/regional_settings.h"
#include "client_locale.h"
#include "tuva/host/vpn_results.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using namespace vpn_client_facade;
using tuva::result_t;

using Callback = IVpnProviderRegionalSettingsCallback;
using Callers = std::vector<Caller<Callback>>;

// Promotes the first provider that is for sale.
RegionalSettings Offering(tuva::vector_t<ProviderRegionalSettings> providers) {
    // The providers are moved in before the search, so `first` points into the list that is
    // returned. With A not for sale and B and C for sale, B is promoted. If none is for sale, or
    // the list is empty, `promoteVpnProvider` stays unset.
    RegionalSettings settings{.vpnProviderSettings = std::move(providers)};
    const auto first =
        std::ranges::find_if(settings.vpnProviderSettings, &ProviderRegionalSettings::isSalesEnabled);
    if (first != settings.vpnProviderSettings.end()) settings.promoteVpnProvider = first->provider;
    return settings;
}

// Since each supported provider is marked for sale, the one promoted is the first that
// `GetSupportedVpnProviders` lists.
RegionalSettings DefaultSettings() {
    tuva::vector_t<ProviderRegionalSettings> providers;
    for (const VpnProvider provider : GetSupportedVpnProviders())
        providers.push_back({.provider = provider, .isSalesEnabled = true});
    return Offering(std::move(providers));
}

std::string Describe(const RegionalSettings& settings) {
    std::string text = "\n\t\tPromote vpn provider: ";
    text += settings.promoteVpnProvider ? GetName(*settings.promoteVpnProvider) : "<None>";
    text += "\n\t\tVpn provider settings: ";
    for (const ProviderRegionalSettings& entry : settings.vpnProviderSettings) {
        text.append("\n\t\t\tVpn provider: ").append(GetName(entry.provider));
        text.append("\n\t\t\tIs sales enabled: ").append(entry.isSalesEnabled ? "yes" : "no");
    }
    return settings.vpnProviderSettings.empty() ? text + " None" : text;
}

// A request is answered from `cache_` or else joins `pending_` and asks the servers. Their answer,
// an error or the stop event later takes the whole queue, so one outcome serves all callers
// waiting at that moment. Callers are answered from a task rather than inside the call that
// brought the outcome.
class VpnProviderRegionalSettingsRequester final
    : public Logic<
          VpnProviderRegionalSettingsRequester, Uses<IVpnProviderSettingsRequester>,
          Publishes<IVpnProviderRegionalSettingsRequester, IVpnProviderRegionalSettingsCacheInvalidator>,
          Follows<IInfraRequestErrorPublisherEvents, IVpnProviderSettingsRequesterEvents>,
          CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x86A6F357};
    static constexpr char kName[] = "VpnProviderRegionalSettingsRequester";

    // The stored settings are traced but not copied to `cache_`. The first request of a run
    // therefore still goes to the servers, and the stored answer serves only when they fail.
    explicit VpnProviderRegionalSettingsRequester(Context context) : Logic(std::move(context)) {
        if (const auto stored = ReadStored())
            TUVA_TRACE(tracer(), 700) << "Settings from cache:" << Describe(*stored);
    }

    result_t PerformRequest(Callback* callback,
                            tuva::InterfacePtr<tuva::IAsyncController>& controller) override {
        TUVA_TRACE(tracer(), 700) << "Perform request";
        return Guarded([&] {
            const auto caller = AdmitCaller(tracer(), callback, controller);
            if (!caller) return tuva::eInvalidArgument;
            std::optional<RegionalSettings> cached;
            {
                // The cache check and the queueing share one lock. Otherwise an answer could
                // arrive between them and empty the queue before this caller joined it, leaving
                // the caller to wait for some later outcome.
                std::scoped_lock lock(generalLock_);
                cached = cache_;
                if (!cached) pending_.push_back(caller);
            }
            if (cached) {
                TUVA_TRACE(tracer(), 700) << "Return cache result";
                Complete({caller}, *cached);
            } else {
                // The caller is already queued here, so even an answer that comes before `Request`
                // returns will find it. Each uncached caller sends its own request, also when
                // another is under way.
                Request();
            }
            return tuva::sOk;
        });
    }

    result_t InvalidateCache() override {
        TUVA_TRACE(tracer(), 700) << "Invalidate cache";
        std::scoped_lock lock(generalLock_);
        // Only the copy in memory goes. The stored answer stays available to `FallBack`, waiting
        // callers stay queued, and the answer to a request already under way fills the cache
        // again.
        cache_.reset();
        return tuva::sOk;
    }

    result_t OnSettingsReceived(const ProviderSettingsList& answer) override {
        TUVA_TRACE(tracer(), 700) << "Request result received";
        return Guarded([&] {
            const RegionalSettings settings = Interpret(answer);
            {
                std::scoped_lock lock(generalLock_);
                // These may be the defaults, if `Interpret` found nothing usable; they are cached
                // and stored like a real answer. `isStored_` is set last, so that it does not
                // announce settings that have yet to be assigned.
                cache_ = settings;
                stored_ = settings;
                isStored_ = true;
            }
            TUVA_TRACE(tracer(), 700) << "Settings is " << Describe(settings);
            Complete(TakePending(), settings);
        });
    }

    result_t OnInfraRequestError(const ErrorInfo& error) override {
        // The event also reports errors of other request kinds, which must not release the callers
        // waiting here.
        if (error.request != RequestKind::VpnProviderSettings) return tuva::sOk;
        return Guarded([&] { FallBack(tuva::Result(error.error), error.retryScheduled); });
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "Going to stop";
        // Waiting callers get empty settings, with no providers and no promotion, rather than the
        // stored ones or the defaults.
        return Guarded([&] { Complete(TakePending(), {}); });
    }

    // Releases callers after an unannounced stop. Their callbacks may hold this logic.
    void Shutdown() override {
        // Declared before the lock and so destroyed after it is released. The callbacks are then
        // let go without the lock held.
        Callers cancelled;
        std::scoped_lock lock(generalLock_);
        cancelled.swap(pending_);
    }

private:
    void Request() {
        TUVA_TRACE(tracer(), 800) << "Request settings";
        const result_t result = Guarded([&] {
            const ClientLocale locale = GetClientLocale(*context().locator);
            return Get<IVpnProviderSettingsRequester>().GetSettings({locale.locale, locale.variant});
        });
        // Covers both an unreadable locale and a request that could not be sent. No retry is
        // promised in either case, so the callers must get their answer now.
        if (Failed(result)) FallBack(tuva::eInvalidState, /*retryScheduled=*/false);
    }

    RegionalSettings Interpret(const ProviderSettingsList& answer) {
        if (ShouldSkipRemoteConnectionCheck(context().environment.get())) {
            TUVA_TRACE(tracer(), 700)
                << "Autotests environment - ignore network result - use predefined settings";
            return DefaultSettings();
        }
        tuva::vector_t<ProviderRegionalSettings> providers;
        // The servers' order is kept, because it decides the promotion. If they list an
        // unsupported provider, then A with sales disabled, then B, the result is A not for sale,
        // B for sale, and B promoted. A list in which all supported providers have sales disabled
        // is still used, and promotes none.
        for (const ProviderSettings& entry : answer)
            if (std::ranges::count(GetSupportedVpnProviders(), entry.provider) != 0)
                providers.push_back({entry.provider, entry.flag, !entry.salesDisabled});
        if (!providers.empty()) return Offering(std::move(providers));
        TUVA_TRACE(tracer(), 500) << "Network response does not contain compatible settings";
        return DefaultSettings();
    }

    // A stored answer is given at once, even if a retry is scheduled. Without one, callers stay
    // queued while a retry is scheduled and get the defaults otherwise. `cache_` is not filled
    // here, so the next request asks the servers again.
    void FallBack(result_t error, bool retryScheduled) {
        TUVA_TRACE(tracer(), 700) << "Request error occured rc = " << ResultToString(error);
        if (const auto stored = ReadStored()) {
            TUVA_TRACE(tracer(), 700) << "Return persistent cache";
            Complete(TakePending(), *stored);
        } else if (!retryScheduled) {
            TUVA_TRACE(tracer(), 700) << "Return default result";
            Complete(TakePending(), DefaultSettings());
        }
    }

    // Treats damaged settings as missing, so that callers get an answer. Valid settings always contain
    // providers.
    std::optional<RegionalSettings> ReadStored() {
        RegionalSettings settings;
        std::scoped_lock lock(generalLock_);
        // If reading fails, `settings` stays empty and the check below turns that into "nothing
        // stored".
        if (isStored_) std::ignore = Guarded([&] { settings = stored_.Get(); });
        if (settings.vpnProviderSettings.empty()) return std::nullopt;
        return settings;
    }

    Callers TakePending() {
        std::scoped_lock lock(generalLock_);
        // Taking and emptying the queue is one step under the lock, so an answer and an error that
        // arrive together cannot both answer the same caller.
        return std::exchange(pending_, {});
    }

    // Call this without the lock, because a closed pool drops the task, which releases the callbacks.
    void Complete(Callers callers, RegionalSettings settings) {
        if (!callers.empty())
            PushTask(
                Answering(std::move(callers), &Callback::OnRegionalSettingsReceived, std::move(settings)));
    }

    // Guarded by `generalLock_`:
    PersistentParam<RegionalSettings> stored_{*this, "Settings"};
    // Tells whether an answer has been stored, so `stored_` is not read before that.
    PersistentParam<bool> isStored_{*this, "SettingsExists"};
    std::optional<RegionalSettings> cache_;  // the servers' last answer in this run
    Callers pending_;
};

}  // namespace

// A namespace-level constant is local to its source file by default; `extern` lets other files
// refer to this record.
extern const LogicRegistryRecord kVpnProviderRegionalSettingsRequester =
    LogicRegistryRecord::Of<VpnProviderRegionalSettingsRequester>();

}  // namespace bl::vpn
