// Watches registry keys for changes, including keys that don't exist yet.
#pragma once

#include <functional>

#include "tuva/object.h"
#include "tuva/string.h"

namespace registry_monitor {

enum NotifyFlags : std::uint32_t {
    NotifyNameChanges = 0x2,
    NotifyValueChanges = 0x4,
    WatchSubtree = 0x8,
};

enum class KeyOperationMode {
    Create = 0,
    Open = 1,
    WaitForCreation = 2,
};

struct RegistryObserverParams {
    tuva::string8_t path;  // "HKLM\Software\Product"
    std::function<void()> callback;
    std::uint32_t notifyFlags = 0;
    KeyOperationMode keyOperationMode = KeyOperationMode::Open;
};

// Callbacks run on the monitor's own thread, one at a time. They may add and delete observers, including
// their own. They must not call Shutdown or release the last reference: the monitor can't wait for its own
// thread there, and could be destroyed while the thread still uses it.
struct IRegistryMonitor : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFBBA7C9B};
    virtual tuva::result_t Shutdown() = 0;
    virtual tuva::result_t AddObserver(const RegistryObserverParams& params, std::uint32_t* id) = 0;
    virtual tuva::result_t DeleteObserverAndWait(std::uint32_t id) = 0;
};

struct IRegistryMonitorFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAEB4490A};
    virtual tuva::result_t CreateRegistryMonitor(tuva::InterfacePtr<IRegistryMonitor>& monitor) = 0;
};

}  // namespace registry_monitor
