/*
 * Plays the partner suite: a service on the machine, a worker thread, and the session of the
 * product that has registered with it. `Start` opens a numbered run and signals the product,
 * `Register` accepts a product that names this run, and `Stop` or `Vanish` closes the run. The
 * suite keeps just a weak reference to the session; the product owns it through its registration.
 * `mutex_` guards the run, the setup and the log, while signals and notifications go through
 * `Post`, so that they don't run under this lock.
 */
#include "host/partner/suite.h"

#include <future>

#include "bl/core/named_objects.h"
#include "host/partner/installation.h"
#include "host/process/require.h"
#include "libraries.h"
#include "session.h"
#include "tuva/windows/scrambled_name.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/services.h"

namespace host::partner {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

// Wraps a function for `AddTask`. The function has no result, so `Run` reports 0 whenever it
// returns.
struct Job final : tuva::Implements<tuva::IRunnable> {
    explicit Job(std::function<void()> run) : run(std::move(run)) {}
    int Run() override { return run(), 0; }
    const std::function<void()> run;
};

// Does nothing if the product isn't running, because it creates the event.
void Signal(std::u16string_view event) {
    // For an event `X`, the text `QMX.Mutex.X` is scrambled as a whole, and `Global\` goes in
    // front unscrambled, because Windows must recognize this prefix. The event is found only if
    // its creator used the same text and salt.
    const tuva::string16_t readable = u"QMX.Mutex." + tuva::string16_t(event);
    const tuva::string16_t name = u"Global\\" + tuva::ScrambleName(readable, product_platform::kObjectSalt);
    tuva::windows::Event opened;
    *opened.Put() = winapi::OpenEventW(winapi::EVENT_MODIFY_STATE, winapi::FALSE, name.c_str());
    if (opened) std::ignore = opened.Set();
}

// The start callback refers to the suite, so the suite must exist for as long as the machine can
// start the service.
void SetService(Suite& suite, winapi::DWORD state) {
    winapi::Machine::Current().services().Add(
        {.name = kSuiteService, .state = state, .startType = winapi::SERVICE_AUTO_START, .onStart = [&suite] {
             suite.Start();
         }});
}

}  // namespace

// The product holds this object for as long as it is registered. Releasing the last reference ends
// the session.
class Suite::Registration final : public tuva::Implements<tuva::IObject> {
public:
    explicit Registration(std::shared_ptr<Session> session) : session_(std::move(session)) {}
    // `End` waits until no call uses the session, so the last reference must not be released on a
    // thread that is inside `Session::Use`: it would wait for itself.
    ~Registration() override { session_->End(); }

private:
    const std::shared_ptr<Session> session_;
};

Suite::Suite() : pools_(tuva::Make<ThreadPoolFactory>()) {
    Require(pools_->CreateThreadPool({}, worker_));
    AddProductInfoLibraries();
    AddRemoteLibraries(*this);
}

Suite::~Suite() {
    // Posted jobs use `this`, so they must finish while the members still exist.
    std::ignore = worker_->WaitForAllTasks();
}

// --- Service

void Suite::Start() {
    std::scoped_lock lock(mutex_);
    // Set even if the suite is already running, so that a later `Boot` has nothing to do.
    booted_ = true;
    if (run_) return;
    // A new number for each run lets `Register` recognize a late attempt: if run 4 ends and run 5
    // starts, a product that still names 4 is refused. 0 stands for a stopped suite.
    run_ = ++lastRun_;
    SetService(*this, winapi::SERVICE_RUNNING);
    // A product that has missed the crash still considers itself registered.
    const bool missed = !std::exchange(lostSession_, {}).expired();
    // The lost session is unexpired while the product still holds its registration. The exchange
    // above clears it, so one crash leads to one reinit signal.
    Post([missed] {
        if (missed) Signal(vesp::kFacadeReinitEvent);
        Signal(vesp::kFacadeSyncEvent);
    });
}

// Returns null if the suite wasn't running or has no live session. Both exchanges happen under one
// lock, so of two callers that end the same run, one gets the session.
std::shared_ptr<Suite::Session> Suite::EndRun(bool crashed) {
    std::scoped_lock lock(mutex_);
    if (!std::exchange(run_, 0)) return nullptr;
    SetService(*this, winapi::SERVICE_STOPPED);
    if (crashed) lostSession_ = session_;
    return std::exchange(session_, {}).lock();
}

// Unlike `Vanish`, tells the product and leaves the session open; the product ends it by releasing
// its registration. By then `run_` is 0, so the product can't register again with the old number.
void Suite::Stop() {
    const auto session = EndRun(false);
    if (!session) return;
    std::ignore =
        std::async(std::launch::async, [&] {
            return session->Use([](vesp::IVespFacade& product) { return product.OnDisconnecting(); });
        }).get();
}

// Acts like a crash: the session is cut off without a word to the product, and the next `Start`
// makes up for it.
void Suite::Vanish() {
    if (const auto session = EndRun(true)) session->End();
}

