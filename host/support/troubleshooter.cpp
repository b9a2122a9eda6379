/*
 * Runs the simulated troubleshooter as a program of the machine and lets the console act through
 * it. Main asks the product for startup data, records its process ID, and waits for the session's
 * timeout event. Requests from Main and from the console take the same path through Shared::Call,
 * which reaches the product only while a service is set. Settle compares the launches that the
 * machine has seen with the starts that Main has reported, then waits until the threads involved
 * are idle.
 */
#include "troubleshooter.h"

#include <algorithm>

#include "host/process/access_point.h"
#include "host/process/require.h"
#include "tuva/scope_end.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/sync.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/processes.h"

namespace host::support {
namespace {

using namespace support_tools;
using tuva::result_t;

// Settle finds the thread on the clock by this name, so Main must set it before it waits.
constexpr char16_t kThreadName[] = u"Troubleshooter";

// Also returns true for a command interpreter that will start the troubleshooter.
bool IsLaunch(const winapi::Program& started) {
    return started.function == "CreateProcessAsUserW" &&
           started.commandLine.find(kTroubleshooterProgram) != std::u16string::npos;
}

}  // namespace

// Holds what the program's threads and the service share. The registered program owns a reference
// too, so a thread that is still running never outlives this state.
class Troubleshooter::Shared {
public:
    std::uint32_t Main(const winapi::Program& program) {
        // The deleter runs even for a null pointer, so NoteStart is called exactly once: at the
        // reset below or at an early return. A start that was turned down is therefore counted,
        // and AwaitStarts doesn't wait for it in vain.
        std::shared_ptr<void> starting(nullptr, [this](void*) { NoteStart(); });
        winapi::SetThreadDescription(winapi::GetCurrentThread(), kThreadName);
        TroubleshooterStartupInfo info;
        const result_t asked =
            Call(program.id, [&](auto& product) { return product.QueryStartupInfo(program.id, info); });
        if (Failed(asked) || info.otherInstances == OtherInstancesState::AnotherInstanceRunning) return 1;
        const tuva::windows::WaitableHandle timeout(
            winapi::OpenEventW(winapi::SYNCHRONIZE, winapi::FALSE, EventName().c_str()));
        if (!timeout) return 1;

        process = program.id;
        const tuva::AtScopeEnd end([&] {
            std::uint32_t own = program.id;
            // Clears the ID only if it is still this process's own. If process 12 ends after
            // process 16 has stored its ID, the value stays 16.
            process.compare_exchange_strong(own, 0);
        });
        // Reported only after the ID is stored, so whoever waited for the start sees the process
        // as running. It must also come before the wait below, which can last as long as the
        // session.
        starting.reset();
        if (timeout.Wait() != tuva::sOk) return 1;
        if (Succeeded(Call(program.id, &ISupportToolsInfoCollector::StopSessionAndClearTraces)))
            winapi::Notice("The support session has reached its time limit, and the troubleshooter ends it.",
                           winapi::NoticeKind::News);
        return 0;
    }

    // Returns eNotReady without running the request if no service is set. The shared lock lets
    // several calls run at once, while SetService needs the lock exclusively and so waits for all
    // of them.
    result_t Call(std::uint32_t caller, const Request& request) {
        result_t result = tuva::eNotReady;
        InService([&] {
            std::shared_lock lock(serviceLock_);
            if (!service_) return;
            const winapi::ScopedRpcCall call(caller);
            tuva::InterfacePtr<ISupportToolsInfoCollector> product;
            result = AccessPoint(*service_).OpenSupportTools(product);
            if (Succeeded(result)) result = request(*product);
        });
        return result;
    }

    void SetService(Host* host) {
        std::scoped_lock lock(serviceLock_);
        service_ = host;
        // With null, the event name is left as it was.
        if (host)
            eventName_ =
                TimeoutEventName(tuva::GetEnvironmentString(host->environment.get(), u"%ProductType%"));
    }

    // Called after each command, so it checks only programs started since the last call.
    bool AwaitStarts(Deadline deadline) {
        std::unique_lock lock(mutex_);
        const auto started = winapi::Machine::Current().processes().Launches(seen_);
        // Launches are counted once. If 3 of 5 program starts were seen before, only the last 2
        // are examined and seen_ becomes 5.
        seen_ += started.size();
        launches_ += std::ranges::count_if(started, IsLaunch);
        // Both counters cover the whole lifetime and are never reset, so a start that finished
        // before this call still counts. Waiting releases the mutex, which NoteStart needs.
        return started_.wait_until(lock, deadline, [&] { return starts_ >= launches_; });
    }

    std::atomic<std::uint32_t> process = 0;  // ID of the running process; 0: none

private:
    tuva::string16_t EventName() {
        // Returns a copy made under the lock, because SetService can replace the name at any time.
        std::shared_lock lock(serviceLock_);
        return eventName_;
    }
    void NoteStart() {
        std::scoped_lock lock(mutex_);
        ++starts_;
        started_.notify_all();
    }

    std::shared_mutex serviceLock_;  // locked during calls
    Host* service_ = nullptr;
    tuva::string16_t eventName_;

    std::mutex mutex_;
    std::condition_variable started_;
    std::size_t seen_ = 0;  // number of program starts checked so far
    std::size_t launches_ = 0;
    std::size_t starts_ = 0;  // completed starts, successful or not
};

Troubleshooter::Troubleshooter() : shared_(std::make_shared<Shared>()) {
    winapi::Machine::Current().processes().AddProgram(
        kTroubleshooterProgram,
        [shared = shared_](const winapi::Program& program) { return shared->Main(program); });
}

void Troubleshooter::SetService(Host* host) {
    shared_->SetService(host);
}

bool Troubleshooter::IsRunning() const {
    return shared_->process != 0;
}

std::uint32_t Troubleshooter::RequireProcess() const {
    // Reads the ID once, so the value checked is the value returned even if the process ends in
    // between.
    const std::uint32_t process = shared_->process;
    Require(process != 0, "the troubleshooter isn't running; \"support\" starts it");
    return process;
}

result_t Troubleshooter::Call(const Request& request) const {
    return shared_->Call(RequireProcess(), request);
}

void Troubleshooter::Close() const {
    winapi::Machine::Current().processes().End(RequireProcess(), 0);
}

bool Troubleshooter::Settle(Deadline deadline) const {
    // Starts come first, because a program that hasn't begun has no thread to wait for yet. Each
    // step shares the same deadline, and the first one to miss it ends the wait with false.
    winapi::Clock& clock = winapi::Machine::Current().clock();
    // The product's waiter thread may wake the troubleshooter. When that ends, it wakes the waiter again.
    return shared_->AwaitStarts(deadline) && clock.AwaitIdle(kWaiterThread, deadline) &&
           clock.AwaitIdle(kThreadName, deadline) && clock.AwaitIdle(kWaiterThread, deadline);
}

}  // namespace host::support
