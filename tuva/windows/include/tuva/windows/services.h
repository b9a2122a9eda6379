// Queries and starts Windows services. Traces failures instead of throwing exceptions.
#pragma once

#include <span>
#include <utility>

#include "tuva/string.h"
#include "winapi/services.h"

namespace tuva {

struct ITracer;

namespace windows {

class WaitableHandle;

// Owns a service or the service manager.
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
    Stopped = 2,  // also: paused, pausing, continuing, or a failed query
    StartPending = 3,
    Running = 4,
    StopPending = 5,
};
ServiceState GetServiceState(ITracer* tracer, std::u16string_view name);

// Also returns false while the service is starting.
bool IsServiceNotRunning(ITracer* tracer, std::u16string_view name);

// Returns true if others can't end the service's process.
bool IsServiceProtected(ITracer* tracer, std::u16string_view name);

// Starts a stopped service, or continues a paused one. Waits up to two minutes until it runs or has accepted
// the start, or until `stop` is signaled.
bool StartService(ITracer* tracer, std::u16string_view name, std::span<const string16_t> arguments = {},
                  const WaitableHandle* stop = nullptr);

// Returns true if the service is running, is starting, or could be started. Stops it again if it starts only
// on demand, because this is just a test.
bool StartServiceIfStopped(winapi::SC_HANDLE manager, std::u16string_view name);

// The network configuration must be initialized.
bool FindNetworkComponent(winapi::INetCfg* configuration, std::u16string_view id);

}  // namespace windows
}  // namespace tuva