bool Suite::IsRunning() {
    return CurrentRun() != 0;
}

Suite::Run Suite::CurrentRun() {
    std::scoped_lock lock(mutex_);
    return run_;
}

void Suite::Boot() {
    {
        std::scoped_lock lock(mutex_);
        // Acts once per boot. The block releases the lock before `Start`, which takes it again.
        if (std::exchange(booted_, true)) return;
    }
    if (IsInstalled(vx_product::id::Hux)) Start();
}

void Suite::NoteReboot() {
    std::scoped_lock lock(mutex_);
    booted_ = false;
}

// --- Product

result_t Suite::Register(Run run, vesp::IVespFacade& product, InterfacePtr<tuva::IObject>& registration) {
    std::scoped_lock lock(mutex_);
    if (run != run_) return tuva::eNotReady;
    if (Failed(setup_.registration)) return setup_.registration;
    const auto session = std::make_shared<Session>();
    session->product = InterfacePtr(&product);
    registration = tuva::Make<Registration>(session);
    session_ = session;
    ++log_.registrations;
    // This job reads `setup()`, which takes `mutex_`, so it goes to the worker instead of running
    // under this lock. It holds the session until the product has been told.
    Post([this, session] { TellWiFiPermission(*session); });
    return tuva::sOk;
}

std::shared_ptr<Suite::Session> Suite::CurrentSession() {
    std::scoped_lock lock(mutex_);
    return session_.lock();
}

bool Suite::IsProductRegistered() {
    const auto session = CurrentSession();
    // A session can outlive its product, for example while a job still holds it. Then `Use` fails,
    // and the product doesn't count as registered.
    return session && Succeeded(session->Use([](auto&) { return tuva::sOk; }));
}

// Blocks until the product has answered, so `call` may refer to the caller's variables. An
// exception from `call` reaches the caller through `get`.
result_t Suite::CallProduct(const std::function<result_t(vesp::IVespFacade&)>& call) {
    const auto session = CurrentSession();
    if (!session) return tuva::eNotReady;
    return std::async(std::launch::async, [&] { return session->Use(call); }).get();
}

// Ignores failures, because a product without this controller has no Wi-Fi protection.
void Suite::TellWiFiPermission(Session& session) {
    std::ignore = session.Use([&](vesp::IVespFacade& product) {
        InterfacePtr<vesp::IVpnControl> controller;
        if (const result_t result = product.GetController(controller.Put()); Failed(result)) return result;
        const std::uint32_t state = setup().allowsWiFiProtection ? 0 : 1;
        return controller.As<vesp::IWiFiProtectionControl>()->SetAllowableStateByOtherProduct(&state);
    });
}

void Suite::RequestSync() {
    Post([] { Signal(vesp::kFacadeSyncEvent); });
}

void Suite::RequestReinit() {
    Post([] { Signal(vesp::kFacadeReinitEvent); });
}

// --- State

void Suite::Change(const std::function<void(SuiteSetup&)>& change) {
    std::scoped_lock lock(mutex_);
    const SuiteSetup before = setup_;
    change(setup_);
    const auto session = session_.lock();
    if (!session) return;
    // The job compares copies, because `setup_` may have changed again before it runs.
    Post([this, session, before, now = setup_] {
        // Stays outside the `Use` below, because it calls `Use` itself, and a thread must not lock
        // a shared mutex twice.
        if (now.allowsWiFiProtection != before.allowsWiFiProtection) TellWiFiPermission(*session);
        // The product isn't needed here, but `Use` keeps `End` from resetting the event sources
        // meanwhile, and skips them after the end.
        std::ignore = session->Use([&](auto&) {
            if (now.antiBanner != before.antiBanner)
                session->antiBanner->Fire(&vesp::IHuxAntiBannerEvents::OnAntiBannerStateChanged);
            if (now.antiTracking != before.antiTracking)
                session->antiTracking->Fire(&vesp::IHuxAntiTrackingEvents::OnAntiTrackingStateChanged);
            return tuva::sOk;
        });
    });
}

SuiteSetup Suite::setup() {
    std::scoped_lock lock(mutex_);
    return setup_;
}

SuiteLog Suite::log() {
    std::scoped_lock lock(mutex_);
    return log_;
}

// --- Threads

void Suite::Post(std::function<void()> job) {
    Require(worker_->AddTask(tuva::Make<Job>(std::move(job)).get()), "the suite can't start a thread");
}

bool Suite::AwaitIdle(Deadline deadline) {
    // These threads can wake each other.
    for (;;) {
        // The count is taken before the waits. If it was 7 and the connection thread has added a
        // task since, it is now 8, and another round is needed.
        const std::uint64_t added = pools_->tasksAdded();
        if (!pools_->AwaitIdle(deadline)) return false;
        if (!winapi::Machine::Current().clock().AwaitIdle(vesp::kFacadeConnectionThread, deadline))
            return false;
        if (pools_->tasksAdded() == added) return true;
    }
}

}  // namespace host::partner
