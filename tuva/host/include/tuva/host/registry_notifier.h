// Notifications about changes of registry keys.
#pragma once

#include <functional>

#include "tuva/object.h"
#include "winapi/registry.h"

namespace tuva {

struct IRegistryWatch : IObject {};  // releasing it ends the watch
struct IRegistryChangeNotifier : IObject {
    static constexpr InterfaceId kIid{0xB1FF4871};
    // The callback runs on the notifier's thread after matching changes. Ending or replacing a watch waits
    // for its running callback, unless called from a callback.
    virtual result_t Watch(InterfacePtr<IRegistryWatch>& watch, winapi::HKEY key, bool subtree,
                           std::uint32_t filter, std::function<void()> callback) = 0;
    virtual result_t Unwatch(IRegistryWatch* watch) = 0;
};

}  // namespace tuva
