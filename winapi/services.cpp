#include "winapi/services.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "com_object.h"
#include "kernel.h"

namespace winapi {

struct ServiceStore {
    struct Service : ServiceSetup {
        std::vector<std::u16string> arguments;
        std::optional<Ticks100ns> startedAt;  // set while a start is pending
    };

    // Completes a pending start whose time has come.
    Service* Find(std::u16string_view name) {
        const auto entry = services.find(name);
        if (entry == services.end()) return nullptr;
        Service& service = entry->second;
        if (service.startedAt && Parts().clock.Uptime() >= *service.startedAt + *service.startsAfter) {
            service.state = SERVICE_RUNNING;
            service.startedAt.reset();
        }
        return &service;
    }

    std::mutex mutex;
    std::map<std::u16string, Service, NoCaseLess> services;
    std::map<std::u16string, DWORD, NoCaseLess> startTypes;  // set by SetStartType
    std::set<std::u16string, NoCaseLess> networkComponents;
};

namespace {

constexpr std::string_view kStoredStartType = "start type:";

struct Manager final : Object {
    std::string Describe() const override { return "Service manager"; }
};

struct ServiceHandle final : Object {
    explicit ServiceHandle(std::u16string_view service) : name(service) {}
    std::string Describe() const override { return "Service " + ToUtf8(name); }

    const std::u16string name;
};

// Calls `use` with the service, under the lock. `use` returns the error or 0.
template <class Use>
BOOL With(SC_HANDLE handle, DWORD access, Use use) {
    const auto opened = Parts().handles.Find<ServiceHandle>(handle);
    if (!opened) return Fail(ERROR_INVALID_HANDLE);
    if ((opened.access & access) != access) return Fail(ERROR_ACCESS_DENIED);
    ServiceStore& store = Parts().services.store();
    std::scoped_lock lock(store.mutex);
    ServiceStore::Service* const service = store.Find(opened->name);
    const DWORD error = service ? use(*service) : ERROR_SERVICE_DOES_NOT_EXIST;
    return error ? Fail(error) : TRUE;
}

}  // namespace

SC_HANDLE OpenSCManagerW(const WCHAR*, const WCHAR*, DWORD access) {
    if (const DWORD error = Enter(__func__)) return Fail<SC_HANDLE>(error);
    return Parts().handles.Add<SC_HANDLE>(std::make_shared<Manager>(), access, __func__);
}

SC_HANDLE OpenServiceW(SC_HANDLE manager, const WCHAR* name, DWORD access) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<SC_HANDLE>(error);
    if (!Parts().handles.Find<Manager>(manager)) return Fail<SC_HANDLE>(ERROR_INVALID_HANDLE);
    {
        ServiceStore& store = Parts().services.store();
        std::scoped_lock lock(store.mutex);
        if (!store.Find(View(name))) return Fail<SC_HANDLE>(ERROR_SERVICE_DOES_NOT_EXIST);
    }
    return Parts().handles.Add<SC_HANDLE>(std::make_shared<ServiceHandle>(View(name)), access, __func__);
}

BOOL CloseServiceHandle(SC_HANDLE handle) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return Parts().handles.Close(static_cast<std::uintptr_t>(handle)) ? TRUE : Fail(ERROR_INVALID_HANDLE);
}

BOOL QueryServiceStatus(SC_HANDLE handle, SERVICE_STATUS* status) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return With(handle, SERVICE_QUERY_STATUS, [&](const auto& service) {
        *status = {.dwCurrentState = service.state};
        return 0;
    });
}

BOOL QueryServiceStatusEx(SC_HANDLE handle, int, BYTE* buffer, DWORD size, DWORD* needed) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return With(handle, SERVICE_QUERY_STATUS, [&](const auto& service) {
        SERVICE_STATUS_PROCESS status{};
        status.dwCurrentState = service.state;
        *needed = sizeof(status);
        if (size < sizeof(status)) return ERROR_INSUFFICIENT_BUFFER;
        std::memcpy(buffer, &status, sizeof(status));
        return ERROR_SUCCESS;
    });
}

BOOL QueryServiceConfigW(SC_HANDLE handle, QUERY_SERVICE_CONFIGW* config, DWORD size, DWORD* needed) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return With(handle, SERVICE_QUERY_CONFIG, [&](const auto& service) {
        const std::size_t text = (service.name.size() + 1) * sizeof(WCHAR);
        *needed = static_cast<DWORD>(sizeof(*config) + text);
        if (size < *needed) return ERROR_INSUFFICIENT_BUFFER;
        auto* const name = reinterpret_cast<WCHAR*>(config + 1);
        std::memcpy(name, service.name.c_str(), text);
        *config = {.dwStartType = service.startType, .lpDisplayName = name};
        return ERROR_SUCCESS;
    });
}

