#include "bl/machine/registry_monitor.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "registry_monitor_factory.h"
#include "registry_observer.h"
#include "tuva/text.h"
#include "winapi/processes.h"

namespace registry_monitor {
namespace {

using tuva::result_t;

// A wait takes at most 64 handles. One is `update_`, and one stays free.
constexpr std::size_t kMostObservers = 62;
constexpr std::uint32_t kPauseAfterFailure = 1000;  // ms

#define MONITOR_TRACE(level) \
    TUVA_TRACE(tracer_.get(), level) << "[registry_monitor::RegistryMonitor::" << __func__ << "] "

using tuva::trace::WriteHex64;

class RegistryMonitor final : public tuva::Implements<IRegistryMonitor> {
public:
    explicit RegistryMonitor(tuva::InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {
        tuva::Check(update_.Create(true));
        tuva::Check(thread_.Start([this] { std::ignore = Guarded([this] { MonitoringRoutine(); }); }));
    }
    ~RegistryMonitor() override {
        std::ignore = Shutdown();
        MONITOR_TRACE(700) << "Registry monitor destroyed";
    }

    result_t Shutdown() override {
        std::scoped_lock joining(shutdownMutex_);
        {
            std::scoped_lock lock(mutex_);
            if (over_.exchange(true)) return tuva::sOk;
        }
        MONITOR_TRACE(700) << "Set shutdown event";
        std::ignore = update_.Set();
        return Guarded([this] { thread_.Join(); });
    }

    result_t AddObserver(const RegistryObserverParams& params, std::uint32_t* id) override {
        std::uint32_t number = 0;
        const result_t result = Guarded([&] {
            auto observer = std::make_shared<RegistryKeyObserver>(params);
            std::scoped_lock lock(mutex_);
            tuva::Check(observers_.size() < kMostObservers ? tuva::sOk : tuva::eInsufficientResources);
            observers_[number = ++lastId_] = std::move(observer);
        });
        if (Failed(result)) return result;
        if (id) *id = number;
        MONITOR_TRACE(700) << "New observer was added with registry path: '" << params.path
                           << "' with id: " << WriteHex64(number);
        return update_.Set();
    }

    result_t DeleteObserverAndWait(std::uint32_t id) override {
        Observers::node_type deleted;  // closes its key outside the lock
        const result_t result = Guarded([&] {
            std::unique_lock lock(mutex_);
            deleted = observers_.extract(id);
            tuva::Check(deleted ? update_.Set() : tuva::eNotFound);
            // A callback that deletes its own observer would wait for itself.
            if (winapi::GetCurrentThreadId() != thread_.id()) used_.wait(lock, [&] { return inUse_ != id; });
        });
        if (Failed(result)) return result;
        MONITOR_TRACE(700) << "Observer with id: " << WriteHex64(id) << " has been deleted";
        return tuva::sOk;
    }

private:
    // Only the monitor's thread uses observers that are in the map.
    using Observers = std::map<std::uint32_t, std::shared_ptr<RegistryKeyObserver>>;

    template <class Action>
    result_t Guarded(Action action) {
        return tuva::Guarded(tracer_.get(), action);
    }

    void MonitoringRoutine() {
        MONITOR_TRACE(700) << "The monitoring thread started successfully";
        while (!over_) std::ignore = Guarded([this] { DispatchEvent(BuildEventsList()); });
        MONITOR_TRACE(700) << "The monitoring thread stopped successfully";
    }

    // Returns the observers to wait for.
    Observers BuildEventsList() {
        std::unique_lock lock(mutex_);
        Observers observers = observers_;
        lock.unlock();
        UpdateEventsList(observers);
        return observers;
    }

    // Arms the observers that aren't armed, and deletes those that can't be.
    void UpdateEventsList(const Observers& observers) {
        for (const auto& entry : observers) {
            RegistryKeyObserver& observer = *entry.second;
            if (observer.IsNotificationOn() || !BeginUse(entry.first)) continue;
            if (Failed(Guarded([&] { observer.TurnOnNotification(); }))) {
                MONITOR_TRACE(300) << "Error was occurred on setting event for '" << observer.path()
                                   << "', this key isn't initialized properly";
                std::scoped_lock lock(mutex_);
                observers_.erase(entry.first);
                std::ignore = update_.Set();
            }
            EndUse();
        }
    }

    void DispatchEvent(const Observers& observers) {
        std::vector<winapi::HANDLE> events;
        for (const auto& [id, observer] : observers) events.push_back(observer->event());
        events.push_back(update_.get());
        MONITOR_TRACE(800) << "Starting waiting for events, amount of handles: " << events.size();
        const winapi::DWORD signalled = winapi::WaitForMultipleObjects(
            static_cast<winapi::DWORD>(events.size()), events.data(), winapi::FALSE, winapi::INFINITE);
        MONITOR_TRACE(800) << "WaitForMultipleObjects result: " << signalled;
        if (signalled >= events.size()) std::ignore = update_.Wait(kPauseAfterFailure);  // avoids a busy loop
        tuva::Check(signalled < events.size());
        if (signalled == observers.size()) return;
        const auto& [id, observer] = *std::next(observers.begin(), signalled);
        InvokeRegistryObserverCallback(id, *observer);
    }

    void InvokeRegistryObserverCallback(std::uint32_t id, RegistryKeyObserver& observer) {
        MONITOR_TRACE(700) << "Callback with id: " << WriteHex64(id) << " has been invoked, event handler: '"
                           << WriteHex64(static_cast<std::uintptr_t>(observer.event())) << "'";
        if (!BeginUse(id)) {
            MONITOR_TRACE(500) << (over_ ? "Shutdown is in progress" : "Record is marked as deleted")
                               << ", skip processing callback " << WriteHex64(id);
            return;
        }
        // Arm the observer before its callback runs, so that no change is missed.
        if (Failed(Guarded([&] { observer.TurnOnNotification(); }))) {
            MONITOR_TRACE(300) << "Error was occurred on setting event for '" << observer.path()
                               << "', this key is not being monitored anymore";
        }
        MONITOR_TRACE(700) << "Data in the registry '" << observer.path()
                           << "' has been modified. Try to execute a callback.";
        if (Failed(Guarded([&] { observer.ExecuteCallback(tracer_.get()); }))) {
            MONITOR_TRACE(300) << "Exception was occurred in a callback for " << observer.path();
        }
        EndUse();
        MONITOR_TRACE(700) << "Callback (id: " << WriteHex64(id) << ") has been successfully processed";
    }

    // Returns false if the observer was deleted, or the monitor is shut down. Deleting the observer waits for
    // EndUse.
    bool BeginUse(std::uint32_t id) {
        std::scoped_lock lock(mutex_);
        if (over_ || !observers_.contains(id)) return false;
        inUse_ = id;
        return true;
    }
    void EndUse() {
        std::scoped_lock lock(mutex_);
        inUse_.reset();
        used_.notify_all();
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    tuva::windows::Event update_;  // set when `observers_` changes, and at shutdown
    std::mutex shutdownMutex_;     // makes a second caller of Shutdown wait, too
    std::mutex mutex_;             // guards `observers_`, `inUse_`, and `lastId_`
    std::condition_variable used_;
    Observers observers_;
    std::optional<std::uint32_t> inUse_;
    std::uint32_t lastId_ = 0;
    std::atomic<bool> over_ = false;
    tuva::windows::Thread thread_;
};

}  // namespace

result_t RegistryMonitorFactory::CreateRegistryMonitor(tuva::InterfacePtr<IRegistryMonitor>& monitor) {
    return tuva::Guarded(tracer_.get(), [&] { monitor = tuva::Make<RegistryMonitor>(tracer_); });
}

}  // namespace registry_monitor
