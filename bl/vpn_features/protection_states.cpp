// Provides the states of ad and tracker blocking in the tunnel, with one template for both. If a connected
// partner suite supports the setting, its value takes precedence and is copied to the product's.
//
// States are computed under `generalLock_`, so that an outdated one can't be stored last. Settings are
// changed without it, because that notifies other components.
#include "bl/vpn_features/protection_states.h"

#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/core/product_features.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/vpn_features/settings_access.h"
#include "tuva/host/threads.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using Runnable = tuva::InterfacePtr<tuva::IRunnable>;

// Ten seconds between following the suite and the first synchronization with it.
constexpr std::uint32_t kSyncDelayMs = 10'000;

// --- Differences between the two ----------------------------------------------------------------------

struct AntiBanner {
    static constexpr tuva::ClassId kClassId{0x326F11DE};
    static constexpr char kName[] = "AntiBannerStateProvider";
    // Must match the name used by the feature provider: Compute() asks for the feature by it, and
    // OnFeaturesStatusChanged() filters by it.
    static constexpr std::string_view kFeature = "AntiBanner";
    // A pointer to member, so that the template can both read and write the right field of
    // ProductSettings.
    static constexpr auto kSetting = &ProductSettings::antiBannerEnabled;
    using State = AntiBannerState;
    using Provider = IAntiBannerStateProvider;
    using Events = IAntiBannerStateProviderEvents;

    using HuxState = HuxAntiBannerState;
    using HuxSubscription = IHuxAntiBannerSubscription;
    static constexpr auto kGetHuxState = &IHuxFacade::GetAntiBannerState;
    static constexpr auto kGetHuxSubscription = &IHuxFacade::GetAntiBannerSubscriptionIface;
    // Indexed by the number of the HuxState, so the order must follow that enum: state 2 gives
    // EnabledByDov. The first entry is a placeholder, because AskSuite() returns before the lookup
    // if the setting is unsupported.
    static constexpr State kByHuxState[] = {State::Disabled, State::DisabledByDov, State::EnabledByDov};
    struct HuxSink final : tuva::Implements<IHuxAntiBannerEvents> {
        explicit HuxSink(Runnable sync) : sync(std::move(sync)) {}
        // The event carries no state. It just triggers Synchronize(), which asks the suite for the
        // current one.
        result_t OnAntiBannerStateChanged() override { return sync->Run(), tuva::sOk; }
        const Runnable sync;
    };

    // Texts for traces.
    static constexpr std::string_view kHuxNames[] = {"Unsupported", "Disabled", "Enabled"};
    static constexpr char kStateIs[] = "Anti-banner state is ";
    static constexpr char kHuxStateIs[] = "Hux anti-abnner state is ";
    static constexpr char kStateCall[] = "huxFacade->GetAntiBannerState(state)";
    static constexpr char kSubscriptionCall[] =
        "huxFacade->GetAntiBannerSubscriptionIface(m_huxAntiBannerSubscription.Ref())";
};

// Has the same members as AntiBanner, because the template uses both through the same names.
struct AntiTracking {
    static constexpr tuva::ClassId kClassId{0x561C8F8A};
    static constexpr char kName[] = "AntiTrackingStateProvider";
    static constexpr std::string_view kFeature = "AntiTracking";
    static constexpr auto kSetting = &ProductSettings::antiTrackingEnabled;
    using State = AntiTrackingState;
    using Provider = IAntiTrackingStateProvider;
    using Events = IAntiTrackingStateProviderEvents;

    using HuxState = HuxAntiTrackingState;
    using HuxSubscription = IHuxAntiTrackingSubscription;
    static constexpr auto kGetHuxState = &IHuxFacade::GetAntiTrackingState;
    static constexpr auto kGetHuxSubscription = &IHuxFacade::GetAntiTrackingSubscriptionIface;
    // Has one state more than ad blocking: 2 is monitoring and 3 is blocking. Monitoring is shown
    // as a state of its own, but Synchronize() stores it as a switched-off setting.
    static constexpr State kByHuxState[] = {State::Disabled, State::DisabledByDov, State::MonitorByDov,
                                            State::EnabledByDov};
    struct HuxSink final : tuva::Implements<IHuxAntiTrackingEvents> {
        explicit HuxSink(Runnable sync) : sync(std::move(sync)) {}
        result_t OnAntiTrackingStateChanged() override { return sync->Run(), tuva::sOk; }
        const Runnable sync;
    };

    static constexpr std::string_view kHuxNames[] = {"Unsupported", "Disabled", "Monitor", "Block"};
    static constexpr char kStateIs[] = "Anti-tracking state is ";
    static constexpr char kHuxStateIs[] = "Hux anti-tracking state is ";
    static constexpr char kStateCall[] = "huxFacade->GetAntiTrackingState(state)";
    static constexpr char kSubscriptionCall[] =
        "huxFacade->GetAntiTrackingSubscriptionIface(m_huxAntiTrackingSubscription.Ref())";
};

// --- The logic ----------------------------------------------------------------------------------------

template <class Kind>
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<typename Kind::Events>>;

