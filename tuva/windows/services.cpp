#include "tuva/windows/services.h"

#include <memory>
#include <optional>
#include <vector>

#include "tuva/trace.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/windows_error.h"
#include "winapi/base.h"
#include "winapi/time.h"

namespace tuva::windows {
namespace {

using namespace winapi;

const char* StateName(DWORD state) {
    switch (state) {
        case SERVICE_STOPPED:
            return "SERVICE_STOPPED";
        case SERVICE_START_PENDING:
            return "SERVICE_START_PENDING";
        case SERVICE_STOP_PENDING:
            return "SERVICE_STOP_PENDING";
        case SERVICE_RUNNING:
            return "SERVICE_RUNNING";
        case SERVICE_CONTINUE_PENDING:
            return "SERVICE_CONTINUE_PENDING";
        case SERVICE_PAUSE_PENDING:
            return "SERVICE_PAUSE_PENDING";
        case SERVICE_PAUSED:
            return "SERVICE_PAUSED";
        default:
            return "UNKNOWN";
    }
}

ServiceHandle OpenManager() {
    return ServiceHandle(OpenSCManagerW(nullptr, nullptr, READ_CONTROL));
}

ServiceHandle Open(SC_HANDLE manager, std::u16string_view name, DWORD access) {
    return ServiceHandle(OpenServiceW(manager, string16_t(name).c_str(), access));
}

ServiceState Summarize(DWORD state) {
    switch (state) {
        case SERVICE_START_PENDING:
            return ServiceState::StartPending;
        case SERVICE_RUNNING:
            return ServiceState::Running;
        case SERVICE_STOP_PENDING:
            return ServiceState::StopPending;
        default:
            return ServiceState::Stopped;
    }
}

string16_t Join(std::span<const string16_t> arguments) {
    string16_t joined;
    for (const string16_t& argument : arguments) {
        if (!joined.empty()) joined += u' ';
        joined += argument;
    }
    return joined;
}

struct ServiceStart {
    // Checks the service, and starts or continues it if necessary. Returns nothing while the caller must
    // wait.
    std::optional<bool> Poll() {
        SERVICE_STATUS status{};
        if (!QueryServiceStatus(service, &status)) return Failed("querying");
        state = status.dwCurrentState;
        if (state < SERVICE_STOPPED || state > SERVICE_PAUSED) {
            TUVA_TRACE(tracer, 300) << "Unexpected service state. Service [" << name << "], state: " << state;
            return false;
        }
        if (state == SERVICE_RUNNING || started) {
            TUVA_TRACE(tracer, 600) << "Service running";
            return true;
        }
        if (state == SERVICE_STOPPED) return Start();
        if (state == SERVICE_PAUSED && !ControlService(service, SERVICE_CONTROL_CONTINUE, &status))
            return Failed("continuing");
        return std::nullopt;
    }

    std::optional<bool> Start() {
        const char* const isProtected = IsServiceProtected(tracer, name) ? "true" : "false";
        TUVA_TRACE(tracer, 600) << "Start service, parameters [" << Join(arguments)
                                << "], PPL = " << isProtected;
        std::vector<const WCHAR*> pointers;
        for (const string16_t& argument : arguments) pointers.push_back(argument.c_str());
        started = StartServiceW(service, static_cast<DWORD>(pointers.size()),
                                pointers.empty() ? nullptr : pointers.data());
        if (started) return std::nullopt;
        const DWORD error = GetLastError();
        Failed("starting");
        if (error != ERROR_SERVICE_REQUEST_TIMEOUT) return false;
        TUVA_TRACE(tracer, 600) << "Try to start once again";
        return std::nullopt;
    }

    bool Failed(const char* doing) const {
        TUVA_TRACE(tracer, 300) << "Error " << doing << " service [" << name << "], err = " << GetLastError();
        return false;
    }

