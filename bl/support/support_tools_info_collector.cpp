// Runs support sessions: resumes them after a reboot, watches the troubleshooter, and tells it when the time
// is over.
#include <algorithm>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/error_reports/error_reports.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/url_template.h"
#include "session_traces.h"
#include "session_waiter.h"
#include "tuva/bool_text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/process.h"
#include "tuva/windows/sessions.h"

namespace bl::support {
namespace {

using namespace product_platform;
using namespace support_tools;
using enum TroubleshooterState;
using tuva::DateTime;
using tuva::result_t;
using tuva::security::PrincipalId;
using tuva::windows::AccessToken;
using tuva::windows::RevertToSelfScope;
using winapi::DWORD;

constexpr char kSection[] = "SupportTools";
// The waiter counts in milliseconds and DateTime in ticks; OnWaitTimedOut needs this to mix the
// two.
constexpr std::uint64_t kTicksPerMillisecond = DateTime::kPerSecond / 1000;
// An exit with one of these codes keeps the session stored, so that OnUiConnected can resume it.
// Any other code ends the session and clears its traces.
constexpr DWORD kRebootExitCodes[] = {3, 4, 0x40010004};
constexpr const char16_t* kHelpParameters[] = {
    u"Localization",    u"PiteSuffix",         u"RebrandingCode",    u"OsVersion",
    u"ApplicationType", u"ApplicationVersion", u"LocalProductHotfix"};

// The number is stored and read back after a restart, so renumbering would misread a pending
// session. The code here only tells NoSession from the rest.
enum class Status : std::uint32_t { NoSession = 0, WithRecording = 1, WithoutRecording = 2 };

// --- Trace texts and callers --------------------------------------------------------------------------

std::string NameOf(TroubleshooterState state) {
    // Indexed by the enum's value, so the order must match TroubleshooterState. A value past the
    // end, such as 7, gives "unknown (7)".
    constexpr const char* kNames[] = {"TroubleshooterNotRunning", "TroubleshooterRunning",
                                      "SessionInProgress"};
    const auto number = static_cast<std::uint32_t>(state);
    return number < std::size(kNames) ? kNames[number] : "unknown (" + std::to_string(number) + ")";
}

std::string TextOf(const SessionConfig& config) {
    using tuva::TrueOrFalse;
    return "SessionConfig: >>>>>>>\n\terrorScenario:\t" + std::to_string(config.errorScenario) +
           "\n\trecordingEnabled:\t" + TrueOrFalse(config.recordingEnabled) + "\n\tlowLevelTracesEnabled:\t" +
           TrueOrFalse(config.lowLevelTracesEnabled) + "\n\tuseGdiForRecording:\t" +
           TrueOrFalse(config.useGdiForRecording) + "\n\trunSyxAfterFinish:\t" +
           TrueOrFalse(config.runSyxAfterFinish);
}

tuva::string8_t TextOf(const PrincipalId& sid) {
    tuva::string8_t text;
    if (!sid.empty()) std::ignore = tuva::security::SidToString(sid, text);
    return text;
}

// Used inside traces, where a time that can't be converted must not throw: in OnWaitTimedOut that
// would end the waiter's thread before the troubleshooter is told. Such a time is shown as its raw
// ticks instead.
std::string LocalTimeOf(DateTime time) try {
    bool daylight = true;
    return std::string(tuva::datetime::FormatIso8601(tuva::datetime::UtcToLocalSystemTime(time, daylight)));
} catch (const tuva::datetime::TimeSystemError&) {
    return "invalid(" + std::to_string(time.ticks()) + ")";
}

// Call this before creating a RevertToSelfScope, because the scope takes the caller's identity off
// the thread and the token could no longer be opened.
AccessToken TakeCaller() {
    AccessToken caller;
    tuva::Check(OpenCurrentThreadToken(caller));
    return caller;
}

PrincipalId UserOf(const AccessToken& token) {
    PrincipalId sid;
    tuva::Check(token.GetUserSid(sid));
    return sid;
}

// `generalLock_` stays locked while a session starts or ends, even during calls to other components, so that
// this happens in one step.
class SupportToolsInfoCollector final
    : public Logic<SupportToolsInfoCollector,
                   Requires<error_reporting::IErrorReports, IParamResolver, pp::IUiSessionsProvider>,
                   Publishes<ISupportToolsInfoCollector,
                             tuva::EventSource<ISupportToolsInfoCollectorEventsSubscription>>,
                   Follows<IUiSessionEvents>, CreatedBy<IStartupDelayedEvent>, WithPipeline>,
      SessionWaiter::Listener {
public:
    static constexpr tuva::ClassId kClassId{0x8A52A664};
    static constexpr char kName[] = "SupportToolsInfoCollector";

    using Logic::Logic;
    // Does nothing if Shutdown has already closed the waiter. Otherwise the thread must end here,
    // since it calls back into this object.
    ~SupportToolsInfoCollector() override { EndWaiter(); }

    // Ends the waiter while the elapsed seconds can still be stored.
    void Shutdown() override {
        EndWaiter();
        Logic::Shutdown();
    }

    result_t StartSession(const SessionConfig& config) override;
    result_t StopSession() override;
    result_t StopSessionAndClearTraces() override;
    result_t ClearNetworkTraces() override;
    result_t GetTroubleshooterState(TroubleshooterState& state) override {
        std::scoped_lock lock(generalLock_);
        state = state_;
        return tuva::sOk;
    }
    result_t QueryStartupInfo(std::uint32_t processId, TroubleshooterStartupInfo& info) override;
    result_t ShowInitialScreen() override;

    result_t OnStartupDelayed() override;
    result_t OnUiConnected(const UiSessionInfo& session) override;
    result_t OnUiDisconnected(const UiSessionInfo&) override { return tuva::sOk; }

private:
    using Process = TroubleshootRunner::Process;

    void ResolveHelpParameters(TroubleshooterStartupInfo& info);
    void FireStateChanged(TroubleshooterState state);
    void OnTroubleshooterExit(const Process& process) override {
        // Moved off the waiter's thread because the handler may start a new wait, and Start joins
        // the old thread. Run directly, the thread would wait for itself forever.
        std::ignore = PushSequentialTask([this, process] { TroubleshootProcessExitCallback(process); });
    }
    DWORD OnWaitTimedOut(DWORD limit) override;
    void OnWaitFailed() override;
    void TroubleshootProcessExitCallback(const Process& process);
    void EndWaiter();

    // Guarded by `generalLock_`:
    bool HasSession() const { return status_.Get() != Status::NoSession; }
    // Looks at the process alone, so callers must check for a session first if one may exist.
    TroubleshooterState StateByProcess() const {
        return runner_.TroubleshooterExists() ? TroubleshooterRunning : TroubleshooterNotRunning;
    }
    void UpdateTroubleshooterState(TroubleshooterState state);
    OtherInstancesState CompareWithSessionsUser(const AccessToken& caller) const;
    result_t EndSession(bool clearTraces);
    result_t StopSessionInternal();
    bool LaunchFor(const AccessToken& user, const SessionConfig& config);
    void EnsureWatching();
    void StopWatching();
    void UpdateSecondsSinceStart();

    // Decides whether a session exists, even after a restart. StartSession writes it last and
    // StopSessionInternal resets it first.
    PersistentParam<Status> status_{*this, {kSection, "Status"}};
    // If it isn't zero, OnWaitTimedOut skips its comparison with the clock. It is only read here.
    PersistentParam<std::uint32_t> forceTimeout_{*this, {kSection, "ForceTimeout"}};
    // Seconds of the session that earlier waits have watched. The running wait is added when it
    // stops, and time with no wait running, as during a reboot, doesn't count.
    PersistentParam<std::uint32_t> secondsSinceStart_{*this, {kSection, "SecondsSinceStart"}};
    PersistentParam<DateTime> sessionStartTime_{*this, {kSection, "LastSessionStartTime"}};
    PersistentParam<PrincipalId> sessionUser_{*this, {kSection, "LastSessionUserId"}};
    // Needed to launch the troubleshooter again with the same settings after a reboot. It stays
    // stored when a session ends, so it is meaningful only while HasSession is true.
    PersistentParam<SessionConfig> config_{*this, {kSection, "SessionConfig"}};

    // The last state announced or about to be announced, kept so that subscribers hear only of
    // changes.
    TroubleshooterState state_ = TroubleshooterNotRunning;
    TroubleshootRunner runner_{tracer(), context().environment};
    const SessionTraces traces_{tracer(), *context().locator, context().environment.get()};
    SessionWaiter waiter_{tracer(), context().environment.get(), *this};
};

// --- State --------------------------------------------------------------------------------------------

result_t SupportToolsInfoCollector::OnStartupDelayed() {
    TUVA_TRACE(tracer(), 700) << "Initializing troubleshooter state";
    return Guarded([&] {
        {
            std::scoped_lock lock(generalLock_);
            // A stored session wins over the process check: after a reboot the state is
            // SessionInProgress although no troubleshooter runs yet. No event is fired for this
            // first state.
            state_ = HasSession() ? SessionInProgress : StateByProcess();
            TUVA_TRACE(tracer(), 700) << "Initial troubleshooting state is " << NameOf(state_);
        }
        // Some user interfaces may have connected before this logic existed.
        tuva::vector_t<UiSessionInfo> connected;
        tuva::Check(Get<pp::IUiSessionsProvider>().GetUiSessions(connected));
        // Called after the block above has released the lock, which OnUiConnected takes itself.
        // Results are ignored so that a failure for one user interface doesn't keep the next from
        // resuming the session. An interface handled twice does no harm, as the second call finds
        // the process and the running wait.
        for (const UiSessionInfo& ui : connected) std::ignore = OnUiConnected(ui);
    });
}

// Callers hold `generalLock_`, so the event goes out as a task instead of from here; a subscriber
// may call back into this object. The task carries its own copy of the state, so a later change
// doesn't alter what it reports.
void SupportToolsInfoCollector::UpdateTroubleshooterState(TroubleshooterState state) {
    if (std::exchange(state_, state) == state) return;
    TUVA_TRACE(tracer(), 700) << "New troubleshooter state is " << NameOf(state);
    std::ignore = PushSequentialTask([this, state] { FireStateChanged(state); });
}

void SupportToolsInfoCollector::FireStateChanged(TroubleshooterState state) {
    TUVA_TRACE(tracer(), 700) << "Firing troubleshooter state changed event, new state is " << NameOf(state);
    EventSource::Fire(&ISupportToolsInfoCollectorEvents::OnTroubleshooterStateChanged, state);
}

// --- Starting the troubleshooter ----------------------------------------------------------------------

result_t SupportToolsInfoCollector::ShowInitialScreen() {
    TUVA_TRACE(tracer(), 700) << "Troubleshooter initial screen launch requested";
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        const RevertToSelfScope asService;
        // The second test covers a troubleshooter that has exited while its exit callback hasn't
        // run yet.
        if (runner_.TroubleshooterExists() || waiter_.isWaiting()) {
            TUVA_TRACE(tracer(), 700) << "Troubleshooter is already running";
            return tuva::eAlreadyExists;
        }
        // The screen is started with the caller's token, so a call without an impersonated caller
        // ends here with eNotFound.
        tuva::Check(asService.caller() ? tuva::sOk : tuva::eNotFound);
        return TraceFailure(tracer(), runner_.ShowInitialScreen(asService.caller()),
                            "m_troubleshootRunner.ShowInitialScreen(securityContext)");
    });
}

