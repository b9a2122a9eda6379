// Checks on its own thread whether there is a network and an Internet connection.
//
// The thread sleeps until the system reports a change or a subscriber is added. A timer repeats the check
// only while the Internet is unavailable. If the network list manager can't be reached, the thread
// periodically tries again.
#include "net_detector.h"

#include <mutex>

#include "internet_probe.h"
#include "tuva/host/environment.h"
#include "tuva/host/threads.h"
#include "vista_net_detector.h"
#include "winapi/time.h"

namespace bl::network {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;
using tuva::windows::Event;

constexpr std::uint32_t kRecheckDelayMs = 180'000;
// After this time the detection thread asks the settings to impersonate again.
constexpr std::uint32_t kIdentityLifeMs = 30'000;
// Polling periods without the network list manager.
constexpr std::uint32_t kPollWithoutNetworkMs = 3000;
constexpr std::uint32_t kPollMs = 10'000;

// kNotEvaluated differs from both real results, so a comparison with it always counts as a change.
enum State : std::uint32_t { kNotEvaluated = 0, kAvailable = 1, kNotAvailable = 2 };
// The network list manager's view, not the probe's: kLanFlag stands for any connectivity,
// kInternetFlag for reported Internet access.
enum ConnectionFlags : std::uint32_t { kInternetFlag = 1, kLanFlag = 2 };

struct Findings {
    State network = kNotEvaluated;
    std::uint32_t flags = 0;
    State internet = kNotEvaluated;
};

const char* NameOf(std::uint32_t type) {
    return type == INetDetect::kInternet ? "Internet" : "Net";
}

// Returns -1 if the system can't tell.
int CountActiveRasConnections(tuva::ITracer* tracer) {
    using namespace winapi;
    constexpr int kRetries = 5;
    // Starts with room for one connection and doubles it while the system asks for more: 1, 2, 4,
    // 8, 16, 32. If 32 entries don't suffice at retry 5, the count is unknown.
    std::vector<RASCONNW> connections(1);
    DWORD count = 0;
    for (int retry = 0;; ++retry) {
        // The call overwrites the size, so it is computed anew for each try.
        auto bytes = static_cast<DWORD>(connections.size() * sizeof(RASCONNW));
        const DWORD error = RasEnumConnectionsW(connections.data(), &bytes, &count);
        if (error == ERROR_SUCCESS) break;
        if ((error != ERROR_BUFFER_TOO_SMALL && error != ERROR_NOT_ENOUGH_MEMORY) || retry == kRetries) {
            TUVA_TRACE(tracer, 300) << "RasEnumConnections has failed  : " << error;
            return -1;
        }
        connections.resize(2 * connections.size());
    }
    int active = 0;
    // The buffer may be larger than the result; only the first `count` entries are filled.
    for (const RASCONNW& connection : std::span(connections).first(count)) {
        RASCONNSTATUSW status;
        // One connection without a status makes the whole count unknown, rather than too low.
        if (const DWORD error = RasGetConnectStatusW(connection.hrasconn, &status)) {
            TUVA_TRACE(tracer, 300) << "RasGetConnectStatus has failed : " << error;
            return -1;
        }
        active += status.rasconnstate == RASCS_Connected;
    }
    TUVA_TRACE(tracer, 700) << active << " active RAS connection(s)";
    return active;
}

// Joins the COM multithreaded apartment for its lifetime. If the constructor throws, the
// destructor doesn't run, so CoUninitialize is called only after a success. It must be destroyed
// on the thread that created it.
struct MultithreadedApartment {
    MultithreadedApartment() {
        const winapi::HRESULT result = winapi::CoInitializeEx(nullptr, winapi::COINIT_MULTITHREADED);
        if (result < 0)
            throw tuva::SystemException(
                tuva::windows::ResultCodeFromSystemError(static_cast<winapi::DWORD>(result)));
    }
    ~MultithreadedApartment() { winapi::CoUninitialize(); }
};

// Timer task that wakes the detection thread through `recheck_`. It holds only a reference to that
// event, so the detector waits for it to end before the event is destroyed.
class Recheck final : public tuva::Implements<tuva::IRunnable> {
public:
    Recheck(tuva::ITracer* tracer, const Event& event) : tracer_(tracer), event_(event) {}

