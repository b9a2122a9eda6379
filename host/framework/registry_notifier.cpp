// One thread waits for up to 63 keys, and for the event that announces changes of their list.
#include <algorithm>
#include <condition_variable>
#include <thread>
#include <utility>
#include <vector>

#include "host/framework/alarm.h"
#include "host/framework/system_services.h"
#include "tuva/windows/handle.h"
#include "winapi/sync.h"

namespace host {

using tuva::result_t;

// An entry of the worker's list, shared with the `Registration`, whose release ends the watch.
struct WatchedKey {
    winapi::HKEY key;
    bool subtree;
    std::uint32_t filter;
    std::function<void()> callback;
    tuva::windows::Handle changed;

    bool Arm() const {
        return winapi::RegNotifyChangeKeyValue(key, subtree, filter, changed.get(), winapi::TRUE) == 0;
    }
};

struct RegistryChangeNotifier::Worker {
    using Watched = std::shared_ptr<WatchedKey>;

    void Run() {
        for (bool failed = false;;) {
            std::vector<Watched> watched;
            {
                std::scoped_lock lock(mutex);
                if (closed) return;
                watched = keys;
            }
            std::vector<winapi::HANDLE> events{wake.get()};
            for (const Watched& key : watched) events.push_back(key->changed.get());
            const winapi::DWORD signalled = winapi::WaitForMultipleObjects(
                static_cast<winapi::DWORD>(events.size()), events.data(), winapi::FALSE, winapi::INFINITE);
            if (signalled == winapi::WAIT_FAILED) {
                if (std::exchange(failed, true)) return;  // don't retry forever
                continue;
            }
            failed = false;
            if (signalled > winapi::WAIT_OBJECT_0) Call(watched[signalled - 1]);
        }
    }

    void Call(const Watched& key) {
        {
            std::scoped_lock lock(mutex);
            if (std::ranges::find(keys, key) == keys.end()) return;
            running = key;
        }
        // Arm the key first, so that no change is missed. If that fails, for example because the key was
        // deleted, this is its last callback.
        if (!key->Arm()) Remove(key);
        std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { key->callback(); });
        std::scoped_lock lock(mutex);
        running = nullptr;
        returned.notify_all();
    }

    result_t Add(const Watched& key) {
        {
            std::scoped_lock lock(mutex);
            if (keys.size() + 1 >= winapi::MAXIMUM_WAIT_OBJECTS) return tuva::eInsufficientResources;
            keys.push_back(key);
        }
        std::ignore = wake.Set();
        return tuva::sOk;
    }

    void Remove(const Watched& key) {
        std::scoped_lock lock(mutex);
        std::erase(keys, key);
        std::ignore = wake.Set();
    }

    void RemoveAndWait(const Watched& key) {
        Remove(key);
        if (std::this_thread::get_id() == thread.get_id()) return;
        std::unique_lock lock(mutex);
        returned.wait(lock, [&] { return running != key; });
    }

    void Close() {
        {
            std::scoped_lock lock(mutex);
            closed = true;
        }
        std::ignore = wake.Set();
        thread.join();
    }

    const tuva::windows::Event wake = MakeEvent(true);
    std::mutex mutex;
    std::condition_variable returned;
    std::vector<Watched> keys;
    Watched running;
    bool closed = false;
    std::thread thread;
};

class RegistryChangeNotifier::Registration final : public tuva::Implements<tuva::IRegistryWatch> {
public:
    Registration(std::shared_ptr<Worker> worker, std::shared_ptr<WatchedKey> key)
        : worker_(std::move(worker)), key_(std::move(key)) {}
    ~Registration() override { End(); }

    void End() {
        if (const auto key = std::exchange(key_, nullptr)) worker_->RemoveAndWait(key);
    }

private:
    const std::shared_ptr<Worker> worker_;
    std::shared_ptr<WatchedKey> key_;
};

RegistryChangeNotifier::RegistryChangeNotifier() : worker_(std::make_shared<Worker>()) {
    worker_->thread = std::thread([worker = worker_.get()] { worker->Run(); });
}

RegistryChangeNotifier::~RegistryChangeNotifier() {
    worker_->Close();
}

result_t RegistryChangeNotifier::Watch(tuva::InterfacePtr<tuva::IRegistryWatch>& watch, winapi::HKEY key,
                                       bool subtree, std::uint32_t filter, std::function<void()> callback) {
    if (!callback) return tuva::eInvalidArgument;
    auto watched = std::make_shared<WatchedKey>(key, subtree, filter, std::move(callback));
    watched->changed =
        tuva::windows::Handle(winapi::CreateEventW(nullptr, winapi::FALSE, winapi::FALSE, nullptr));
    if (!watched->Arm()) return tuva::eInvalidHandle;
    if (const result_t result = worker_->Add(watched); tuva::Failed(result)) return result;
    watch = tuva::Make<Registration>(worker_, std::move(watched));
    return tuva::sOk;
}

result_t RegistryChangeNotifier::Unwatch(tuva::IRegistryWatch* watch) {
    if (!watch) return tuva::eInvalidArgument;
    static_cast<Registration*>(watch)->End();
    return tuva::sOk;
}

}  // namespace host
