// Shows promotions of the product rarely, and at most three times each.
#include "bl/vpn_features/promotions.h"

#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/notifications/questions.h"
#include "bl/partner/bundle_info.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/vpn_connection.h"
#include "tuva/datetime_text.h"
#include "tuva/expect.h"
#include "tuva/host/sessions.h"
#include "tuva/host/system_info.h"
#include "tuva/windows/environment.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::DateTime;
using tuva::result_t;
using Duration = Schedule::Duration;

// The numbers are stored through `lastShown_`, so renumbering would change the meaning of values
// already saved.
enum class Promotion : std::uint32_t { IpProtection = 0, OtherDevicesInstallation = 1 };

constexpr std::uint32_t kSchedule = 0xCF7389ED;
constexpr char kScheduleName[] = "PromotionNotificationsSchedule";
constexpr char16_t kResolver[] = u"PromotionRequestResolver";

constexpr std::chrono::days kMinimumInstallationAge{30};
// Delay of the first scheduled run, counted from the startup that creates the schedule.
constexpr std::chrono::days kBeforeFirst{30};
// Used twice: as the wait before a different promotion, and as the repeat period of the schedule.
constexpr std::chrono::days kBeforeAnother{15};
// Applies if the promotion shown last would be shown again, for example when the other one has
// used up its shows.
constexpr std::chrono::days kBeforeSame{30};
constexpr std::chrono::minutes kQuietAfterLogon{30};
constexpr std::uint32_t kMaxShows = 3;  // for each promotion

constexpr std::uint32_t kMarloBundle = 22;

// Relies on there being exactly two promotions; Choose() uses it to alternate between them.
constexpr Promotion OtherThan(Promotion promotion) {
    using enum Promotion;
    return promotion == IpProtection ? OtherDevicesInstallation : IpProtection;
}
constexpr const char* NameOf(Promotion promotion) {
    return promotion == Promotion::IpProtection ? "IpProtection" : "OtherDevicesInstallation";
}

// Returns zero for a time in the future.
Duration Since(DateTime time) {
    const DateTime now = DateTime::Now();
    // Callers compare the result with a minimum, so a time in the future counts as too recent, and
    // nothing is shown.
    return now > time ? Duration(now.ticks() - time.ticks()) : Duration::zero();
}

// `TryToShow` holds `generalLock_` even while it calls other components. Otherwise two events could send two
// promotions, or an immediate answer could arrive before its request is stored.
class PromotionNotifications final
    : public Logic<
          PromotionNotifications,
          Requires<IScheduler, IVpnConnectionController, IVpnReadinessStateProvider, IVpnBundleInfoProvider>,
          Uses<IModernAlertsSink, tuva::ISystemInfoProvider>,
          Follows<IVpnReadinessStateProviderEvents, tuva::ISessionChangeEvent>,
          CreatedBy<IStartupEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xCF138FA5};
    static constexpr char kName[] = "PromotionNotifications";

    using Logic::Logic;

    result_t OnStartup(bool) override {
        return Guarded([&] {
            if (IsSuppressed()) {
                TUVA_TRACE(tracer(), 700)
                    << "Vesp installed in bundle with Marlopc - do not show promotion notifications";
                return;
            }
            // The schedule is persistent and survives a restart. Creating it again at each startup
            // would push the first run 30 days ahead every time, and it might never come.
            if (!Get<IScheduler>().Exists(kSchedule) && !AreAllShown()) Reschedule(kBeforeFirst);
        });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        if (id != kSchedule) return tuva::sOk;
        return Guarded([&] {
            const std::optional<Duration> sinceLogon = TimeSinceLogon();
            if (!sinceLogon) {
                // Nobody is logged on to see a promotion. The flag lets the next logon make up for
                // this run, see OnSessionChange().
                scheduleIsMissed_ = true;
                return;
            }
            PushTask([this, sinceLogon = *sinceLogon] {
                // With a quiet time of 30 minutes and a logon 10 minutes ago, the run is put off
                // by 20 minutes. TryToShow() measures the time again through Choose().
                if (sinceLogon >= quietAfterLogon_) return TryToShow();
                Reschedule(quietAfterLogon_ - sinceLogon);
            });
        });
    }

    result_t OnReadinessStateChanged(VpnReadinessState state) override {
        return Guarded([&] {
            // A second way to a promotion, independent of the schedule. It can come at any moment,
            // so the age, wait and count limits are checked in Choose() and not by the callers.
            if (state == VpnReadinessState::Ready) TryToShow();
        });
    }

    result_t OnSessionChange(std::uint8_t code, std::uint64_t) override {
        return Guarded([&] {
            // A logon matters just after a missed run. Reschedule() clears the flag, so later
            // logons don't keep moving the schedule.
            if (code != tuva::kSessionLogon || !scheduleIsMissed_) return;
            TUVA_TRACE(tracer(), 700) << "User session logon and schedule is missed";
            Reschedule(quietAfterLogon_);
        });
    }

