// One watched registry key. Used on one thread at a time.
#pragma once

#include "bl/machine/registry_monitor.h"
#include "tuva/trace.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/sync.h"

namespace registry_monitor {

class RegistryKeyObserver {
public:
    // Opens the key, or while it is awaited the nearest one above it. Throws when that can't be done.
    explicit RegistryKeyObserver(RegistryObserverParams params);

    const tuva::string8_t& path() const { return params_.path; }
    winapi::HANDLE event() const { return changed_.get(); }
    bool IsNotificationOn() const { return armed_; }

    // The event is set once, at the next change.
    void TurnOnNotification();
    // After a change: calls back, unless it was only about a key above the awaited one.
    void ExecuteCallback(tuva::ITracer* tracer);

private:
    void ConstructRegKey();
    bool IsAwaited() const { return params_.keyOperationMode == KeyOperationMode::WaitForCreation; }
    bool Exists() const;

    const RegistryObserverParams params_;
    winapi::HKEY root_{};
    std::u16string subKey_;
    tuva::windows::RegKey key_;
    tuva::windows::Event changed_;
    bool armed_ = false;
    bool keyDeleted_ = false;   // the one behind `key_`
    bool targetExists_ = true;  // else `key_` is one above it
};

}  // namespace registry_monitor