result_t SupportToolsInfoCollector::QueryStartupInfo(std::uint32_t processId,
                                                     TroubleshooterStartupInfo& info) {
    TUVA_TRACE(tracer(), 700) << "Queried startup info from process with pid " << processId;
    return Guarded([&] {
        // The order matters: the token is taken while the thread still acts as the caller, and the
        // process queries then run as the service.
        AccessToken caller = TakeCaller();
        const RevertToSelfScope asService;
        const bool isSecond = runner_.IsAnotherInstanceRunning(processId);
        const result_t asked = tuva::windows::QueryProcessCreationTime(processId, info.sessionStartTime);
        if (Failed(asked)) {
            TUVA_TRACE(tracer(), 500) << "QueryProcessCreationTime failed with result " << asked
                                      << ", using current time as creation time instead";
            info.sessionStartTime = DateTime::Now();
        }
        ResolveHelpParameters(info);  // needs no lock

        std::scoped_lock lock(generalLock_);
        // A resumed session keeps its first start time, not the creation time of the process that
        // now carries it on.
        if (HasSession()) info.sessionStartTime = sessionStartTime_;
        if (isSecond) {
            TUVA_TRACE(tracer(), 700) << "Another troubleshooter instance is running";
        }
        // A second instance is reported first, even if the stored session belongs to another user
        // as well.
        info.otherInstances =
            isSecond ? OtherInstancesState::AnotherInstanceRunning : CompareWithSessionsUser(caller);
        // A session outranks everything. Without one, a second instance already proves that a
        // troubleshooter runs, so the runner is asked only when there is neither.
        const auto state = HasSession() ? SessionInProgress
                           : isSecond   ? TroubleshooterRunning
                                        : StateByProcess();
        TUVA_TRACE(tracer(), 700) << "Other instances state is "
                                  << static_cast<std::uint32_t>(info.otherInstances);
        // In a conflict the runner stays with the process it has, so the asking process doesn't
        // take over the watch.
        if (info.otherInstances == OtherInstancesState::NoConflict) {
            if (runner_.FindExistingProcess()) {
                EnsureWatching();
                if (!HasSession()) secondsSinceStart_ = 0;
            } else {
                TUVA_TRACE(tracer(), 300) << "Failed to attach runner to existing process";
            }
        }
        UpdateTroubleshooterState(state);
    });
}

