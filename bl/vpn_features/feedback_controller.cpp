// Counts the uses of three features, and decides when to ask for feedback on one of them.
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/features/feature_flags.h"
#include "bl/product/product_locale.h"
#include "bl/vpn_features/feedback.h"
#include "feedback_usage.h"
#include "locale_patterns.h"
#include "tuva/datetime.h"
#include "tuva/expect.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::DateTime;
using tuva::result_t;

using Trigger = VpnFeedbackTrigger;
using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IVpnFeedbackControllerEvents>>;

constexpr char kLocalesFlag[] = "vesp.bl.VpnFeedbackEnabledLocaleRegexList";
constexpr char kSection[] = "VpnFeedbackTrigger";
constexpr char kWaitScheduleName[] = "bl.VpnFeedbackWaitBeforeNextActivationSchedule";
constexpr std::uint32_t kWaitSchedule = 0xDFEDDC8F;
// HasWaitedEnough and ScheduleEndOfWait combine this with DateTime ticks, so Schedule::Duration
// must count in the same unit.
constexpr Schedule::Duration kWaitBetweenRequests = std::chrono::days(30);

// Indexed by trigger.
constexpr struct Limits {
    // The second trigger needs 15 uses before a request, the others 2, and each may be shown
    // twice. The number of rows also defines which triggers are valid, so a new trigger needs a
    // row here at its own index.
    std::int32_t hitsThreshold, maxShows;
} kLimits[] = {{2, 2}, {15, 2}, {2, 2}};

constexpr std::size_t IndexOf(Trigger trigger) {
    // Undefined becomes 0xFFFFFFFF, which is beyond the table and so fails the range check in
    // Change.
    return static_cast<std::size_t>(trigger);
}

// Counts are stored as unsigned, but compared as signed numbers.
constexpr std::int32_t Signed(std::uint32_t count) {
    // A stored 0xFFFFFFFF reads as -1: it reaches no hits threshold, and DecrementTrigger leaves
    // it alone.
    return static_cast<std::int32_t>(count);
}

std::string Shown(Trigger trigger) {
    return std::string(GetName(trigger)) + " (" + std::to_string(IndexOf(trigger)) + ")";
}

// Restores the previous value in memory if storing fails.
template <class T>
result_t Store(PersistentParam<T>& param, const T& value) {
    // Copied before Set, which may leave the new value in memory even when it fails. The caller
    // gets the result of Set.
    const T before = param;
    const result_t result = param.Set(value);
    if (Succeeded(result)) return tuva::sOk;
    param = before;
    return result;
}

// Counts uses per trigger and keeps at most one trigger active. A trigger becomes active when its
// limits, the pause since the last request and the feature flag allow it, and stays so until the
// request is finished or the flag is turned off. Public calls change the state under
// `generalLock_`, while subscribers are told from pipeline tasks.
class VpnFeedbackController final
    : public Logic<VpnFeedbackController, WithPipeline, Requires<IScheduler, IProductLocaleManager>,
                   MayUse<IFeatureFlags>, Publishes<IVpnFeedbackController, Subscribers>,
                   Listens<IFeatureFlagsEvents>, CreatedBy<IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x55367B66};
    static constexpr char kName[] = "VpnFeedbackController";

    explicit VpnFeedbackController(Context context) : Logic(std::move(context)) {
        // On first start, or after triggers were added, the stored list is too short. Resizing
        // adds zero counts and keeps the existing ones, so that later code can index the list by
        // any valid trigger.
        if (VpnFeedbackTriggerInfoList usage = usage_; usage.items.size() < std::size(kLimits)) {
            usage.items.resize(std::size(kLimits));
            usage_ = usage;
        }
        // The flags are optional; without them the feature stays off. Subscribing before the first
        // read means that a change in between still leads to another read.
        if (Find<IFeatureFlags>()) tuva::Check(Logic::Subscribe<IFeatureFlagsEvents>());
        isEnabled_ = IsEnabledForLocale();
    }

    result_t GetActiveTrigger(Trigger& trigger) override {
        std::scoped_lock lock(generalLock_);
        // While the feature is off, an active trigger kept from an earlier run is reported as
        // Undefined.
        trigger = isEnabled_ ? activeTrigger_.Get() : Trigger::Undefined;
        return tuva::sOk;
    }

    result_t IncrementTrigger(Trigger trigger) override {
        return Change("IncrementTrigger ", trigger, [&] {
            const Trigger active = activeTrigger_;
            if (trigger == active) {
                TUVA_TRACE(tracer(), 800)
                    << "Trigger is already active, will not increment: " << Shown(trigger);
                return tuva::sOk;
            }
            // The use is counted even during the pause or while another trigger is active, so that
            // TryAllTriggers can act on it later.
            if (const result_t result = UpdateTriggerInfo(trigger, [](auto& info) { ++info.hitsCount; });
                Failed(result))
                return TraceFailure(
                    tracer(), result,
                    "UpdateTriggerInfo(feedbackTrigger, [](auto& info) { ++info.hitsCount; })");
            // For the second trigger, a use that raises the count from 9 to 10 returns sFalse. One
            // that raises it from 14 to 15 returns sOk if the other conditions hold.
            if (active == Trigger::Undefined) return TryToActivate(trigger) ? tuva::sOk : tuva::sFalse;
            TUVA_TRACE(tracer(), 800)
                << "Other trigger is active (" << Shown(active) << "), will not try to activate";
            return tuva::sOk;
        });
    }

    result_t DecrementTrigger(Trigger trigger) override {
        return Change("DecrementTrigger ", trigger, [&] {
            const auto decrement = [](auto& info) {
                // Stops at zero, since an unsigned count would wrap around to its maximum.
                if (Signed(info.hitsCount) >= 1) --info.hitsCount;
            };
            return TUVA_TRY(tracer(), UpdateTriggerInfo(trigger, decrement));
        });
    }

    result_t MarkFeedbackCanceled(Trigger trigger) override {
        return Change("MarkFeedbackCanceled ", trigger,
                      [&] { return FinishRequest(trigger, /*saturateShownCount=*/false); });
    }

    result_t MarkFeedbackCompleted(Trigger trigger) override {
        return Change("MarkFeedbackCompleted ", trigger,
                      [&] { return FinishRequest(trigger, /*saturateShownCount=*/true); });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kWaitSchedule) return tuva::sOk;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // The pause is over, so uses counted during it can now lead to a request without
            // waiting for another use.
            TryAllTriggers("OnScheduledEvent");
        });
    }

    result_t OnFeatureFlagsChanged() override {
        // Reading the flag in a sequential task keeps the reads in order, so an older value can't
        // overwrite a newer one.
        return TUVA_TRY(tracer(), PushSequentialTask([this] { FollowFlag(); }));
    }

