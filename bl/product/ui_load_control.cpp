/*
 * Holds back the ready-boot event and the GUI-ready events until a wait after the last logon is
 * over. Install, migration, upgrade or startup begins the wait once, counting from the newest
 * active session. A later logon begins it anew, and the timer or the logoff of the awaited session
 * ends it through FireReady. GUIs that connect meanwhile queue in postponedGuis_ and are announced
 * after the ready event. Separately, the GUIs of one session share an instance guard from
 * connection to disconnection. The lock protects the queue, the guards and the wait state, and
 * isn't held while events are fired.
 */
#include "bl/product/ui_load_control.h"

#include <algorithm>
#include <optional>

#include "bl/core/init_mode.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/product/remote_api.h"
#include "instance_guard.h"
#include "tuva/host/sessions.h"
#include "tuva/host/system_info.h"
#include "tuva/windows/process.h"

namespace bl::product {
namespace {

using namespace product_platform;
using tuva::result_t;

using ReadyBootSource = tuva::EventSource<IReadyBootCompletedEventsSubscription>;

class UiLoadControl final
    : public Logic<UiLoadControl, Requires<IBl, IOstRemoteApi>, Uses<tuva::ITimer, tuva::ISystemInfoProvider>,
                   Publishes<IUiLoadControl, ReadyBootSource>,
                   Answers<IUiLoadControlSettings, tuva::IRunnable>, Listens<tuva::ISessionChangeEvent>,
                   CreatedBy<IPostInstallEvent, IPostMigrateEvent, IPostOsUpgradeEvent, IStartupEvent,
                             IGoingToStopEvent>,
                   Fires<IGuiReadyEvent, IGuiDisconnectedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xAE3DD5CF};
    static constexpr char kName[] = "UiLoadControl";

    explicit UiLoadControl(Context context) : Logic(std::move(context)) {
        tuva::Check(Logic::Subscribe<tuva::ISessionChangeEvent>());
        AddConnection(ListenToGuis(
            GetWeakSelf(), [this] { return &Get<IOstRemoteApi>(); },
            [this](std::uint32_t pid, bool connected) {
                connected ? OnConnected(pid) : OnDisconnected(pid);
            }));
    }

    // Not a pure query: in init mode it sets ready_, which ends the postponing until a logon
    // starts a new wait. OnConnected calls it with generalLock_ already held, so the mutex has to
    // be recursive.
    bool IsGuiEventsPostponed() override {
        std::scoped_lock lock(generalLock_);
        if (!ready_ && Get<IBl>().IsInitMode()) ready_ = true;
        return !ready_;
    }
    // A timer already running isn't changed, the new value counts from the next wait.
    std::uint32_t SetGuiWaitTimeout(std::uint32_t seconds) override { return guiWaitTimeout_ = seconds; }

    result_t OnPostInstall(InstallReason) override { return InitializeOnce(); }
    result_t OnPostMigrate() override { return InitializeOnce(); }
    result_t OnPostOsUpgrade() override { return InitializeOnce(); }
    result_t OnStartup(bool) override {
        return Guarded([&] { PushTask([this] { std::ignore = InitializeOnce(); }); });
    }
    result_t OnGoingToStop() override {
        return Guarded([&] { return Get<tuva::ITimer>().CancelAndWait(this); });
    }
    // A logon during the stop may have set the timer, which keeps a reference to the logic.
    void Shutdown() override { std::ignore = OnGoingToStop(); }

    result_t OnSessionChange(std::uint8_t code, std::uint64_t session) override {
        // The outcome is dropped, so the host gets sOk even if handling the session failed.
        std::ignore = Guarded([&] {
            if (code == tuva::kSessionLogon) OnLogon(session);
            if (code == tuva::kSessionLogoff) OnLogoff(session);
        });
        return tuva::sOk;
    }

    int Run() override { return FireReady(), 0; }  // called by the timer

private:
    // --- Waiting