OtherInstancesState SupportToolsInfoCollector::CompareWithSessionsUser(const AccessToken& caller) const {
    if (!HasSession()) {
        TUVA_TRACE(tracer(), 700) << "No other processes and no pending session";
        return OtherInstancesState::NoConflict;
    }
    // Compares user SIDs rather than tokens, so the same user may carry on after logging on again.
    const PrincipalId stored = sessionUser_, current = UserOf(caller);
    if (stored == current) {
        TUVA_TRACE(tracer(), 700) << "Has session that belongs to the same userId " << TextOf(current);
        return OtherInstancesState::NoConflict;
    }
    TUVA_TRACE(tracer(), 700) << "Has pending session that belongs to another user with sid "
                              << TextOf(stored) << ", current user sid is " << TextOf(current);
    return OtherInstancesState::PendingSessionOfAnotherUser;
}

void SupportToolsInfoCollector::ResolveHelpParameters(TroubleshooterStartupInfo& info) {
    // Replaces what the caller passed in. A parameter that can't be resolved is left out, so the
    // result may be shorter than kHelpParameters but keeps its order.
    info.helpParameters.clear();
    tuva::string16_t list;
    for (const char16_t* const name : kHelpParameters) {
        tuva::string16_t value;
        if (const result_t result = Get<IParamResolver>().ResolveParameter(name, value); Failed(result)) {
            TUVA_TRACE(tracer(), 500)
                << "Failed to resolve url parameter " << name << ", error is " << result;
            continue;
        }
        // Must come before the next line, which moves the value away. The list serves only the
        // trace.
        list.append(name).append(u":").append(value).append(u", ");
        info.helpParameters.emplace_back(name, std::move(value));
    }
    TUVA_TRACE(tracer(), 700) << "Resolved help params: " << list;
}

