// Access to the older framework's objects in other processes.
#pragma once

#include <functional>
#include <memory>

#include "ostrel/root.h"
#include "tuva/object.h"

namespace product_platform {

class LogicBase;

struct IOstRemoteApi : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x48DCFA72};
    // The functions are null if the framework's component couldn't be loaded.
    virtual const ost::RemoteApi* GetApi() = 0;
    virtual ost::error_t GetProcessId(ost::Object& client, std::uint32_t& processId) = 0;
};

// Calls `handler` when a user interface connects or disconnects, unless its process ID is unknown. Pass the
// result to AddConnection.
std::shared_ptr<void> ListenToGuis(const std::weak_ptr<LogicBase>& logic,
                                   std::function<IOstRemoteApi*()> getRemoteApi,
                                   std::function<void(std::uint32_t pid, bool connected)> handler);

}  // namespace product_platform
