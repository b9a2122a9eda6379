// Gets the portal's sign-in options. An answer is kept for a day, and longer while new requests fail.
// Simultaneous callers share one request.
#include "bl/portal/single_sign_on.h"

#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "tuva/expect.h"
#include "tuva/host/feature_flags.h"
#include "tuva/host/portal_accounts.h"
#include "tuva/letter_case.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

using Options = tuva::vector_t<SsoOption>;
using Providers = tuva::vector_t<tolk::ExternalIdentityProvider>;
using Callers = std::vector<InterfacePtr<ISsoOptionsCallback>>;

// StateOf compares with "less than", so an answer that is exactly 24 hours old (864'000'000'000
// ticks) is still actual, and one that is a millisecond older is outdated.
constexpr std::uint64_t kOutdatedAge = 864'000'010'000;  // ticks: 24 hours and 1 ms

enum class OptionsCacheState { NotReceived, Outdated, Actual };

// Future dates are outdated, too; a wrong clock must not preserve the list forever.
OptionsCacheState StateOf(const SsoAvailabilityCache& cache) {
    // A default date marks a cache that was never filled. It is the date that counts, not the
    // list: an answer without providers has a date and is a valid, empty answer.
    if (cache.responseDate == tuva::DateTime()) return OptionsCacheState::NotReceived;
    const tuva::DateTime now = tuva::DateTime::Now();
    const bool young = cache.responseDate <= now && now.ticks() - cache.responseDate.ticks() < kOutdatedAge;
    return young ? OptionsCacheState::Actual : OptionsCacheState::Outdated;
}

// Hidden providers are dropped before the list is saved, so GetUrl can't find them either.
// Unavailable ones stay, with their flag and help address, since callers are told about them.
SsoAvailabilityCache MakeCache(const Providers& providers) {
    SsoAvailabilityCache cache{.responseDate = tuva::DateTime::Now()};
    for (const auto& provider : providers)
        if (!provider.isHidden)
            cache.ssoOptions.push_back(
                {provider.id, provider.isAvailable, provider.authorizeUrl, provider.authUnavailableHelpUrl});
    return cache;
}

// Turns a function into the callback object that the host expects. The host may hold it longer
// than the logic lives, so the target must not rely on a bare `this`.
class DiscoveryProxy final : public tuva::Implements<tolk::IUisDiscoveryCallback> {
public:
    using Target = std::function<result_t(result_t, const Providers&)>;
    explicit DiscoveryProxy(Target target) : target_(std::move(target)) {}
    result_t OnResult(result_t result, const Providers& providers) override {
        return target_(result, providers);
    }

private:
    const Target target_;
};