// Resumes a pending session when its user's interface appears, for example after a reboot. If the
// user differs or the launch fails, the stored session stays untouched and a later connection
// tries again.
result_t SupportToolsInfoCollector::OnUiConnected(const UiSessionInfo& session) {
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << "OnUiConnected";
        // Once the waiter is closed, a new troubleshooter could no longer be watched, so none is
        // launched during shutdown.
        if (!HasSession() || waiter_.isClosed()) return;
        const RevertToSelfScope asService;  // the thread may impersonate the user interface's user
        AccessToken user;
        tuva::Check(GetSessionUserToken(WindowsSessionOf(session.guiId), user));
        const PrincipalId stored = sessionUser_, current = UserOf(user);
        if (stored != current) {
            TUVA_TRACE(tracer(), 700) << "Not resuming recording session because initial user SID is "
                                      << TextOf(stored) << ", but current user SID is " << TextOf(current);
            return;
        }
        const SessionConfig config = config_;
        TUVA_TRACE(tracer(), 700) << "isScreenRecordingEnabled == " << config.recordingEnabled;
        TUVA_TRACE(tracer(), 700) << "Try to find existing troubleshoot process...";
        // The troubleshooter may have outlived a restart of the service; a second one must not be
        // launched then.
        if (!runner_.FindExistingProcess()) {
            TUVA_TRACE(tracer(), 700) << "Existing troubleshoot process not found";
            TUVA_TRACE(tracer(), 700) << "Starting new troubleshooter process for userId " << TextOf(current);
            if (!LaunchFor(user, config)) return;
        }
        EnsureWatching();
    });
}