    int Run() override {
        TUVA_TRACE(tracer_, 700) << "Internet checking timer worked";
        std::ignore = event_.Set();
        return 0;
    }

private:
    tuva::ITracer* const tracer_;
    const Event& event_;
};

// Construction starts nothing; the first Subscribe or IsInetAvailable initializes the probe, and
// the first Subscribe starts the thread. The thread hands its results to callers through
// `published_`, and to the owner through the callback.
class NetDetector final : public tuva::Implements<INetDetectNotifier, INetDetect> {
public:
    NetDetector(tuva::IServiceLocator& locator, tuva::ITracer& tracer, std::shared_ptr<const Event> terminate)
        : locator_(&locator), tracer_(&tracer), terminate_(std::move(terminate)) {}

    ~NetDetector() override {
        // An empty `probe_` means that initialization never completed, and then no thread was
        // started either.
        if (!probe_) return;
        TUVA_TRACE(tracer(), 700) << "Finishing...";
        std::ignore = terminate_->Set();
        // The thread may set the timer and uses the probe. It therefore has to end before the
        // timer is cancelled for good, and the probe goes last.
        thread_.Join();
        TUVA_TRACE(tracer(), 700) << "CancelInternetCheckingTimer";
        std::ignore = timer_->CancelAndWait(onTimer_.get());
        probe_.reset();
        TUVA_TRACE(tracer(), 700) << "Finished";
    }

    result_t SetNotifyCallback(std::function<void(NetDetectStatus)> callback) override {
        std::scoped_lock lock(lock_);
        // After the swap the old callback is in the parameter, which is destroyed only once the
        // lock is released.
        callback_.swap(callback);
        return tuva::sOk;
    }

    result_t Subscribe(std::uint32_t type) override {
        return tuva::Guarded(tracer(), [&] {
            std::scoped_lock lock(lock_);
            Initialize();
            StartThread();  // first, because this may fail
            // Subscriptions are counted, so each one needs its own Unsubscribe.
            ++SubscribersOf(type);
            TUVA_TRACE(tracer(), 700) << "New subscriber on " << NameOf(type);
            // Makes the next cycle forget the last reported state, so that the current state is
            // announced again for the new subscriber even if nothing has changed. It is set before
            // `run_`, so that a waiting thread sees it in its first cycle.
            std::ignore = recheck_.Set();
            TUVA_TRACE(tracer(), 700) << "Starting detection...";
            std::ignore = run_.Set();
        });
    }

    result_t Unsubscribe(std::uint32_t type) override {
        std::scoped_lock lock(lock_);
        TUVA_TRACE(tracer(), 700) << "Unsubscribe from " << NameOf(type);
        // A surplus call is ignored; the unsigned counter would otherwise wrap from 0 to
        // 4294967295.
        if (SubscribersOf(type) == 0) return tuva::sOk;
        --SubscribersOf(type);
        // Filters the stored findings by the new counts. Once the last Internet subscriber has
        // left, for example, IsInetAvailable probes again instead of returning a result that is no
        // longer updated.
        Publish(published_);
        if (internetSubscribers_ == 0 && networkSubscribers_ == 0) {
            TUVA_TRACE(tracer(), 700) << "Stopping detection...";
            // The thread isn't ended. Back at the top of its loop, it waits there until the next
            // Subscribe.
            std::ignore = run_.Reset();
        }
        return tuva::sOk;
    }

    result_t IsInetAvailable() override {
        return tuva::Guarded(tracer(), [&] {
            std::unique_lock lock(lock_);
            Initialize();
            // Without findings, assume a network, so that the probe decides.
            const Findings known = published_.value_or(Findings{kAvailable, kLanFlag});
            // The probe may take long, and the detection thread needs this lock to publish and
            // notify.
            lock.unlock();
            TUVA_TRACE(tracer(), 700) << "Call to IsInetAvailable";
            // A published Internet result is used as it is. With network subscribers only, it is
            // kNotEvaluated, so the probe runs here, on the caller's thread.
            const bool available = known.internet != kNotEvaluated
                                       ? known.internet == kAvailable
                                       : IsForcedOnline() || DetermineInternetState(known) == kAvailable;
            return available ? tuva::sOk : tuva::sFalse;
        });
    }

private:
    // The detection thread's state between cycles.
    struct Watch {
        // Declared before `system`, so that it is destroyed after it: COM must stay initialized
        // while the listener exists.
        std::optional<MultithreadedApartment> apartment;
        std::unique_ptr<VistaNetDetector> system;  // null while the thread polls
        std::optional<winapi::DWORD> impersonatedAt;
        // The state last reported to the callback, against which Report finds changes.
        Findings last;
    };