// At most one request is in flight. The first caller without an actual cache creates `request_`,
// and later callers join its list. Either HandleResponse or OnGoingToStop takes the request out
// under the lock, and whoever takes it answers its callers, so no caller is answered twice for one
// request. Calls to the host and to callers are made without the lock, because they may lead back
// into this logic.
class SsoOptionsAvailabilityLogic final
    : public Logic<SsoOptionsAvailabilityLogic, ManagedByHost,
                   Uses<tolk::IAccountAccessor, tuva::IHostFeatureFlags>, Publishes<ISsoOptionsAvailability>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x6B3036D8};
    static constexpr char kName[] = "SsoOptionsAvailabilityLogic";
    using Logic::Logic;

    result_t GetAvailableSsoOptions(ISsoOptionsCallback* callback) override {
        if (!tuva::Expect(tracer(), callback != nullptr, "callback")) return tuva::eInvalidArgument;
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            // The caller gets 0 at once and its options later, together with the others.
            if (request_) return request_->callers.emplace_back(callback), tuva::sOk;
            if (const SsoAvailabilityCache cache = cache_; StateOf(cache) == OptionsCacheState::Actual) {
                // With an actual cache, the callback runs before this method returns. The lock is
                // released first, so the callback can call this logic again.
                lock.unlock();
                std::ignore = callback->OnSsoOptions(OptionsOf(cache));
                return tuva::sOk;
            }
            const std::uint64_t number = ++lastNumber_;
            request_ = Request{number, {InterfacePtr(callback)}};
            lock.unlock();

            // The inner guard turns every failure into a result, so that the request can be
            // finished below. Otherwise `request_` would stay set, and later callers would join a
            // request that nobody answers.
            const result_t sent = Guarded([&] { tuva::Check(SendRequest(number)); });
            // Callers that joined meanwhile must be answered, too. This caller thus gets both a
            // failure code and a callback, with the cached options or the default one.
            if (Failed(sent)) HandleResponse(number, sent, {});
            return sent;
        });
    }

    result_t GetAuthorizeUrl(std::string_view providerId, tuva::string8_t& url) override {
        return GetUrl(providerId, &SsoProviderAvailability::authorizeUrl, url);
    }
    result_t GetAuthUnavailableHelpUrl(std::string_view providerId, tuva::string8_t& url) override {
        return GetUrl(providerId, &SsoProviderAvailability::authUnavailableHelpUrl, url);
    }

    result_t OnGoingToStop() override {
        std::unique_lock lock(generalLock_);
        // Once the request is taken out, a late response no longer finds its number and is
        // ignored.
        const std::optional<Request> request = std::exchange(request_, std::nullopt);
        lock.unlock();
        if (!request) return tuva::sOk;
        if (request->controller) std::ignore = request->controller->Cancel();
        // The callers get an empty list rather than no answer, so that none of them waits while
        // the product stops.
        Answer(request->callers, {});
        return tuva::sOk;
    }

