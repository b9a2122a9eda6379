// The older framework's way to objects of other processes.
#pragma once

#include "ostrel/root.h"
#include "tuva/object.h"

namespace tuva {
struct ITracer;
}

namespace product_platform {

struct IOstRemoteApi : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x48DCFA72};
    // Its functions are null when the framework's component couldn't be loaded.
    virtual const ost::RemoteApi* GetApi() = 0;
    virtual ost::error_t GetProcessId(ost::Object& client, std::uint32_t& processId) = 0;
};

// The process of the user interface that came or went with this message; 0 when it can't be told.
std::uint32_t GetGuiPid(const ost::Message& message, IOstRemoteApi& remoteApi, tuva::ITracer* tracer);

}  // namespace product_platform