    tuva::ITracer* tracer() const { return tracer_.get(); }

    // --- Callers hold `lock_`

    std::uint32_t& SubscribersOf(std::uint32_t type) {
        return type == kInternet ? internetSubscribers_ : networkSubscribers_;
    }

    void Initialize() {
        // If a step below throws, `probe_` stays empty and the next call repeats them all.
        if (probe_) return;
        TUVA_TRACE(tracer(), 700) << "Initializing...";
        for (Event* event : {&run_, &recheck_}) tuva::Check(event->Create(false));
        timer_ = tuva::Get<tuva::ITimer>(*locator_);
        probe_.emplace(*locator_, tracer(), *terminate_);
        TUVA_TRACE(tracer(), 700) << "Initialization done";
    }

    void StartThread() {
        // The thread is started once and then kept, however often subscribers come and go.
        // Initialize must have run, because the thread waits on its events.
        if (thread_.handle()) return;
        tuva::Check(thread_.Start([this] { DetectionThread(); }));
        winapi::SetThreadDescription(thread_.handle().get(), kNetDetectorThread);
    }

    // Drops findings without subscribers: nothing updates them.
    void Publish(std::optional<Findings> findings) {
        // Subscribers may have left while the thread was evaluating, so its findings are filtered
        // here too. With network subscribers only, an Internet result of kAvailable is stored as
        // kNotEvaluated.
        if (findings && internetSubscribers_ == 0) findings->internet = kNotEvaluated;
        published_ = internetSubscribers_ != 0 || networkSubscribers_ != 0 ? findings : std::nullopt;
    }

    // --- On the detection thread

    void DetectionThread() {
        TUVA_TRACE(tracer(), 700) << "DetectionThread started";
        // Lives on this thread's stack, so that the COM apartment is entered and left on the same
        // thread.
        Watch watch;
        const winapi::HANDLE wanted[] = {terminate_->get(), run_.get()};
        // The result 1 stands for `run_`. If both events are set, the lower index wins and the
        // result is 0, so a stop takes precedence; an error ends the loop as well.
        while (winapi::WaitForMultipleObjects(2, wanted, winapi::FALSE, winapi::INFINITE) == 1) {
            std::uint32_t pause = kPollMs;  // a failed cycle is repeated even without changes
            // An exception leaves `pause` at its default and doesn't end the thread.
            std::ignore = tuva::Guarded(tracer(), [&] { pause = RunCycle(watch); });
            // Built after the cycle, because the cycle may have created the listener. Its handle
            // is last, so that a count of 2 leaves it out.
            const winapi::HANDLE news[] = {terminate_->get(), recheck_.get(),
                                           watch.system ? watch.system->changed() : winapi::HANDLE{}};
            // What ended the wait doesn't matter: the loop condition checks for a stop, and
            // RunCycle checks `recheck_`.
            winapi::WaitForMultipleObjects(watch.system ? 3 : 2, news, winapi::FALSE, pause);
        }
        watch.system.reset();
        TUVA_TRACE(tracer(), 700) << "DetectionThread finished";
    }