private:
    struct Request {
        std::uint64_t number;  // distinguishes its answer from late or repeated ones
        Callers callers;
        // Null until the host's call has returned, so a stop during that call has nothing to
        // cancel here; SendRequest takes care of that case.
        InterfacePtr<tolk::IOperationController> controller = {};
    };

    // Call it with `generalLock_` held.
    bool IsInFlight(std::uint64_t number) const { return request_ && request_->number == number; }

    result_t SendRequest(std::uint64_t number) {
        TUVA_TRACE(tracer(), 700) << "Sending available SSO options request.";
        if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
        const auto proxy = tuva::Make<DiscoveryProxy>(
            [this, weak = GetWeakSelf(), number](result_t result, const Providers& providers) {
                // Holding `self` keeps the logic alive while the response is handled, which makes
                // the use of `this` valid. If the logic is gone, the response is dropped.
                const auto self = weak.lock();
                if (!self) return tuva::sOk;
                TUVA_TRACE(tracer(), 700) << "Received SsoProvider options from UIS. result = " << result
                                          << " providers count: " << providers.size();
                return Guarded([&] { HandleResponse(number, result, providers); });
            });
        auto& accounts = Get<tolk::IAccountAccessor>();
        InterfacePtr<tolk::IOperationController> controller;
        // Called without the lock, because the answer may arrive before the call returns, and
        // HandleResponse needs the lock.
        const result_t asked = TUVA_TRY(
            tracer(), accounts.GetUisDiscoveryExternalIdentityProvidersAsync2({}, proxy.get(), controller));
        if (Failed(asked)) return asked;

        std::unique_lock lock(generalLock_);
        // The stop may have begun during the call, before there was a controller to cancel, so the
        // operation is cancelled here.
        if (IsStopping()) {
            lock.unlock();
            if (controller) std::ignore = controller->Cancel();
            return tuva::eOperationCancelled;
        }
        // The answer may have come already, and another request may have started. If request 1 is
        // finished and request 2 is in flight, the controller of 1 must not get into request 2,
        // where a stop would cancel the wrong operation.
        if (IsInFlight(number)) request_->controller = std::move(controller);
        return tuva::sOk;
    }

    // Ends the request with this number, whether it was answered or couldn't be sent. A repeated
    // answer, or one that comes after a stop, finds no such request and has no effect.
    void HandleResponse(std::uint64_t number, result_t result, const Providers& providers) {
        std::unique_lock lock(generalLock_);
        if (!IsInFlight(number)) return;
        const Request request = *std::exchange(request_, std::nullopt);
        Options options;
        std::ignore = Guarded([&] {
            // Only the result 0 replaces the cache. After any other, the old list serves even if
            // it is days old, and its date isn't renewed, so the next call sends a new request. If
            // there was never an answer, the callers get just the portal account option.
            const SsoAvailabilityCache cache = result == tuva::sOk ? MakeCache(providers) : cache_.Get();
            if (result == tuva::sOk) cache_ = cache;
            lock.unlock();
            options = StateOf(cache) == OptionsCacheState::NotReceived ? Options{{kPortalAccountOption, true}}
                                                                       : OptionsOf(cache);
        });
        // If the guarded part failed before its own unlock, the lock is still held here. The
        // options are then empty, and the callers are still answered.
        if (lock) lock.unlock();
        TUVA_TRACE(tracer(), 700) << "Notify " << request.callers.size() << " clients about "
                                  << options.size() << " SSO options from response";
        if (IsStopping()) return Answer(request.callers, options);  // tasks may no longer run
        PushTask([this, callers = request.callers, options] { Answer(callers, options); });
    }

    // Each call has its own guard, so that a failing caller doesn't keep the rest from getting
    // their answer.
    void Answer(const Callers& callers, const Options& options) const {
        for (const auto& caller : callers)
            std::ignore = Guarded([&] { return caller->OnSsoOptions(options); });
    }

    // The switch is applied when the options are read, not when they are saved, so a change works
    // without a new request. Only the value "0" removes WeChat, in any letter case of its ID; a
    // missing or unreadable switch keeps it.
    Options OptionsOf(const SsoAvailabilityCache& cache) {
        auto* const switches = Find<tuva::IHostFeatureFlags>();
        std::optional<tuva::string8_t> weChat;
        const bool withoutWeChat =
            switches && Succeeded(switches->GetStringSwitch("bl.WeChatSingleSignOnFeature", weChat)) &&
            weChat == "0";
        Options options;
        for (const SsoProviderAvailability& provider : cache.ssoOptions)
            if (!withoutWeChat || !tuva::text::EqualsIgnoreCase(provider.id, "WeChat"))
                options.push_back({provider.id, provider.isAvailable});
        return options;
    }

    // Serves both address getters; `address` selects the field. It never sends a request, so it
    // fails until an answer has been saved, but it accepts an outdated one. The ID must match
    // exactly, including letter case.
    result_t GetUrl(std::string_view id, tuva::string8_t SsoProviderAvailability::* address,
                    tuva::string8_t& url) const {
        return Guarded([&] {
            const SsoAvailabilityCache cache = cache_;
            const OptionsCacheState cacheState = StateOf(cache);
            if (!TUVA_EXPECT(tracer(), cacheState != OptionsCacheState::NotReceived))
                return tuva::eInvalidState;
            const auto& cachedOptions = cache.ssoOptions;
            const auto providerWithName = std::ranges::find(cachedOptions, id, &SsoProviderAvailability::id);
            if (!TUVA_EXPECT(tracer(), providerWithName != cachedOptions.end())) {
                TUVA_TRACE(tracer(), 300) << "No provider \"" << id << "\"";
                return tuva::eNotFound;
            }
            url = *providerWithName.*address;
            TUVA_TRACE(tracer(), 800) << "Url for \"" << id << "\", result = " << url;
            return tuva::sOk;
        });
    }

    PersistentParam<SsoAvailabilityCache> cache_{*this, {"SsoOptionsCache", "OptionsAvailability"}};
    // Guarded by `generalLock_`:
    std::optional<Request> request_;
    // Grows by one with each request and is never reset while the logic lives, so an old answer
    // can't match a newer request.
    std::uint64_t lastNumber_ = 0;
};

}  // namespace

extern const LogicRegistryRecord kSsoOptionsAvailability =
    LogicRegistryRecord::Of<SsoOptionsAvailabilityLogic>();

}  // namespace bl::portal
