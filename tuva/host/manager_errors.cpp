#include "tuva/host/manager_errors.h"

#include <span>

#include "tuva/hex.h"
#include "tuva/host/service_settings.h"
#include "tuva/service_locator.h"
#include "tuva/text.h"

namespace tuva {
namespace {

constexpr std::string_view kTaskManagerFailures[] = {
    "Pending removal", "Task already exists",      "Task is disabled",     "Wrong task kind",
    "Unknown task",    "Unknown task type",        "Unknown task session", "Invalid task state",
    "Storage error",   "Task configuration error",
};
constexpr std::string_view kSchedulerFailures[] = {"Schedule not set", "Unknown schedule time"};
constexpr std::string_view kSettingsManagerFailures[] = {
    "Settings not found", "Settings serialization failed", "Settings deserialization failed"};
constexpr std::string_view kServiceManagerFailures[] = {
    "There are more then one service that provide the interface requested",
    "Service is trying to request its own interface",
    "Can't find service specified",
    "Can't find component specified",
    "Settings management is disabled, ESM does not provide services, that requires the settings",
    "Settings in storage have different type then type specified in component's configuration (attribute "
    "settings_type_id)",
    "Service has no settings",
    "Service does not support interface requested",
    "Service does not support IXxxConstruct interface",
    "Service does not support IXxxSettings interface",
    "Service does not support IObjectState interface",
    "Service does not support IStorageObjectState interface",
    "Service does not support IUpdateDelegate interface",
    "Service does not support IStorageUpdateDelegate interface",
    "",
    "Service object factory returned an error (IObjectFactory::CreateInstance)",
    "Can't obtain updater::IUpdateableCategoriesProvider interface",
    "Can't obtain storage::IDataStorageFactory interface",
    "Update is already in progress",
    "Service Manager is not available in service-locator provided",
    "Service Manager's configuration contains an error(s), or it is not an xml-file",
    "Configuration contains a service or a component, which is already registered",
    "Service is not alive (but may be under construction or destruction)",
    "Service returned an error in IStorageObjectState::SetStorage",
    "Service returned an error in IXxxConstruct::Construct or in IXxxSettings::SetSettings",
    "Service returned an error in IUpdateDelegate::VerifyUpdate or in IStorageUpdateDelegate::VerifyUpdate",
    "Module does not export object factory v2",
    "External service creator returned an error (IServiceHandler::CreateService)",
    "External service configurator returned an error (IServiceHandler::ConfigureService)",
    "The service is not locked. See IServiceManager::UnlockService for details",
    "Can't find category specified",
    "Storage for service's bases is not found",
    "Service returned an error in IObjectState::Verify",
    "Can't put updatable file to cache",
    "Module does not export 'tuvaGetObjectFactory' symbol",
    "Can't get effective service settings",
    "Can't create host for service",
    "Category is of inappopriate type",
    "Category of old service does not match category of updated service",
    "Remoting subsystem is not initialized",
    "Can't find host specified",
    "Can't find access point specified",
    "Access to access point is denied",
    "Host control access point is not available",
    "Service is disabled",
    "There is no one or more than one access point that provide the service",
    "",
    "An operation can not be completed because ESM cache is disabled by configuration",
    "An operation is supported only in main host",
    "A host process can not be opened",
    "Attempt to modify settings declared as constant",
    "Can't create update validator",
    "Update validator returned an error in IUpdateDelegate::VerifyUpdate or in "
    "IStorageUpdateDelegate::VerifyUpdate",
    "Service request denied by IGetServiceHook::OnGetService",
    "Attempt to delete locked service",
};

struct Facility {
    std::uint32_t bits;
    std::string_view success;                    // for code 1
    std::span<const std::string_view> failures;  // starting with code 1
    std::string_view otherwise;
};
constexpr Facility kFacilities[] = {
    {0x26410000, "Request accepted", kTaskManagerFailures, "Unknown TaskManager result code"},
    {0x26420000, "", kSchedulerFailures, "Unknown TaskScheduler result code"},
    {0x26430000, "", kSettingsManagerFailures, "Unknown SettingsManager result code"},
    {0x26440000, "Service is not alive (but may be under construction or destruction)",
     kServiceManagerFailures, ""},
};

}  // namespace

string8_t GetHostResultText(result_t result) {
    const std::uint32_t code = Code(result), index = (code & 0xFFFF) - 1;
    for (const Facility& facility : kFacilities) {
        if (facility.bits != (code & 0x7FFF0000)) continue;
        if (Failed(result) && index < facility.failures.size()) return string8_t(facility.failures[index]);
        const bool known = Succeeded(result) && index == 0 && !facility.success.empty();
        return string8_t(known ? facility.success : facility.otherwise);
    }
    return FormatHex32(code) + " (" + string8_t(GetResultCodeText(result)) + ")";
}

ManagerError::ManagerError(std::string_view message, std::string_view identity, result_t result,
                           Location where)
    : ResultCodeException(eUnspecifiedError, {}, where) {
    *this << "\"" << message << "\" " << identity << (Failed(result) ? ": failed, " : ": succeeded, ")
          << GetHostResultText(result) << " (" << FormatHex32(Code(result)) << ")";
}

TaskError::TaskError(std::string_view message, std::string_view task, result_t result, Location where)
    : ManagerError(message, "{task '" + string8_t(task) + "'}", result, where) {}

NamedObjectError::NamedObjectError(std::string_view message, std::u16string_view name, result_t result,
                                   Location where)
    : ManagerError(message, "'" + text::Utf16ToUtf8(name) + "'", result, where) {}

SerializableObjectError::SerializableObjectError(std::string_view message, SerId type, result_t result,
                                                 Location where)
    : ManagerError(message, "{serid:" + FormatHex32(static_cast<std::uint32_t>(type)) + "}", result, where) {}

void SetServiceSettings(IServiceLocator& locator, std::u16string_view service, SerId type,
                        const void* settings) {
    const SerObjDescriptor* descriptor = nullptr;
    if (const result_t found = Guarded(nullptr, [&] { descriptor = &GetSerObjDescriptor(locator, type); });
        Failed(found))
        throw SerializableObjectError("Can't get metainfo", type, found);
    const any_struct_t wrapped(anydescrptr_t{settings, descriptor});
    if (const result_t stored = Get<IServiceManager>(locator)->SetServiceSettings(service, wrapped);
        Failed(stored))
        throw NamedObjectError("Can't set service settings", service, stored);
}

}  // namespace tuva
