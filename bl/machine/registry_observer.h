// Watches one registry key. Not thread-safe.
#pragma once

#include "bl/machine/registry_monitor.h"
#include "tuva/trace.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/sync.h"

namespace registry_monitor {

class RegistryKeyObserver {
public:
    // Opens or creates the key, or opens the nearest ancestor if an awaited key is missing. Throws on
    // failure.
    explicit RegistryKeyObserver(RegistryObserverParams params);

    const tuva::string8_t& path() const { return params_.path; }
    winapi::HANDLE event() const { return changed_.get(); }
    bool IsNotificationOn() const { return armed_; }

    // Arms the event for the next change only.
    void TurnOnNotification();
    // Runs the callback, unless an awaited key was missing before and still is.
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
    bool keyDeleted_ = false;   // `key_` refers to a deleted key; set only for awaited keys
    bool targetExists_ = true;  // if false, `key_` is an ancestor
};

}  // namespace registry_monitor