    // Returns how long to wait for changes, in ms.
    std::uint32_t RunCycle(Watch& watch) {
        if (recheck_.Wait(0) == tuva::sOk) {
            // Reset before the evaluation, so that a request which arrives during it causes
            // another cycle.
            std::ignore = recheck_.Reset();
            // With an empty last state, Report announces the results even if they are the same as
            // before.
            watch.last = {};
        }
        if (!watch.system && !eventsRefused_) BeginToListen(watch);
        // The unsigned difference stays right when the tick count wraps: from 4294967000 to 40000
        // it is 40296 ms, which is over the limit of 30000.
        if (const winapi::DWORD now = winapi::GetTickCount();
            !watch.impersonatedAt || now - *watch.impersonatedAt > kIdentityLifeMs) {
            watch.impersonatedAt = now;
            probe_->settings().ImpersonateForDetection();
        }
        if (IsTerminated()) return 0;

        // Held only to read the counter and later to publish. During the evaluation, which may
        // include slow probes, other threads can subscribe or ask.
        std::unique_lock lock(lock_);
        const bool detectInternet = internetSubscribers_ != 0;
        lock.unlock();
        const Findings now = Evaluate(watch.system.get(), detectInternet);
        if (IsTerminated()) return 0;  // an aborted probe has no valid result
        lock.lock();
        Publish(now);
        lock.unlock();
        // Must run without the lock, because Notify takes it and the mutex isn't recursive.
        Report(now, watch.last, detectInternet);

        // A listener signals changes itself, so no timeout is needed. Without one, the thread
        // polls every 10 seconds if it found a network, and every 3 seconds otherwise.
        if (watch.system) return winapi::INFINITE;
        return now.network == kAvailable ? kPollMs : kPollWithoutNetworkMs;
    }

    void BeginToListen(Watch& watch) {
        auto system = std::make_unique<VistaNetDetector>(tracer());
        // Kept in `watch` between attempts, so COM is initialized once even if listening has to be
        // retried.
        if (!watch.apartment) watch.apartment.emplace();
        const VistaNetDetector::Outcome outcome = system->Initialize();
        // A refusal is remembered: RunCycle then makes no further attempts, and IsForcedOnline
        // returns true from now on. Any other failure leaves `system` null, and the next cycle
        // tries again.
        eventsRefused_ = outcome == VistaNetDetector::Outcome::EventsRefused;
        if (outcome == VistaNetDetector::Outcome::Listening) watch.system = std::move(system);
    }

    Findings Evaluate(const VistaNetDetector* system, bool detectInternet) {
        // Being forced online replaces both the connectivity check and the probe.
        if (IsForcedOnline()) {
            TUVA_TRACE(tracer(), 700) << "Consider to be force online";
            return {kAvailable, kInternetFlag | kLanFlag, detectInternet ? kAvailable : kNotEvaluated};
        }
        Findings findings = EvaluateConnectivity(system);
        if (detectInternet) findings.internet = DetermineInternetState(findings);
        return findings;
    }

    Findings EvaluateConnectivity(const VistaNetDetector* system) const {
        Findings findings;
        // Without a listener, the network stays kNotEvaluated and the flags 0, which also rules
        // out a probe in DetermineInternetState.
        if (system) {
            const winapi::DWORD connectivity = system->connectivity();
            const bool lan = connectivity != 0;
            const bool internet = connectivity & (winapi::NLM_CONNECTIVITY_IPV4_INTERNET |
                                                  winapi::NLM_CONNECTIVITY_IPV6_INTERNET);
            // Connectivity with only the IPv4 Internet bit gives kAvailable and the flags 1 | 2 =
            // 3; a value of 0 gives kNotAvailable and no flags.
            findings = {lan ? kAvailable : kNotAvailable,
                        (internet ? kInternetFlag : 0u) | (lan ? kLanFlag : 0u)};
            TUVA_TRACE(tracer(), 700) << "IsConnected result: lan= " << lan << ", internet= " << internet;
        }
        TUVA_TRACE(tracer(), 700) << "Network " << (findings.network == kAvailable ? "" : "not ") << " found";
        return findings;
    }

