// Asking and starting services of the system. Failures are traced, and answered without an exception.
#pragma once

#include <span>
#include <utility>

#include "tuva/string.h"
#include "winapi/services.h"

namespace tuva {

struct ITracer;

namespace windows {

class WaitableHandle;

// Closes the service, or the service manager, at the end.
class ServiceHandle {
public:
    explicit ServiceHandle(winapi::SC_HANDLE handle) : handle_(handle) {}
    ServiceHandle(ServiceHandle&& other) noexcept : handle_(std::exchange(other.handle_, {})) {}
    ServiceHandle& operator=(ServiceHandle&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~ServiceHandle() {
        if (*this) winapi::CloseServiceHandle(handle_);
    }

    explicit operator bool() const { return handle_ != winapi::SC_HANDLE{}; }
    winapi::SC_HANDLE get() const { return handle_; }

private:
    winapi::SC_HANDLE handle_;
};

enum class ServiceState : std::uint32_t {
    NotInstalled = 0,
    Unknown = 1,  // the service can't be opened
    Stopped = 2,  // also paused, or on its way there or back
    StartPending = 3,
    Running = 4,
    StopPending = 5,
};
ServiceState GetServiceState(ITracer* tracer, std::u16string_view name);

// False while it runs and while it starts.
bool IsServiceNotRunning(ITracer* tracer, std::u16string_view name);

// Whether the system lets nobody else end the service's process.
bool IsServiceProtected(ITracer* tracer, std::u16string_view name);

// Starts a stopped service and continues a paused one. Waits up to two minutes while it is neither running
// nor has taken the start, and gives up when `stop` is signalled.
bool StartService(ITracer* tracer, std::u16string_view name, std::span<const string16_t> arguments = {},
                  const WaitableHandle* stop = nullptr);

// True when the service runs, is about to, or could be started. One that starts on demand is stopped again:
// it has shown that it can start.
bool StartServiceIfStopped(winapi::SC_HANDLE manager, std::u16string_view name);

// Whether the network configuration, which is initialised, has the component.
bool FindNetworkComponent(winapi::INetCfg* configuration, std::u16string_view id);

}  // namespace windows
}  // namespace tuva
