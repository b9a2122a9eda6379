// The host tells when a registry key changes.
#pragma once

#include <functional>

#include "tuva/object.h"
#include "winapi/registry.h"

namespace tuva {

struct IRegistryWatch : IObject {};  // its release ends the watch
struct IRegistryChangeNotifier : IObject {
    static constexpr InterfaceId kIid{0xB1FF4871};
    // The callback runs on a thread of the notifier after every matching change. Watch and Unwatch return
    // after a running callback, except when called from it.
    virtual result_t Watch(InterfacePtr<IRegistryWatch>& watch, winapi::HKEY key, bool subtree,
                           std::uint32_t filter, std::function<void()> callback) = 0;
    virtual result_t Unwatch(IRegistryWatch* watch) = 0;
};

}  // namespace tuva