    void Report(const Findings& now, Findings& last, bool detectInternet) {
        TUVA_TRACE(tracer(), 700) << "m_NetState: " << +now.network << ", lastNetState: " << +last.network
                                  << ", m_ConnectionState: " << now.flags
                                  << ", lastConnectionState: " << last.flags
                                  << ", m_bDetectInet: " << detectInternet
                                  << ", m_InetState: " << +now.internet
                                  << ", lastInetState:" << +last.internet;
        // A change of the flags alone counts too: going from 2 to 3 reports NetworkDetected again,
        // although the network was there before.
        if (now.network != last.network || now.flags != last.flags) {
            TUVA_TRACE(tracer(), 700) << "Net state is " << +now.network;
            Notify(now.network == kAvailable ? NetDetectStatus::NetworkDetected
                                             : NetDetectStatus::NetworkLost);
            last.network = now.network;
            last.flags = now.flags;
        }
        if (!detectInternet || now.internet == last.internet) return;
        TUVA_TRACE(tracer(), 700) << "Internet state is " << +now.internet;
        if (now.internet == kAvailable) {
            TUVA_TRACE(tracer(), 700) << "CancelInternetCheckingTimer";
            std::ignore = timer_->Cancel(onTimer_.get());
        } else {
            // When the timer fires, `recheck_` clears the last state. If the Internet is still
            // unavailable, the comparison above sees a change again, so this line sets the timer
            // once more and InternetLost is repeated.
            std::ignore = TUVA_TRY(tracer(), timer_->Set(onTimer_.get(), kRecheckDelayMs));
        }
        Notify(now.internet == kAvailable ? NetDetectStatus::InternetDetected
                                          : NetDetectStatus::InternetLost);
        last.internet = now.internet;
    }

    void Notify(NetDetectStatus status) {
        std::unique_lock lock(lock_);
        // The callback is copied and called without the lock, so that it may call back into this
        // object. One that was just replaced may therefore still be called once more.
        const auto callback = callback_;
        lock.unlock();
        if (callback) callback(status);
    }

    // --- On any thread

    bool IsTerminated() const { return terminate_->Wait(0) == tuva::sOk; }

    bool IsForcedOnline() const {
        constexpr std::u16string_view kSwitch = u"%ForcedInternetAvailable%";
        if (eventsRefused_) return true;
        InterfacePtr<tuva::IEnvironment> environment;
        if (Failed(TUVA_TRY(tracer(), GetInterfaceNoThrow(*locator_, environment)))) return false;
        tuva::string16_t value;  // unknown names are returned unchanged
        // The value "1" forces online and "0" doesn't. An undefined variable leaves the text
        // "%ForcedInternetAvailable%" as it was, which doesn't count either.
        return environment->ExpandEnvironmentVars(kSwitch, value) == tuva::sOk && value != u"0" &&
               value != kSwitch;
    }

    State DetermineInternetState(const Findings& findings) {
        if (findings.network == kNotAvailable) return kNotAvailable;
        // An unknown count of -1 isn't 0, so it counts as dialed up and the probe decides.
        const bool dialedUp = (findings.flags & kInternetFlag) && CountActiveRasConnections(tracer()) != 0;
        const bool worthAProbe = dialedUp || (findings.flags & kLanFlag);
        // The probe opens connections, so it is the last condition and runs only if the others
        // hold.
        return worthAProbe && !IsTerminated() && probe_->PingServers() ? kAvailable : kNotAvailable;
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<const Event> terminate_;
    // Atomic, because the detection thread writes it while callers of IsInetAvailable read it.
    std::atomic<bool> eventsRefused_ = false;  // without events, always reports being online

    // Initialized under `lock_`, then constant:
    Event run_, recheck_;
    // Declared after `recheck_` and `tracer_`, because its initializer uses both.
    const InterfacePtr<Recheck> onTimer_ = tuva::Make<Recheck>(tracer(), recheck_);
    InterfacePtr<tuva::ITimer> timer_;
    // Its presence marks the initialization as complete, for Initialize and for the destructor.
    std::optional<InternetProbe> probe_;  // set last by Initialize
    tuva::windows::Thread thread_;

    std::mutex lock_;  // guards the rest
    std::function<void(NetDetectStatus)> callback_;
    std::uint32_t networkSubscribers_ = 0, internetSubscribers_ = 0;
    // Empty until a cycle has finished, and again while there are no subscribers.
    std::optional<Findings> published_;  // from the thread's last cycle
};

}  // namespace

// The caller must already have created the event, because the detector only waits on it and sets
// it. The detector shares its ownership, so the event stays valid even if the caller goes first.
InterfacePtr<INetDetect> CreateNetDetector(tuva::IServiceLocator& locator, tuva::ITracer& tracer,
                                           std::shared_ptr<const Event> terminate) {
    return tuva::Make<NetDetector>(locator, tracer, std::move(terminate));
}

}  // namespace bl::network