// Tries the user's own token first and an administrator token only after eAccessDenied. Failures
// on the way return false, but a failed elevated launch leaves through Check, so callers need a
// Guarded around this.
bool SupportToolsInfoCollector::LaunchFor(const AccessToken& user, const SessionConfig& config) {
    const result_t result = runner_.StartTroubleshooter(config, user);
    if (Succeeded(result)) return true;
    if (result != tuva::eAccessDenied) {
        TUVA_TRACE(tracer(), 300) << "Troubleshoot process launch failed, error - " << result;
        return false;
    }
    TUVA_TRACE(tracer(), 700) << "Trying to launch troubleshoot with elevation";
    AccessToken elevated;
    if (!GetAdministratorToken(tracer(), user, elevated)) {
        TUVA_TRACE(tracer(), 300) << "Context elevation failed";
        return false;
    }
    tuva::Check(runner_.StartTroubleshooter(config, elevated));
    return true;
}

// --- Sessions -----------------------------------------------------------------------------------------

result_t SupportToolsInfoCollector::StartSession(const SessionConfig& config) try {
    std::scoped_lock lock(generalLock_);
    TUVA_TRACE(tracer(), 700) << "Starting session with config " << TextOf(config);
    if (HasSession()) {
        TUVA_TRACE(tracer(), 500) << "Session already in progress";
        return tuva::eAlreadyExists;
    }
    AccessToken caller = TakeCaller();
    const RevertToSelfScope asService;
    // The troubleshooter must be running already; a session attaches to it and never launches it
    // here.
    if (!runner_.FindExistingProcess()) {
        TUVA_TRACE(tracer(), 300) << "Existing troubleshoot process was not found";
        return tuva::eInvalidState;
    }
    if (!traces_.HasEnoughFreeSpace()) {
        TUVA_TRACE(tracer(), 700) << "Insufficient free disk space to start support session";
        // This code stands for too little disk space here, not memory.
        return tuva::eOutOfMemory;
    }
    TUVA_TRACE(tracer(), 700) << "Resetting persistent data as new session is being started...";
    sessionStartTime_ = DateTime::Now();
    sessionUser_ = UserOf(caller);
    secondsSinceStart_ = 0;
    // The wait may have begun before the session. If the troubleshooter was open for 600 seconds,
    // those must not be added to the session's time.
    waiter_.RestartClock();
    TUVA_TRACE(tracer(), 700) << "Resetting done";
    config_ = config;

    if (const result_t result = traces_.EnableTraces(config); Failed(result)) return result;
    // A running wait has an older limit, so it is told to begin a full one. Otherwise
    // EnsureWatching starts a wait, which gets the full time because the stored seconds are 0.
    if (waiter_.isWaiting()) waiter_.CountAnew();
    EnsureWatching();
    status_ = config.recordingEnabled ? Status::WithRecording : Status::WithoutRecording;
    UpdateTroubleshooterState(SessionInProgress);
    return tuva::sOk;
} catch (...) {
    const result_t result = tuva::handle_current_exception(tracer());
    TUVA_TRACE(tracer(), 300) << "StartSession failed with result: " << result;
    return result;
}

result_t SupportToolsInfoCollector::StopSession() {
    TUVA_TRACE(tracer(), 700) << "Stop session requested";
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        const RevertToSelfScope asService;
        const result_t result = EndSession(false);
        // Updated even if there was no session to stop, unlike in StopSessionAndClearTraces, which
        // leaves the state alone on failure.
        UpdateTroubleshooterState(StateByProcess());
        return result;
    });
}

result_t SupportToolsInfoCollector::StopSessionAndClearTraces() {
    TUVA_TRACE(tracer(), 700) << "Stop session and clear traces requested";
    return Guarded([&] {
        std::scoped_lock lock(generalLock_);
        const RevertToSelfScope asService;
        const result_t result = EndSession(true);
        if (Succeeded(result)) UpdateTroubleshooterState(StateByProcess());
        return result;
    });
}

result_t SupportToolsInfoCollector::EndSession(bool clearTraces) {
    // Copied first, because StopSessionInternal resets it and ClearTraces needs it to know which
    // files belong to the session.
    const DateTime since = sessionStartTime_;
    const result_t result = StopSessionInternal();
    // Runs even without a session, so traces left on by a failed start go off too. It comes before
    // the clearing so that the traces are off when their files are removed.
    traces_.DisableTraces();
    if (clearTraces && Succeeded(result)) traces_.ClearTraces(since);
    return result;
}