// Declared ahead because the alias below names the class as an argument of its own base.
template <class Kind>
class ProtectionStateProvider;

template <class Kind>
using ProtectionStateLogic =
    Logic<ProtectionStateProvider<Kind>, WithPipeline, Requires<IHuxFacadeProvider, IProductFeatureProvider>,
          Uses<tuva::ITimer>, Publishes<typename Kind::Provider, Subscribers<Kind>>,
          Follows<IHuxVespFacadeConnectionEvents, tuva::ISettingsChangedEvent, IProductFeatureProviderEvents>,
          CreatedBy<IGoingToStopEvent>>;

// Each trigger leads to a full recomputation in Compute(). Publish() compares the result with the
// cached state and announces a difference. The suite adds a second path: its event or the timer
// runs Synchronize(), which copies the suite's value into the product's settings and then
// publishes.
template <class Kind>
class ProtectionStateProvider final : public ProtectionStateLogic<Kind> {
    using Base = ProtectionStateLogic<Kind>;
    using State = typename Kind::State;
    using HuxSubscription = tuva::InterfacePtr<typename Kind::HuxSubscription>;
    using Base::generalLock_, Base::Guarded;

public:
    static constexpr tuva::ClassId kClassId = Kind::kClassId;
    static constexpr const char* kName = Kind::kName;
    using Base::tracer;

    using Base::Base;

    result_t GetState(State& state) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // Computed on the first request and answered from the cache afterwards. The cache
            // stays current because settings, feature and suite events all go through Publish().
            if (!state_) state_ = Compute();
            state = *state_;
        });
    }

    result_t OnSettingsChanged(tuva::ClassId service, std::uint32_t, const tuva::any_struct_t&) override {
        return service == ProductSettingsClsid ? Publish() : tuva::sOk;
    }
    result_t OnServiceSettingsChanged(std::u16string_view) override { return tuva::sOk; }

    result_t OnFeaturesStatusChanged(const tuva::vector_t<FeatureStatusChange>& changes) override {
        // Other features don't affect this state. For its own one, the new status is read again in
        // Compute() and not taken from the event.
        if (std::ranges::count(changes, Kind::kFeature, &FeatureStatusChange::name) == 0) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Feature state changed";
        return Publish();
    }

    result_t OnFacadeConnected(IHuxFacade* huxFacade) override {
        return Guarded([&] {
            // Ends a subscription to an earlier facade, so that a reconnection doesn't leave the
            // sink registered there.
            LeaveSuite();
            HuxSubscription subscription;
            result_t result = TraceFailure(tracer(), (huxFacade->*Kind::kGetHuxSubscription)(subscription),
                                           Kind::kSubscriptionCall);
            if (Succeeded(result))
                result = TraceFailure(tracer(), subscription->Subscribe(huxSink_.get()),
                                      "_expectRemoteCallSucceededResult");
            // Follow() refuses once the stop has begun. StopFollowing() can't know of this
            // subscription then, so it is undone here.
            if (Succeeded(result) && !Follow(subscription))
                std::ignore = subscription->Unsubscribe(huxSink_.get());
            return result;
        });
    }

    result_t OnFacadeDisconnected() override {
        // After this the product's own setting decides. If the suite had blocking on and it was
        // copied, the state goes from EnabledByDov to Enabled, and protection continues.
        LeaveSuite();
        return Publish();
    }

    result_t OnGoingToStop() override {
        StopFollowing();
        return tuva::sOk;
    }
    // Also needed after a failed start, which may skip OnGoingToStop().
    void Shutdown() override {
        StopFollowing();
        Base::Shutdown();
    }