private:
    // Checks the trigger, because the user interface can send any number.
    template <class Action>
    result_t Change(const char* operation, Trigger trigger, Action action) {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << operation << Shown(trigger);
            // Must precede the action, which uses the trigger as an index into the limits and the
            // stored list.
            if (!TUVA_EXPECT(tracer(), IndexOf(trigger) < std::size(kLimits))) return tuva::eInvalidArgument;
            std::scoped_lock lock(generalLock_);
            return action();
        });
    }

    // --- The feature flag. The pipeline reads it in order, so this needs no lock.

    bool IsEnabledForLocale() {
        IFeatureFlags* const flags = Find<IFeatureFlags>();
        if (!flags) {
            TUVA_TRACE(tracer(), 700)
                << "No IFeatureFlags logic, will treat " << kLocalesFlag << " as disabled";
            return false;
        }
        tuva::string8_t patterns, locale;
        // A flag that isn't found is no failure: the pattern match below still decides. Other
        // errors turn the feature off.
        if (const result_t result = flags->GetFeatureValue(kLocalesFlag, patterns);
            Failed(result) && result != tuva::eNotFound) {
            TUVA_TRACE(tracer(), 500) << "Feature flag check failed: " << kLocalesFlag << ", err: " << result;
            return false;
        }
        tuva::Check(Get<IProductLocaleManager>().GetLocale(locale));
        if (const auto pattern = FindMatchingPattern(patterns, locale, tracer())) {
            TUVA_TRACE(tracer(), 700) << "Current product locale matched pattern: " << *pattern;
            return true;
        }
        TUVA_TRACE(tracer(), 700) << "Current product locale matched none of patterns: " << patterns;
        return false;
    }

    void FollowFlag() {
        // Read before taking the lock, so that calls into other logics don't happen while it is
        // held.
        const bool isEnabled = IsEnabledForLocale();
        std::scoped_lock lock(generalLock_);
        if (std::exchange(isEnabled_, isEnabled) == isEnabled) return;
        if (isEnabled) return TryAllTriggers("OnFeatureFlagsChanged");
        // Leaves the counts and the time of the last request as they are. No pause starts, and the
        // same trigger can become active again when the flag returns.
        ChangeActiveTrigger(Trigger::Undefined, "feature flag disabled");
    }

    // --- Called with `generalLock_` held

    template <class Update>
    result_t UpdateTriggerInfo(Trigger trigger, Update update) {
        // Works on a copy and stores the whole list, so a failed store leaves the old counts in
        // effect.
        VpnFeedbackTriggerInfoList usage = usage_;
        update(usage.items[IndexOf(trigger)]);
        return Store(usage_, usage);
    }

    // Also true if no request has ended yet, or if the last one seems to have ended in the future.
    bool HasWaitedEnough() const {
        const DateTime last = lastCompleted_, now = DateTime::Now();
        // A request that ended 29 days ago gives false, and one that ended exactly 30 days ago
        // gives true. Without the first test, a clock set back would give a negative difference
        // and prolong the pause.
        return last > now || Schedule::Duration(now.ticks() - last.ticks()) >= kWaitBetweenRequests;
    }

    bool TryToActivate(Trigger trigger) {
        if (!isEnabled_) return false;
        const VpnFeedbackTriggerInfo info = usage_.Get().items[IndexOf(trigger)];
        const Limits& limits = kLimits[IndexOf(trigger)];
        const bool waitedEnough = HasWaitedEnough();
        const bool reachedHits = Signed(info.hitsCount) >= limits.hitsThreshold;
        const bool showAgain = Signed(info.shownCount) < limits.maxShows;
        const bool noneActive = activeTrigger_.Get() == Trigger::Undefined;
        TUVA_TRACE(tracer(), 800) << "Activation conditions: waitedEnoughSinceLastShow: " << int{waitedEnough}
                                  << ", reachedHitsThreshold: " << int{reachedHits}
                                  << ", shouldShowAgain: " << int{showAgain}
                                  << ", noActiveTrigger: " << int{noneActive};
        // With limits {2, 2}, 2 hits and 1 show pass, while 2 hits and 2 shows fail. The
        // conditions are computed beforehand so that the trace shows each of them.
        if (!waitedEnough || !reachedHits || !showAgain || !noneActive) return false;
        ChangeActiveTrigger(trigger, "conditions are met");
        return true;
    }

    void TryAllTriggers(const char* reason) {
        // The lowest number wins if several triggers qualify. The loop stops there, because only
        // one may be active.
        for (std::uint32_t number = 0; number < std::size(kLimits); ++number) {
            if (!TryToActivate(Trigger{number})) continue;
            TUVA_TRACE(tracer(), 800) << "Activated from '" << reason << "': " << Shown(Trigger{number});
            return;
        }
    }

    void ChangeActiveTrigger(Trigger trigger, const char* reason) {
        TUVA_TRACE(tracer(), 700) << "Change active trigger: " << Shown(activeTrigger_) << " -> "
                                  << Shown(trigger) << ", reason: " << reason;
        // A failed store throws, so subscribers never hear of a change that wasn't kept.
        tuva::Check(Store(activeTrigger_, trigger));
        // Callers hold `generalLock_`, so the event is left to the pipeline, where a subscriber
        // can call back into the controller. The trigger is captured by value, so each event
        // reports its own change even if another follows.
        std::ignore = PushSequentialTask([this, trigger] {
            TUVA_TRACE(tracer(), 700) << "Fire OnActiveTriggerChanged " << Shown(trigger);
            Subscribers::Fire(&IVpnFeedbackControllerEvents::OnActiveTriggerChanged, trigger);
        });
    }

    result_t FinishRequest(Trigger trigger, bool saturateShownCount) {
        const DateTime now = DateTime::Now();
        // Set after cancellation as well as completion, since both start the pause.
        lastCompleted_ = now;
        const result_t result = UpdateTriggerInfo(trigger, [&](auto& info) {
            info.hitsCount = 0;
            // Two cancellations take the count from 0 to 1 to 2, and completion sets it to 2
            // directly. TryToActivate then finds that 2 is not below the limit and refuses for
            // good.
            info.shownCount = saturateShownCount ? kLimits[IndexOf(trigger)].maxShows : info.shownCount + 1;
        });
        if (Failed(result))
            return TraceFailure(tracer(), result,
                                "UpdateTriggerInfo(trigger, [&](auto& info) { info.hitsCount = 0; if "
                                "(saturateShownCount) info.shownCount = FeedbackMaxShows[trigger]; else "
                                "++info.shownCount; })");
        // Takes the same `now` that was stored above. When the schedule fires, at least 30 days
        // have passed by HasWaitedEnough too, so the event isn't wasted.
        ScheduleEndOfWait(now);
        ChangeActiveTrigger(Trigger::Undefined, "feedback show finished");
        return tuva::sOk;
    }

    // Replaces an existing schedule.
    void ScheduleEndOfWait(DateTime start) {
        const DateTime end(start.ticks() + kWaitBetweenRequests.count());
        // A failure is only traced. IncrementTrigger checks the pause itself, so a later use can
        // still activate a trigger without the schedule.
        std::ignore = TUVA_TRY(
            tracer(), Get<IScheduler>().Add(
                          Schedule(kWaitSchedule, kWaitScheduleName).NotBefore(end).MakePersistent()));
    }

    // Guarded by `generalLock_`:
    PersistentParam<VpnFeedbackTriggerInfoList> usage_{*this, {kSection, "TriggersUsageInfo"}};
    PersistentParam<DateTime> lastCompleted_{
        *this, {kSection, "LastFeedbackCompletedTime"}, DateTime::Invalid()};
    // Persistent, so an unanswered request survives a restart.
    PersistentParam<Trigger> activeTrigger_{*this, {kSection, "ActiveTrigger"}, Trigger::Undefined};
    bool isEnabled_ = false;
};

}  // namespace

extern const LogicRegistryRecord kVpnFeedbackController = LogicRegistryRecord::Of<VpnFeedbackController>();

}  // namespace bl::vpn_features