    result_t InitializeOnce() {
        return Guarded([&] {
            // An exception that leaves call_once would keep the flag unset and let the next call
            // start over. The inner guards prevent that. If the sessions can't be read, waits
            // stays false and readiness is announced at once.
            std::call_once(initOnce_, [&] {
                TUVA_TRACE(tracer(), 700) << "Initialize";
                bool waits = false;
                std::ignore = Guarded([&] { waits = WaitAfterLastLogon(); });
                if (!waits) std::ignore = Guarded([&] { FireReady(); });
            });
        });
    }

    // Returns false if there is nothing to wait for.
    bool WaitAfterLastLogon() {
        tuva::vector_t<tuva::ActiveSessionInfo> sessions;
        tuva::Check(Get<tuva::ISystemInfoProvider>().GetActiveSessions(sessions));
        // Also keeps the search for the maximum below from running on an empty range, which is
        // undefined.
        if (sessions.empty()) return false;
        const tuva::DateTime logon =
            std::ranges::max(sessions, {}, &tuva::ActiveSessionInfo::logonTime).logonTime;
        // Made signed before the division, so a logon time ahead of the clock gives a negative
        // uptime, which then counts as 0. With a timeout of 90, a logon 30 seconds ago leaves 60
        // to wait, and one 90 seconds ago leaves none.
        std::int64_t uptime = static_cast<std::int64_t>(tuva::DateTime::Now().ticks() - logon.ticks()) /
                              std::int64_t{tuva::DateTime::kPerSecond};
        TUVA_TRACE(tracer(), 700) << "Uptime from last session logon is " << uptime << " second(s)";
        if (uptime < 0) {
            TUVA_TRACE(tracer(), 700) << "System time change detected";
            uptime = 0;
        }
        // Read once, because another thread may change the atomic. A smaller value between the
        // comparison and the subtraction would make the unsigned result wrap.
        const std::uint32_t timeout = guiWaitTimeout_;
        if (uptime >= timeout) return false;
        PostponeReady(timeout - static_cast<std::uint32_t>(uptime));
        return true;
    }

