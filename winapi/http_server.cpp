#include "winapi/http_server.h"

#include "kernel.h"

namespace winapi {
namespace {

constexpr DWORD ERROR_DLL_INIT_FAILED = 1114;

struct Configuration {
    std::mutex mutex;
    int users = 0;
    std::map<std::u16string, std::u16string, NoCaseLess> reservations;
};

std::shared_ptr<Configuration> MachineConfiguration() {
    static PerMachine<std::shared_ptr<Configuration>> configuration;
    return configuration.Get([] { return std::make_shared<Configuration>(); });
}

template <class Change>
ULONG ChangeReservations(int kind, const void* record, ULONG size, Change change) {
    const auto* const set = static_cast<const HTTP_SERVICE_CONFIG_URLACL_SET*>(record);
    if (kind != HttpServiceConfigUrlAclInfo || !set || size != sizeof *set || View(set->pUrlPrefix).empty())
        return ERROR_INVALID_PARAMETER;
    const Descriptor guard{.dacl = {{{.mask = GENERIC_ALL, .sid = kLocalSystem},
                                     {.mask = GENERIC_ALL, .sid = kAdministrators}}}};
    if (!AccessCheck(CurrentThread().EffectiveToken(), &guard, GENERIC_WRITE, kKeyRights))
        return ERROR_ACCESS_DENIED;
    const auto configuration = MachineConfiguration();
    std::scoped_lock lock(configuration->mutex);
    return configuration->users == 0 ? ERROR_DLL_INIT_FAILED : change(configuration->reservations, *set);
}

}  // namespace

ULONG HttpInitialize(HTTPAPI_VERSION, ULONG flags, void*) {
    if (const DWORD error = Enter(__func__)) return error;
    if (flags != HTTP_INITIALIZE_CONFIG) return ERROR_INVALID_PARAMETER;
    const auto configuration = MachineConfiguration();
    std::scoped_lock lock(configuration->mutex);
    ++configuration->users;
    return 0;
}

ULONG HttpTerminate(ULONG flags, void*) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    const auto configuration = MachineConfiguration();
    std::scoped_lock lock(configuration->mutex);
    if (flags != HTTP_INITIALIZE_CONFIG || configuration->users == 0) return ERROR_INVALID_PARAMETER;
    --configuration->users;
    return 0;
}

ULONG HttpSetServiceConfiguration(HANDLE, int kind, const void* record, ULONG size, void*) {
    if (const DWORD error = Enter(__func__)) return error;
    return ChangeReservations(kind, record, size, [](auto& reservations, const auto& set) -> ULONG {
        const std::u16string_view descriptor = View(set.pStringSecurityDescriptor);
        if (descriptor.empty()) return ERROR_INVALID_PARAMETER;
        return reservations.try_emplace(set.pUrlPrefix, descriptor).second ? 0 : ERROR_ALREADY_EXISTS;
    });
}

ULONG HttpDeleteServiceConfiguration(HANDLE, int kind, const void* record, ULONG size, void*) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    return ChangeReservations(kind, record, size, [](auto& reservations, const auto& set) -> ULONG {
        return reservations.erase(set.pUrlPrefix) ? 0 : ERROR_FILE_NOT_FOUND;
    });
}

std::map<std::u16string, std::u16string> UrlReservations() {
    const auto configuration = MachineConfiguration();
    std::scoped_lock lock(configuration->mutex);
    return {configuration->reservations.begin(), configuration->reservations.end()};
}

}  // namespace winapi