private:
    class Callback final : public tuva::Implements<IActionRequestCallback> {
    public:
        // The payload's type tells the receiver which promotion is meant. It lives in the
        // callback, so OnCompleted() can still name it in a trace.
        Callback(std::weak_ptr<LogicBase> owner, Promotion promotion)
            : payload(promotion == Promotion::IpProtection ? tuva::any_struct_t(IpProtectionPromotion())
                                                           : tuva::any_struct_t(OtherDevicesPromotion())),
              owner_(std::move(owner)) {}

        result_t OnRequestCompleted(result_t result, const tuva::any_struct_t&) override {
            // The cast is valid because Show() creates the callbacks with a pointer to this class.
            // If the logic is already gone, lock() gives null and the answer is dropped.
            if (const auto owner = std::static_pointer_cast<PromotionNotifications>(owner_.lock()))
                owner->OnCompleted(*this, result);
            return tuva::sOk;
        }

        tuva::any_struct_t payload;

    private:
        // Weak, so that a request the user leaves open doesn't keep the logic alive.
        const std::weak_ptr<LogicBase> owner_;
    };

    bool IsSuppressed() {
        std::uint32_t type = kUnknownBundleType;
        // Promotions are suppressed for this one bundle type. If the type can't be read, they stay
        // allowed.
        return Get<IVpnBundleInfoProvider>().GetBundleProductType(type) == tuva::sOk && type == kMarloBundle;
    }

    // Returns a reference, because Show() also writes the new count through it.
    PersistentParam<std::uint32_t>& ShowCountOf(Promotion promotion) {
        return promotion == Promotion::IpProtection ? ipProtectionShows_ : otherDevicesShows_;
    }
    // Treats unknown stored numbers as OtherDevicesInstallation.
    Promotion LastShown() const {
        using enum Promotion;
        return lastShown_ == IpProtection ? IpProtection : OtherDevicesInstallation;
    }
    bool AreAllShown() const { return ipProtectionShows_ >= kMaxShows && otherDevicesShows_ >= kMaxShows; }

    // --- Schedule

    void Unschedule() {
        const result_t rc = Get<IScheduler>().Remove(kSchedule);
        TUVA_TRACE(tracer(), 700) << "Delete schedule notification: rc = " << rc;
    }

    // Replaces the schedule instead of adding a second one, so the old entry with the same ID is
    // removed first. With kBeforeAnother the next run comes in 15 days at the earliest and repeats
    // every 15 days after that. `delay` is in the ticks of DateTime, hence the plain addition.
    void Reschedule(Duration delay) {
        Unschedule();
        const result_t rc =
            Get<IScheduler>().Add(Schedule(kSchedule, kScheduleName)
                                      .NotBefore(DateTime(DateTime::Now().ticks() + delay.count()))
                                      .RepeatEverySeconds(kBeforeAnother)
                                      .MakePersistent());
        scheduleIsMissed_ = false;
        TUVA_TRACE(tracer(), 700) << "Reschedule notification: rc = " << rc;
    }

    // Returns the time since the latest logon, or nothing if no active session is found.
    std::optional<Duration> TimeSinceLogon() {
        auto* const system = Find<tuva::ISystemInfoProvider>();
        tuva::vector_t<tuva::ActiveSessionInfo> sessions;
        if (!TUVA_EXPECT(tracer(), system != nullptr) ||
            Failed(TUVA_TRY(tracer(), system->GetActiveSessions(sessions))))
            return std::nullopt;
        // The default value stands for "no active session" and is earlier than real logons.
        // Sessions active since 9:00 and 11:00 give 11:00, so the quiet time runs from the latest
        // logon.
        DateTime logon;
        for (const tuva::ActiveSessionInfo& session : sessions)
            if (session.active) logon = std::max(logon, session.logonTime);
        if (logon == DateTime()) {
            TUVA_TRACE(tracer(), 500) << "Active user sessions not found";
            return std::nullopt;
        }
        TUVA_TRACE(tracer(), 700) << "User logon local time is " << tuva::FormatDateTime(logon);
        return Since(logon);
    }

    // --- Showing a promotion

    void TryToShow() {
        std::scoped_lock lock(generalLock_);
        // Suppression is checked again because the check at startup just prevents a new schedule.
        // A schedule stored earlier or a readiness event still leads here.
        if (IsStopping() || IsSuppressed()) return;
        const std::optional<Promotion> promotion = Choose();
        if (!promotion) return;
        // Withdraws the open request after a replacement has been chosen, so that an unanswered
        // promotion stays available until then. It must come before Show(), which overwrites
        // `pending_`.
        RevokePending();
        Show(*promotion);
        // Ends the schedule once both promotions have reached three shows. Otherwise the next run
        // is in 15 days, also if the request wasn't accepted.
        if (AreAllShown()) return Unschedule();
        Reschedule(kBeforeAnother);
    }

    std::optional<Promotion> Choose() {
        // Also holds back promotions if the installation time is unknown, because GetInstallTime()
        // then returns the present and the age is about zero.
        if (Since(GetInstallTime()) < kMinimumInstallationAge) return std::nullopt;
        const std::optional<Duration> sinceLogon = TimeSinceLogon();
        if (!sinceLogon || *sinceLogon < quietAfterLogon_) return std::nullopt;

        const Promotion last = LastShown();
        // Tries the promotion that wasn't shown last and falls back to the same one. After
        // IpProtection, OtherDevicesInstallation is tried first; if that has had its three shows,
        // IpProtection may follow after the longer wait.
        for (const Promotion promotion : {OtherThan(last), last})
            if (CanShow(promotion)) return promotion;
        return std::nullopt;
    }

    DateTime GetInstallTime() {
        const DateTime time = tuva::GetInstallTime(context().environment.get());
        return tuva::Expect(tracer(), time.IsValid(), "!installDate.empty()") ? time : DateTime::Now();
    }

    bool CanShow(Promotion promotion) {
        VpnReadinessState readiness{};
        tuva::Check(Get<IVpnReadinessStateProvider>().GetState(readiness));
        if (readiness != VpnReadinessState::Ready) return false;
        if (promotion == Promotion::IpProtection) {
            ConnectionInfo connection;
            tuva::Check(Get<IVpnConnectionController>().GetConnectionInfo(connection));
            // IpProtection isn't offered while the VPN is connected. Choose() may still pick the
            // other promotion then.
            if (IsConnected(connection.state)) return false;
        }
        return ShowCountOf(promotion) < kMaxShows && HasWaited(promotion);
    }

    bool HasWaited(Promotion promotion) {
        DateTime last = lastShownTime_;
        // Invalid means that nothing has been shown yet, so there is nothing to wait for.
        if (!last.IsValid()) return true;
        // Moves a stored time from the future to the present and saves it, so the wait starts
        // over. Otherwise Since() would give zero until the clock reached that time, which could
        // block promotions for years.
        if (last > DateTime::Now()) lastShownTime_ = last = DateTime::Now();  // the clock was ahead
        // If IpProtection was shown 20 days ago, the other promotion may come, as 15 days have
        // passed, but IpProtection may not before day 30.
        return Since(last) >= (promotion == LastShown() ? kBeforeSame : kBeforeAnother);
    }

    void Show(Promotion promotion) {
        TUVA_TRACE(tracer(), 700) << "Push " << NameOf(promotion) << " notification";
        const auto callback = tuva::Make<Callback>(GetWeakSelf(), promotion);
        tuva::InterfacePtr<IActionRequest> request;
        const result_t rc = Get<IModernAlertsSink>().ResolveAsync({kResolver, kResolver}, callback->payload,
                                                                  callback.get(), request);
        TUVA_TRACE(tracer(), 700) << "Async request " << (rc == tuva::sOk ? "successfully" : "can't be")
                                  << " charged: rc = " << rc;
        // A request that wasn't accepted changes no stored value, so it uses up none of the three
        // shows and starts no wait.
        if (rc != tuva::sOk) return;
        // Counted as shown once the request is accepted, whatever the user does with it. A
        // promotion that is ignored or revoked counts as well.
        lastShown_ = promotion;
        lastShownTime_ = DateTime::Now();
        ShowCountOf(promotion) = ShowCountOf(promotion) + 1;
        pending_ = {callback.get(), std::move(request)};
    }

    void RevokePending() {
        if (!pending_.request) return;
        // The exchange empties `pending_` before Revoke() is called, while the temporary keeps the
        // request alive until the call returns.
        const result_t rc = std::exchange(pending_, {}).request->Revoke();
        TUVA_TRACE(tracer(), 700) << "Request revoked with rc = " << rc;
    }

    void OnCompleted(const Callback& callback, result_t result) {
        std::unique_lock lock(generalLock_);
        // The end of an older request must not clear the latest one.
        if (pending_.callback == &callback) pending_ = {};
        lock.unlock();
        // The outcome is just traced. Counts and times were already stored by Show(), so refusing
        // a promotion doesn't bring the next one sooner.
        if (result == tuva::sOk) {
            TUVA_TRACE(tracer(), 700) << "User handle promotion request";
        } else {
            TUVA_TRACE(tracer(), 700) << "Request " << static_cast<std::uint32_t>(callback.payload.GetSerId())
                                      << " doesn't processed with rc = " << result;
        }
    }

    // Read once, when the logic is created. A value of 0 makes the quiet time zero, so any time
    // since logon is long enough, but an active session is still needed.
    const Duration quietAfterLogon_ =
        tuva::GetEnvironmentValue(context().environment.get(),
                                  "ShouldPostponePromoteNotificationsAfterUserLogon", 1) != 0
            ? kQuietAfterLogon
            : kQuietAfterLogon.zero();

    // With this default, Choose() tries IpProtection first on a new installation.
    PersistentParam<Promotion> lastShown_{*this, "LastShownNotification",
                                          Promotion::OtherDevicesInstallation};
    PersistentParam<DateTime> lastShownTime_{*this, "LastShownTime", DateTime::Invalid()};
    PersistentParam<std::uint32_t> ipProtectionShows_{*this, "IpProtectionShowCount"};
    PersistentParam<std::uint32_t> otherDevicesShows_{*this, "OtherDevicesInstallationShowCount"};
    // Stored, so that a run missed before a restart is still made up for at the next logon.
    PersistentParam<bool> scheduleIsMissed_{*this, "ScheduleIsMissed"};

    // The latest request while it is open, guarded by `generalLock_`. The request owns its callback.
    struct {
        const Callback* callback = nullptr;
        tuva::InterfacePtr<IActionRequest> request;
    } pending_;
};

}  // namespace

extern const LogicRegistryRecord kPromotionNotifications = LogicRegistryRecord::Of<PromotionNotifications>();

}  // namespace bl::vpn_features