    ITracer* tracer;
    std::u16string_view name;
    SC_HANDLE service;
    std::span<const string16_t> arguments;
    DWORD state = 0;
    bool started = false;  // the service accepted the start
};

}  // namespace

ServiceState GetServiceState(ITracer* tracer, std::u16string_view name) {
    const ServiceHandle manager = OpenManager();
    if (!manager) {
        TUVA_TRACE(tracer, 300) << "OpenSCManager failed, err = " << GetLastError();
        return ServiceState::Unknown;
    }
    const ServiceHandle service = Open(manager.get(), name, SERVICE_QUERY_STATUS);
    if (!service) {
        const DWORD error = GetLastError();
        TUVA_TRACE(tracer, 300) << "OpenService failed, err = " << error;
        return error == ERROR_SERVICE_DOES_NOT_EXIST ? ServiceState::NotInstalled : ServiceState::Unknown;
    }
    SERVICE_STATUS status{};
    if (!QueryServiceStatus(service.get(), &status)) {
        TUVA_TRACE(tracer, 300) << "QueryServiceStatus failed, err = " << GetLastError();
        return ServiceState::Stopped;
    }
    TUVA_TRACE(tracer, 600) << "Service [" << name << "] state: " << StateName(status.dwCurrentState);
    return Summarize(status.dwCurrentState);
}

bool IsServiceNotRunning(ITracer* tracer, std::u16string_view name) {
    const ServiceState state = GetServiceState(tracer, name);
    return state != ServiceState::Running && state != ServiceState::StartPending;
}

bool IsServiceProtected(ITracer* tracer, std::u16string_view name) {
    TUVA_TRACE(tracer, 700) << "IsServiceProtected";
    const ServiceHandle manager = OpenManager();
    if (!manager) {
        TUVA_TRACE(tracer, 300) << "schSCManager, result = false";
        return false;
    }
    const ServiceHandle service =
        Open(manager.get(), name, READ_CONTROL | SERVICE_QUERY_CONFIG | SERVICE_INTERROGATE);
    if (!service) {
        TUVA_TRACE(tracer, 300) << "OpenService failed, winErr = " << GetLastError();
        return false;
    }
    SERVICE_LAUNCH_PROTECTED_INFO info{};
    DWORD needed = 0;
    if (!QueryServiceConfig2W(service.get(), SERVICE_CONFIG_LAUNCH_PROTECTED, reinterpret_cast<BYTE*>(&info),
                              sizeof(info), &needed)) {
        TUVA_TRACE(tracer, 300) << "QueryServiceConfig2 failed, winErr = " << GetLastError();
        return false;
    }
    TUVA_TRACE(tracer, 700) << "Service mode, launchProtected = " << trace::hex << info.dwLaunchProtected;
    return info.dwLaunchProtected != 0;
}

bool StartService(ITracer* tracer, std::u16string_view name, std::span<const string16_t> arguments,
                  const WaitableHandle* stop) {
    constexpr DWORD kPoll = 500, kLongestWait = 120'000;
    const ServiceHandle manager = OpenManager();
    if (!manager) {
        TUVA_TRACE(tracer, 300) << "Error opening SCM database, code: " << GetLastError();
        return false;
    }
    const ServiceHandle service = Open(
        manager.get(), name,
        READ_CONTROL | SERVICE_INTERROGATE | SERVICE_START | SERVICE_PAUSE_CONTINUE | SERVICE_QUERY_STATUS);
    if (!service) {
        TUVA_TRACE(tracer, 300) << "Error opening service [" << name << "], err = " << GetLastError();
        return false;
    }
    TUVA_TRACE(tracer, 600) << "Try to start [" << name << "] service";
    ServiceStart start{tracer, name, service.get(), arguments};
    for (DWORD waited = 0; waited < kLongestWait; waited += kPoll) {
        if (const auto result = start.Poll()) return *result;
        TUVA_TRACE(tracer, 800) << "Wait service status...";
        if (!stop) {
            Sleep(kPoll);
        } else if (stop->Wait(kPoll) == sOk) {
            break;
        }
    }
    TUVA_TRACE(tracer, 300) << "Error waiting service state, current state: " << StateName(start.state);
    return false;
}

bool StartServiceIfStopped(SC_HANDLE manager, std::u16string_view name) {
    ITracer* const tracer = ModuleTracer();
    const ServiceHandle service = Open(manager, name, SERVICE_ALL_ACCESS);
    if (!service) {
        TUVA_TRACE(tracer, 700) << "Open service " << name << " failed, err: " << TracedError{GetLastError()};
        return false;
    }
    SERVICE_STATUS_PROCESS status{};
    DWORD needed = 0;
    if (!QueryServiceStatusEx(service.get(), SC_STATUS_PROCESS_INFO, reinterpret_cast<BYTE*>(&status),
                              sizeof(status), &needed)) {
        TUVA_TRACE(tracer, 700) << "Query service status " << name
                                << " failed, err: " << TracedError{GetLastError()};
        return false;
    }
    const DWORD state = status.dwCurrentState;
    if (state == SERVICE_START_PENDING || state == SERVICE_RUNNING) {
        TUVA_TRACE(tracer, 700) << "Service " << name << " is already running or starting, state: " << state;
        return true;
    }
    if (state != SERVICE_STOPPED) {
        TUVA_TRACE(tracer, 700) << "Service " << name << " is not stopped, state: " << state;
        return false;
    }

    std::unique_ptr<BYTE[]> buffer;
    if (!QueryServiceConfigW(service.get(), nullptr, 0, &needed) &&
        GetLastError() == ERROR_INSUFFICIENT_BUFFER)
        buffer = std::make_unique<BYTE[]>(needed);
    auto* const config = reinterpret_cast<QUERY_SERVICE_CONFIGW*>(buffer.get());
    if (!config || !QueryServiceConfigW(service.get(), config, needed, &needed)) {
        TUVA_TRACE(tracer, 700) << "Query service config " << name
                                << " failed, err: " << TracedError{GetLastError()};
        return false;
    }
    if (config->dwStartType == SERVICE_DISABLED) {
        TUVA_TRACE(tracer, 700) << "Service " << name << " is disabled";
        return false;
    }
    const bool onDemand = config->dwStartType == SERVICE_DEMAND_START;
    if (onDemand) {
        TUVA_TRACE(tracer, 700) << "Service " << name << " demands manual start";
    }

    if (!StartServiceW(service.get(), 0, nullptr)) {
        TUVA_TRACE(tracer, 300) << "Start service  " << name
                                << " failed, err: " << TracedError{GetLastError()};
        return false;
    }
    if (onDemand && !ControlService(service.get(), SERVICE_CONTROL_STOP, &status)) {
        TUVA_TRACE(tracer, 500) << "Failed to stop service " << name
                                << ", err: " << TracedError{GetLastError()};
    }
    return true;
}

bool FindNetworkComponent(INetCfg* configuration, std::u16string_view id) {
    INetCfgComponent* component = nullptr;
    const HRESULT result = configuration->FindComponent(string16_t(id).c_str(), &component);
    if (component) component->Release();
    if (result == S_OK) return true;
    TUVA_TRACE(ModuleTracer(), 700) << "Failed to find network component \"" << id
                                    << "\", err: " << Result(static_cast<std::uint32_t>(result));
    return false;
}

}  // namespace tuva::windows