private:
    tuva::IServiceLocator& locator() { return *this->context().locator; }

    // --- The state

    State Compute() {
        // The order sets the precedence: a disabled feature overrides the suite, and the suite
        // overrides the product's setting. If the settings can't be read, the state is Disabled.
        if (!IsProductFeatureEnabled(&Base::template Get<IProductFeatureProvider>(), Kind::kFeature))
            return State::Disabled;
        if (const std::optional<State> led = AskSuite()) return *led;
        ProductSettings settings;
        const bool enabled = Succeeded(ReadProductSettings(*this, settings)) && settings.*Kind::kSetting;
        return enabled ? State::Enabled : State::Disabled;
    }

    result_t Publish() {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            const State state = Compute();
            // Stores the new state and compares it with the old one in one step. An empty cache
            // differs from every state, so the first call announces its result.
            if (std::exchange(state_, state) == state) return tuva::sOk;
            TUVA_TRACE(tracer(), 700) << Kind::kStateIs << GetName(state);
            // Queued while the lock is held, so that announcements are in the order of the states.
            // Subscribers are called from the task and not under this lock, so they may call
            // GetState().
            return this->PushSequentialTask(
                [this, state] { Subscribers<Kind>::Fire(&Kind::Events::OnProtectionStateChanged, state); });
        });
    }

    // --- The partner suite

    // Returns nothing if the suite isn't connected, fails, or doesn't support the setting.
    std::optional<State> AskSuite() {
        tuva::InterfacePtr<IHuxFacade> huxFacade;
        // The result is ignored because a null facade, checked below, already tells that there is
        // nothing to ask.
        std::ignore = Base::template Get<IHuxFacadeProvider>().GetFacade(huxFacade);
        auto state = Kind::HuxState::Unsupported;
        if (!huxFacade) return std::nullopt;
        // Guarded() turns an exception from the call into a failure, so a suite that breaks off
        // makes Compute() fall back to the product's setting.
        const result_t result = Guarded([&] { return std::invoke(Kind::kGetHuxState, *huxFacade, state); });
        if (Failed(TraceFailure(tracer(), result, Kind::kStateCall))) return std::nullopt;

        TUVA_TRACE(tracer(), 700) << Kind::kHuxStateIs << vesp::detail::NameIn(Kind::kHuxNames, state);
        if (state == Kind::HuxState::Unsupported) return std::nullopt;
        const auto index = static_cast<std::size_t>(state);
        // A state beyond the table, such as 3 for ad blocking, gives Disabled instead of a read
        // past the end of the array.
        return index < std::size(Kind::kByHuxState) ? Kind::kByHuxState[index] : State::Disabled;
    }

    void Synchronize() {
        std::scoped_lock lock(syncLock_);
        if (stopped_) return;
        const std::optional<State> led = AskSuite();
        // Without a value from the suite the user's own setting stays as it is.
        if (!led) return;
        std::ignore = UpdateProductSettings(locator(), [&](ProductSettings& settings) {
            // Just full blocking turns the setting on; monitoring and the disabled state both
            // store false.
            settings.*Kind::kSetting = led == State::EnabledByDov;
        });
        // Needed even if the stored setting didn't change: going from disabled to monitoring
        // stores false both times, but the state differs.
        std::ignore = Publish();
    }

    // Returns false during the stop. Sets the timer under the lock, so that the stop can cancel it.
    bool Follow(const HuxSubscription& subscription) {
        auto& timer = Base::template Get<tuva::ITimer>();
        std::scoped_lock lock(generalLock_);
        if (stopped_) return false;
        huxSubscription_ = subscription;
        TUVA_TRACE(tracer(), 800) << "Schedule sync with hux state";
        std::ignore = TraceFailure(tracer(), timer.Set(sync_.get(), kSyncDelayMs),
                                   "Get<tuva::ITimer>()->Set(m_syncStateRunnable, After10Seconds)");
        return true;
    }

    // Takes the subscription out under the lock and unsubscribes without it, so a slow suite
    // doesn't hold up GetState(). As the member is emptied first, two callers can't both
    // unsubscribe the same one.
    void LeaveSuite() {
        std::unique_lock lock(generalLock_);
        const HuxSubscription subscription = std::exchange(huxSubscription_, nullptr);
        lock.unlock();
        if (subscription) std::ignore = Guarded([&] { return subscription->Unsubscribe(huxSink_.get()); });
    }

    void StopFollowing() {
        // The lock covers this statement alone. A Follow() that came earlier has left its timer
        // and subscription for the steps below, and a later one sees the flag and refuses. A
        // second call returns here, so OnGoingToStop() and Shutdown() can both call this.
        if (std::scoped_lock lock(generalLock_); stopped_.exchange(true)) return;
        TUVA_TRACE(tracer(), 800) << "Cancel sync with hux schedule";
        // No lock may be held here: Synchronize() takes both, and waiting for it while holding one
        // would be a deadlock.
        if (auto* const timer = Base::template Find<tuva::ITimer>())
            std::ignore = TraceFailure(tracer(), timer->CancelAndWait(sync_.get()),
                                       "Get<tuva::ITimer>()->CancelAndWait(m_syncStateRunnable)");
        LeaveSuite();
        // Waits for a Synchronize() that the suite started, which cancelling the timer doesn't
        // cover. One that starts later sees `stopped_` and returns.
        std::scoped_lock syncOfSuiteEnded(syncLock_);
    }

    // Serializes calls from the timer and the suite, so that an outdated state isn't written last. Lock it
    // before `generalLock_`.
    std::mutex syncLock_;
    // Neither object keeps the logic alive, because a suite that disappears may never release its sink.
    const Runnable sync_ = MakeCallback(this->GetWeakSelf(), [this] { Synchronize(); });
    // Must be declared after `sync_`, because members are initialized in that order and the sink
    // copies it.
    const tuva::InterfacePtr<typename Kind::HuxSink> huxSink_ = tuva::Make<typename Kind::HuxSink>(sync_);

    // Changed only under `generalLock_`:
    std::optional<State> state_;
    // Set while the sink is registered with the suite. Whoever empties it is responsible for
    // unsubscribing.
    HuxSubscription huxSubscription_;
    // Atomic because Synchronize() reads it while holding `syncLock_` and not `generalLock_`.
    std::atomic<bool> stopped_ = false;
};

}  // namespace

extern const LogicRegistryRecord kAntiBannerStateProvider =
    LogicRegistryRecord::Of<ProtectionStateProvider<AntiBanner>>();
extern const LogicRegistryRecord kAntiTrackingStateProvider =
    LogicRegistryRecord::Of<ProtectionStateProvider<AntiTracking>>();

}  // namespace bl::vpn_features
