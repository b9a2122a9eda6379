// The host's part of a settings file. "tuvaSettings" contains these lists of entries. This host reads the
// list "settings", but never writes it.
//
//   services            name, type, and the record in "config"
//   settings            the same, but with a number, "key", instead of the name
//   monitoring_tasks    name, type, and "default_config" with isStartAllowed, level, settings, and launch
//   on_demand_tasks     name, type, schedule, and credentials
//
// Records of the older framework are values that contain the bytes of a registry.
#pragma once

#include "host/process/host.h"
#include "ostrel/records/profile.h"

namespace host::migration {

namespace form {
inline constexpr char kServices[] = "services", kKeyedSettings[] = "settings", kTasks[] = "monitoring_tasks",
                      kOnDemandTasks[] = "on_demand_tasks";
inline constexpr char kName[] = "name", kKey[] = "key", kType[] = "type", kConfig[] = "config";
inline constexpr char kTaskConfig[] = "default_config", kEnabled[] = "isStartAllowed", kLevel[] = "level",
                      kSettings[] = "settings", kLaunch[] = "launch";
inline constexpr char kSchedule[] = "schedule", kCredentials[] = "credentials";
}  // namespace form

// All functions throw on failure.
class SettingsFileWriter {
public:
    // Only NextVersion gets passwords and run-as accounts.
    enum class Reader { User, NextVersion };

    // `version` is the version of the settings, such as "21.26".
    SettingsFileWriter(Host& host, Reader reader, ost::cProfileEx product, std::u16string_view version);

    void AddServices(ServiceManager& services, std::span<const tuva::ClassId> except = {});
    tuva::InterfacePtr<tuva::IStorage> AddPersistentData(std::u16string_view component);

    const tuva::string8_t& Finish();

private:
    void AddTasks(const ost::cProfileEx& parent);
    tuva::InterfacePtr<tuva::IStorage> AddEntry(const char* list, std::u16string_view name);

    Host& host_;
    const Reader reader_;
    tuva::string8_t content_;
    tuva::InterfacePtr<tuva::IStorage> root_, settings_, persistentData_;
};

}  // namespace host::migration