// Clears the stored session but leaves the wait running, since the troubleshooter may still be
// open. OnWaitTimedOut then sees no session and just waits on.
result_t SupportToolsInfoCollector::StopSessionInternal() {
    if (!HasSession()) {
        TUVA_TRACE(tracer(), 500) << "No session to stop";
        return tuva::eNotFound;
    }
    TUVA_TRACE(tracer(), 700) << "Stopping session";
    status_ = Status::NoSession;
    secondsSinceStart_ = 0;
    sessionStartTime_ = DateTime();
    sessionUser_ = PrincipalId();
    // The event stays set until it is reset, so without this the next session would look timed out
    // from its start.
    std::ignore = TUVA_TRY(tracer(), waiter_.TakeTimeoutBack());
    return tuva::sOk;
}

result_t SupportToolsInfoCollector::ClearNetworkTraces() {
    TUVA_TRACE(tracer(), 700) << "Clear network traces requested";
    return Guarded([&] {
        const RevertToSelfScope asService;
        // Asked before taking the lock, which this check doesn't need. Having nothing to clear
        // counts as success.
        if (!traces_.MayClearNetworkTraces()) return tuva::sOk;
        std::scoped_lock lock(generalLock_);
        // The lock is held during the deletion, so no session can start and write new traces
        // meanwhile.
        if (!HasSession()) return traces_.ClearNetworkTraces();
        TUVA_TRACE(tracer(), 300) << "Can't delete network traces while session is in progress";
        return tuva::eNotReady;
    });
}

// --- Watching -----------------------------------------------------------------------------------------

void SupportToolsInfoCollector::EnsureWatching() {
    if (waiter_.isClosed()) return;
    if (waiter_.isWaiting()) {
        TUVA_TRACE(tracer(), 700) << "Watching is already in progress";
        return;
    }
    TUVA_TRACE(tracer(), 700) << "Initializing callbacks...";
    // Passes the time left. With 40,000 seconds used, 43,200 - 40,000 gives 3,200 seconds, or
    // 3,200,000 ms. With 50,000 stored, min caps it at 43,200 and the wait times out at once;
    // without the cap the unsigned subtraction would wrap to a huge number.
    waiter_.Start(runner_.process(),
                  (kSessionSeconds - std::min(secondsSinceStart_.Get(), kSessionSeconds)) * 1000);
    TUVA_TRACE(tracer(), 700) << "Waiter thread for troubleshoot executable has been initialized";
}

void SupportToolsInfoCollector::OnWaitFailed() {
    std::scoped_lock lock(generalLock_);
    // Safe on the waiter's own thread only because it signals and doesn't join.
    StopWatching();  // so that a later call can watch again
}

DWORD SupportToolsInfoCollector::OnWaitTimedOut(DWORD limit) {
    std::scoped_lock lock(generalLock_);
    // The signal is still set, so the next wait returns at once and Wait takes over the full
    // limit.
    if (waiter_.IsToCountAnew()) return kSessionMilliseconds;  // a session started before the lock was free
    if (!HasSession()) {
        TUVA_TRACE(tracer(), 700) << "Wait timeout was reached, but no session in progress. Continue waiting";
        return kSessionMilliseconds;
    }
    // A session begun at 10:00 with the full limit of 43,200,000 ms ends at 22:00. After a resume
    // with 3,200,000 ms left, the sum is only 53 minutes past the first start and normally long
    // gone, so the time waited decides.
    const DateTime threshold(sessionStartTime_.Get().ticks() + limit * kTicksPerMillisecond);
    const DateTime now = DateTime::Now();
    // The clock can lag behind the wait, for instance if it was set back. With 0.4 ms missing, the
    // division gives 0 and is raised to 1. With 60 days missing, 5,184,000,000 ms is cut to
    // INFINITE - 1, as it would not fit a DWORD.
    if (now < threshold && forceTimeout_ == 0u) {
        // Wait at least 1 ms, instead of spinning for the last fraction.
        const auto next = static_cast<DWORD>(std::clamp<std::uint64_t>(
            (threshold.ticks() - now.ticks()) / kTicksPerMillisecond, 1, winapi::INFINITE - 1));
        TUVA_TRACE(tracer(), 700) << "Timeout was reached, but current time is " << LocalTimeOf(now)
                                  << ", and session threshold time is " << LocalTimeOf(threshold)
                                  << ". Continue waiting for next " << next << " milliseconds";
        return next;
    }
    TUVA_TRACE(tracer(), 700) << "Timeout has just exceeded, " << LocalTimeOf(threshold)
                              << " threshold time was reached.Setting timeout event for troubleshoot.exe...";
    std::ignore = TUVA_TRY(tracer(), waiter_.TellTimeout());
    // The troubleshooter is told once. From here only its exit, a stop or a new session wakes the
    // thread.
    return winapi::INFINITE;
}

