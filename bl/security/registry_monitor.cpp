#include "bl/security/registry_monitor.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "registry_monitor_factory.h"
#include "registry_observer.h"

namespace registry_monitor {
namespace {

using tuva::result_t;

// A wait takes 64 handles; one of them wakes the thread for other work.
constexpr std::size_t kMostObservers = 62;

class RegistryMonitor final : public tuva::Implements<IRegistryMonitor> {
public:
    explicit RegistryMonitor(tuva::InterfacePtr<tuva::ITracer> tracer) : tracer_(std::move(tracer)) {
        tuva::Check(update_.Create(true));
        tuva::Check(thread_.Start([this] { Run(); }));
    }
    ~RegistryMonitor() override { std::ignore = Shutdown(); }

    result_t Shutdown() override {
        {
            std::scoped_lock lock(mutex_);
            over_ = true;
        }
        std::ignore = update_.Set();
        thread_.Join();
        return tuva::sOk;
    }

    result_t AddObserver(const RegistryObserverParams& params, std::uint32_t* id) override {
        return tuva::Guarded(tracer_.get(), [&]() -> result_t {
            auto observer = std::make_shared<Observer>(params);
            std::uint32_t number;
            {
                std::scoped_lock lock(mutex_);
                if (observers_.size() >= kMostObservers) return tuva::eInsufficientResources;
                number = ++lastId_;
                observers_[number] = std::move(observer);
            }
            if (id) *id = number;
            TUVA_TRACE(tracer_.get(), 700)
                << "New observer was added with registry path: '" << params.path << "' with id: " << number;
            return update_.Set();
        });
    }

    result_t DeleteObserverAndWait(std::uint32_t id) override {
        std::shared_ptr<Observer> deleted;  // its key closes outside the lock
        {
            std::unique_lock lock(mutex_);
            const auto entry = observers_.find(id);
            if (entry == observers_.end()) return tuva::eNotFound;
            deleted = std::move(entry->second);
            observers_.erase(entry);
            std::ignore = update_.Set();
            passed_.wait(lock, [&] { return inUse_ != deleted.get(); });
        }
        TUVA_TRACE(tracer_.get(), 700) << "Observer with id: " << id << " has been deleted";
        return tuva::sOk;
    }

private:
    struct Observer {
        explicit Observer(const RegistryObserverParams& params) : key(params) {}
        RegistryObserver key;  // of the monitor's thread alone, once it is in the table
        bool broken = false;
    };

    void Run() {
        while (Pass()) {
        }
    }

    bool Pass() {
        std::vector<std::pair<std::uint32_t, std::shared_ptr<Observer>>> observers;
        {
            std::scoped_lock lock(mutex_);
            if (over_) return false;
            observers.assign(observers_.begin(), observers_.end());
        }
        std::vector<winapi::HANDLE> events;
        std::erase_if(observers, [&](const auto& entry) { return !Arm(entry.first, entry.second); });
        for (const auto& [id, observer] : observers) events.push_back(observer->key.event());
        events.push_back(update_.get());
        const winapi::DWORD signalled = winapi::WaitForMultipleObjects(
            static_cast<winapi::DWORD>(events.size()), events.data(), winapi::FALSE, winapi::INFINITE);
        if (signalled < observers.size()) Call(observers[signalled].first, observers[signalled].second);
        return signalled != winapi::WAIT_FAILED;
    }

    // Runs `action` on an observer that is still in the table; who deletes it waits meanwhile.
    template <class Action>
    result_t Use(std::uint32_t id, const std::shared_ptr<Observer>& observer, Action action) {
        {
            std::scoped_lock lock(mutex_);
            const auto entry = observers_.find(id);
            if (over_ || entry == observers_.end() || entry->second != observer) return tuva::sFalse;
            inUse_ = observer.get();
        }
        const result_t result = tuva::Guarded(tracer_.get(), action);
        {
            std::scoped_lock lock(mutex_);
            inUse_ = nullptr;
        }
        passed_.notify_all();
        return result;
    }

    // False when there is nothing to wait for.
    bool Arm(std::uint32_t id, const std::shared_ptr<Observer>& observer) {
        if (observer->broken) return false;
        if (observer->key.IsNotificationOn()) return true;
        const result_t armed = Use(id, observer, [&] { observer->key.TurnOnNotification(); });
        if (tuva::Succeeded(armed)) return armed == tuva::sOk;
        TUVA_TRACE(tracer_.get(), 300) << "Error was occurred on setting event for '" << observer->key.path()
                                       << "', this key isn't initialized properly";
        std::scoped_lock lock(mutex_);
        observers_.erase(id);
        return false;
    }

    void Call(std::uint32_t id, const std::shared_ptr<Observer>& observer) {
        std::ignore = Use(id, observer, [&] {
            // First, so that no change is missed while the callback runs.
            const result_t armed = tuva::Guarded(tracer_.get(), [&] { observer->key.TurnOnNotification(); });
            if (tuva::Failed(armed)) {
                observer->broken = true;
                TUVA_TRACE(tracer_.get(), 300)
                    << "Error was occurred on setting event for '" << observer->key.path()
                    << "', this key is not being monitored anymore";
            }
            TUVA_TRACE(tracer_.get(), 700) << "Data in the registry '" << observer->key.path()
                                           << "' has been modified. Try to execute a callback.";
            observer->key.ExecuteCallback();
            // An awaited key that was deleted is awaited again.
            if (observer->key.IsNotificationOn()) observer->broken = false;
        });
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    tuva::windows::Event update_;  // the table has changed, or all is over
    std::mutex mutex_;             // guards what follows
    std::condition_variable passed_;
    std::map<std::uint32_t, std::shared_ptr<Observer>> observers_;
    const Observer* inUse_ = nullptr;
    std::uint32_t lastId_ = 0;
    bool over_ = false;
    tuva::windows::Thread thread_;
};

}  // namespace

result_t RegistryMonitorFactory::CreateRegistryMonitor(tuva::InterfacePtr<IRegistryMonitor>& monitor) {
    return tuva::Guarded(tracer_.get(), [&] { monitor = tuva::Make<RegistryMonitor>(tracer_); });
}

}  // namespace registry_monitor