    void OnLogon(std::uint64_t session) {
        TUVA_TRACE(tracer(), 700) << "Session " << session << " logon";
        const result_t waits = Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // The newest logon takes over the wait. If session 2 logs on and then session 3, the
            // timer is set again in full and only the logoff of 3 ends the wait early. A repeated
            // logon of the same session changes nothing.
            const auto before = std::exchange(awaitedSession_, session);
            if (before == session) return;
            if (!before && !Get<IBl>().IsInitMode()) {
                TUVA_TRACE(tracer(), 700) << "Postpone on gui connected events";
                ready_ = false;
            }
            PostponeReady(guiWaitTimeout_);
        });
        // Without a timer nothing would end the wait and the queued GUIs would stay unannounced,
        // so a failure ends it right away.
        if (Failed(waits)) FireReady();
    }

    void OnLogoff(std::uint64_t session) {
        TUVA_TRACE(tracer(), 700) << "Session " << session << " logoff";
        std::unique_lock lock(generalLock_);
        // The lock moves into FireReady, so that no other logon can replace the awaited session
        // between the comparison and the reset.
        if (awaitedSession_ == session) FireReady(std::move(lock));
    }

    void PostponeReady(std::uint32_t seconds) {
        if (IsStopping()) return;
        TUVA_TRACE(tracer(), 700) << "Postpone on gui connected events, timeout = " << seconds;
        tuva::Check(Get<tuva::ITimer>().Set(this, seconds * 1000));
    }

    void FireReady() { FireReady(std::unique_lock(generalLock_)); }
    void FireReady(std::unique_lock<std::recursive_mutex> lock) {
        // Reset even if readiness was announced before, so that the next logon counts as the start
        // of a new wait.
        awaitedSession_.reset();
        // The timer, a logoff and a failed logon can all end the same wait, and only the first of
        // them gets past this line.
        if (std::exchange(ready_, true)) return;
        const auto postponed = std::exchange(postponedGuis_, {});
        // A plain Cancel, because this may run inside the timer's own call to Run, where waiting
        // for that call to end would never finish.
        std::ignore = Get<tuva::ITimer>().Cancel(this);
        lock.unlock();

        TUVA_TRACE(tracer(), 700) << "FireOnReadyBootCompleted";
        ReadyBootSource::Fire(&IReadyBootCompletedEvent::OnReadyBootCompleted);
        for (const std::uint32_t pid : postponed) FireGuiReady(pid);
    }

    // --- User interfaces

    void OnConnected(std::uint32_t pid) {
        TUVA_TRACE(tracer(), 700) << "GUI (" << tuva::trace::WriteDecHex(pid) << ") connected";
        // A failure to get the guard is ignored, the GUI is announced all the same.
        std::ignore = Guarded([&] { AddGuiGuard(pid); });
        {
            // The check and the queuing happen under one lock. Otherwise FireReady could empty the
            // queue in between, and this GUI would be left in it.
            std::scoped_lock lock(generalLock_);
            if (IsGuiEventsPostponed()) {
                TUVA_TRACE(tracer(), 700) << "Postpone on gui connected event";
                return postponedGuis_.push_back(pid);
            }
        }
        FireGuiReady(pid);
    }

    void OnDisconnected(std::uint32_t pid) {
        TUVA_TRACE(tracer(), 700) << "GUI (" << tuva::trace::WriteDecHex(pid) << ") disconnected";
        ReleaseGuiGuard(pid);
        Logic::Fire(&IGuiDisconnectedEvent::OnGuiDisconnected, pid);
        std::scoped_lock lock(generalLock_);
        // Keeps FireReady from announcing a process that has gone.
        std::erase(postponedGuis_, pid);
    }

    void FireGuiReady(std::uint32_t pid) {
        TUVA_TRACE(tracer(), 700) << "Firing OnGuiReady(" << pid << ")";
        Logic::Fire(&IGuiReadyEvent::OnGuiReady, pid);
    }

    void AddGuiGuard(std::uint32_t pid) {
        std::uint32_t session;
        tuva::Check(tuva::windows::GetSessionIdByPid(pid, session));
        if (session == kNoSession) return;
        std::scoped_lock lock(generalLock_);
        // Say processes 10 and 11 run in session 2: the first creates the guard, the second shares
        // it, and the count is 2. The guard is released with the last entry. If creation fails or
        // gives an empty guard, no entry is added.
        std::shared_ptr<GuiInstanceGuard> guard;
        const auto other = std::ranges::find(guards_, session, &GuiGuard::session);
        if (other != guards_.end()) {
            guard = other->guard;
        } else if (GuiInstanceGuard made; Succeeded(CreateGuiInstanceGuard(session, made)) && made) {
            guard = std::make_shared<GuiInstanceGuard>(std::move(made));
        }
        if (guard) guards_.push_back({pid, session, std::move(guard)});
        TraceGuard("Create", pid, session);
    }

    // Doesn't ask the system for the session, because the process may have ended.
    void ReleaseGuiGuard(std::uint32_t pid) {
        std::scoped_lock lock(generalLock_);
        const auto held = std::ranges::find(guards_, pid, &GuiGuard::pid);
        if (held == guards_.end()) return;
        // Copied first, because erase invalidates the iterator and the trace needs the session.
        const std::uint32_t session = held->session;
        guards_.erase(held);
        TraceGuard("Release", pid, session);
    }

    // Reads guards_ without locking, so the caller must hold generalLock_.
    void TraceGuard(const char* step, std::uint32_t pid, std::uint32_t session) {
        TUVA_TRACE(tracer(), 700) << step << " GUI duplicate instance guard, pid = " << pid
                                  << ", sessionId = " << session << ", ref count = "
                                  << std::ranges::count(guards_, session, &GuiGuard::session);
    }

    struct GuiGuard {
        std::uint32_t pid;
        std::uint32_t session;
        std::shared_ptr<GuiInstanceGuard> guard;  // shared within a session
    };

    std::once_flag initOnce_;
    std::atomic<std::uint32_t> guiWaitTimeout_ = 90;  // seconds
    bool ready_ = false;
    std::optional<std::uint64_t> awaitedSession_;  // whose logon started the wait
    std::vector<std::uint32_t> postponedGuis_;
    std::vector<GuiGuard> guards_;
};

}  // namespace

extern const LogicRegistryRecord kUiLoadControl = LogicRegistryRecord::Of<UiLoadControl>();

}  // namespace bl::product