void SupportToolsInfoCollector::TroubleshootProcessExitCallback(const Process& process) {
    std::unique_lock lock(generalLock_);
    // Stays 0 if the code can't be read. As 0 isn't among kRebootExitCodes, the session then ends
    // as after a normal exit.
    DWORD exitCode = 0;
    const winapi::BOOL rc = winapi::GetExitCodeProcess(process->get(), &exitCode);
    TUVA_TRACE(tracer(), 700) << "TroubleshootProcessExitCallback has just been triggered. rc == " << rc
                              << ", exitCode == " << exitCode;
    // Comes before the decision below, while the session still exists, so that the seconds watched
    // are stored for a session that goes on after a reboot. It also lets EnsureWatching start a
    // new wait.
    StopWatching();
    // The user may have started another troubleshooter, which now has the session.
    if (winapi::WaitForSingleObject(runner_.process()->get(), 0) == winapi::WAIT_TIMEOUT)
        return EnsureWatching();
    if (HasSession() && std::ranges::count(kRebootExitCodes, exitCode) != 0) {
        TUVA_TRACE(tracer(), 700) << "Troubleshooter stopped due to reboot. Session will be continued";
    } else if (HasSession()) {
        std::ignore = EndSession(true);
    }
    const TroubleshooterState state = HasSession() ? SessionInProgress : TroubleshooterNotRunning;
    // Doesn't use UpdateTroubleshooterState, because this already runs as a task and can fire
    // directly once the lock is released.
    if (std::exchange(state_, state) == state) return;
    lock.unlock();
    FireStateChanged(state);
}

void SupportToolsInfoCollector::StopWatching() {
    TUVA_TRACE(tracer(), 700) << "Stopping watching...";
    // Stop comes first in the condition, so the wait ends with or without a session. It returns
    // true only once per wait, which keeps the same seconds from being added twice.
    if (waiter_.Stop() && HasSession()) std::ignore = Guarded([&] { UpdateSecondsSinceStart(); });
}

// Adds the time of the wait just stopped: 40,000 stored and 1,200 watched give 41,200, so the next
// wait gets 2,000 seconds. The clock isn't restarted here; the next Start does that.
void SupportToolsInfoCollector::UpdateSecondsSinceStart() {
    const std::uint32_t stored = secondsSinceStart_;
    const std::uint32_t elapsed = waiter_.SecondsSpent();
    TUVA_TRACE(tracer(), 700) << "UpdateSecondsSinceStart";
    TUVA_TRACE(tracer(), 700) << "m_secondsSinceStart == " << stored;
    TUVA_TRACE(tracer(), 700) << "currentDurationOfSession == " << elapsed << " seconds";
    TUVA_TRACE(tracer(), 700) << "newDurationOfSession == " << stored + elapsed << " seconds";
    tuva::Check(secondsSinceStart_.Set(stored + elapsed));
}

void SupportToolsInfoCollector::EndWaiter() {
    {
        std::scoped_lock lock(generalLock_);
        // Closing under the lock makes EnsureWatching refuse later calls, so no new thread can
        // start after the join. A second call returns here.
        if (!waiter_.Close()) return;
        StopWatching();
    }
    waiter_.Join();  // without the lock, which its thread may need
}

}  // namespace

// A const at namespace scope is private to its file by default; extern makes it visible to the
// linker. The class itself is in the unnamed namespace, so other files reach it through this
// record.
extern const LogicRegistryRecord kSupportToolsInfoCollector =
    LogicRegistryRecord::Of<SupportToolsInfoCollector>();

}  // namespace bl::support