BOOL QueryServiceConfig2W(SC_HANDLE handle, DWORD level, BYTE* buffer, DWORD size, DWORD* needed) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return With(handle, SERVICE_QUERY_CONFIG, [&](const auto& service) {
        if (level != SERVICE_CONFIG_LAUNCH_PROTECTED) return ERROR_INVALID_PARAMETER;
        const SERVICE_LAUNCH_PROTECTED_INFO info{service.launchProtected};
        *needed = sizeof(info);
        if (size < sizeof(info)) return ERROR_INSUFFICIENT_BUFFER;
        std::memcpy(buffer, &info, sizeof(info));
        return ERROR_SUCCESS;
    });
}

BOOL StartServiceW(SC_HANDLE handle, DWORD count, const WCHAR** arguments) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    std::function<void()> onStart;
    const BOOL started = With(handle, SERVICE_START, [&](auto& service) {
        if (service.startType == SERVICE_DISABLED) return ERROR_SERVICE_DISABLED;
        if (service.state != SERVICE_STOPPED) return ERROR_SERVICE_ALREADY_RUNNING;
        service.arguments.assign(arguments, arguments + count);
        if (!service.startsAfter) return ERROR_SERVICE_REQUEST_TIMEOUT;
        const bool atOnce = service.startsAfter->count() == 0;
        service.state = atOnce ? SERVICE_RUNNING : SERVICE_START_PENDING;
        if (!atOnce) service.startedAt = Parts().clock.Uptime();
        onStart = service.onStart;
        return ERROR_SUCCESS;
    });
    if (onStart) onStart();
    return started;
}

BOOL ControlService(SC_HANDLE handle, DWORD control, SERVICE_STATUS* status) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const bool stops = control == SERVICE_CONTROL_STOP;
    if (!stops && control != SERVICE_CONTROL_CONTINUE) return Fail(ERROR_INVALID_PARAMETER);
    return With(handle, stops ? SERVICE_STOP : SERVICE_PAUSE_CONTINUE, [&](auto& service) {
        if (service.state == SERVICE_STOPPED) return ERROR_SERVICE_NOT_ACTIVE;
        service.state = stops ? SERVICE_STOPPED : SERVICE_RUNNING;
        service.startedAt.reset();
        *status = {.dwCurrentState = service.state};
        return ERROR_SUCCESS;
    });
}

// --- Network configuration ----------------------------------------------------------------------------

namespace {

class NetCfgComponent final : public ComObject<INetCfgComponent> {};

class NetCfg final : public ComObject<INetCfg> {
public:
    HRESULT Initialize(void*) override {
        initialized_ = true;
        return S_OK;
    }
    HRESULT Uninitialize() override {
        if (!initialized_) return kNotInitialized;
        initialized_ = false;
        return S_OK;
    }
    HRESULT FindComponent(const WCHAR* id, INetCfgComponent** component) override {
        if (component) *component = nullptr;
        if (!initialized_) return kNotInitialized;
        ServiceStore& store = Parts().services.store();
        std::scoped_lock lock(store.mutex);
        if (!store.networkComponents.contains(View(id))) return S_FALSE;
        if (component) *component = new NetCfgComponent();
        return S_OK;
    }

private:
    static constexpr auto kNotInitialized = static_cast<HRESULT>(0x8004A020);
    bool initialized_ = false;
};

}  // namespace

IUnknown* MakeNetCfg() {
    return new NetCfg();
}

// --- Access for tests and the host --------------------------------------------------------------------

Services::Services(Store& stored) : stored_(stored), store_(std::make_shared<ServiceStore>()) {
    stored.ForEach(kStoredStartType, [&](std::string_view key, std::string_view value) {
        if (const auto type = ParseNumber(value))
            store_->startTypes[ToUtf16(key.substr(kStoredStartType.size()))] = *type;
    });
}

void Services::Add(const ServiceSetup& service) {
    std::scoped_lock lock(store_->mutex);
    ServiceSetup& added = store_->services[service.name] = {service};
    if (const auto set = store_->startTypes.find(service.name); set != store_->startTypes.end())
        added.startType = set->second;
}

void Services::SetStartType(std::u16string_view name, DWORD startType) {
    std::scoped_lock lock(store_->mutex);
    ServiceSetup& service = store_->services.at(std::u16string(name));
    if (service.startType == startType) return;
    stored_.Put(std::string(kStoredStartType) + ToUtf8(service.name), std::to_string(startType));
    service.startType = store_->startTypes[service.name] = startType;
}

DWORD Services::StartTypeOf(std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    return store_->services.at(std::u16string(name)).startType;
}

void Services::Remove(std::u16string_view name) {
    std::scoped_lock lock(store_->mutex);
    store_->services.erase(std::u16string(name));
}

DWORD Services::StateOf(std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    return store_->Find(name)->state;
}

std::vector<std::u16string> Services::ArgumentsOf(std::u16string_view name) const {
    std::scoped_lock lock(store_->mutex);
    return store_->Find(name)->arguments;
}

void Services::AddNetworkComponent(std::u16string_view id) {
    std::scoped_lock lock(store_->mutex);
    store_->networkComponents.emplace(id);
}

}  // namespace winapi
