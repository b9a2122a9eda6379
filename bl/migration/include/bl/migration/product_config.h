// Settings of tasks and services that the host has read from a settings file, but not yet applied.
#pragma once

#include <optional>

#include "bl/product/task_profiles.h"
#include "ostrel/registry.h"
#include "tuva/host/storage.h"

namespace bl::upgrade {

struct TaskConfiguration {
    bool enabled = false;
    ost::SerializablePtr settings;
    std::uint32_t level = 3;
    std::optional<ost::cCfg> launch;  // for the schedule and the run-as account
};

struct OnDemandTaskConfig {
    std::optional<ost::cTaskSchedule> schedule;
    std::optional<ost::cTaskRunAs> credentials;
};

// Kept in memory. An empty `type` means all. Returns 0x8000004C for missing entries.
struct IProductConfig : tuva::IObject {
    virtual tuva::result_t GetServiceList(tuva::vector_t<tuva::string16_t>& names) = 0;
    virtual tuva::result_t GetTaskList(std::string_view type,
                                       tuva::vector_t<product::TaskDescriptor>& tasks) = 0;
    virtual tuva::result_t GetSettings(std::uint32_t key, tuva::any_struct_t& settings) = 0;
    virtual tuva::result_t SetSettings(std::uint32_t key, const tuva::any_struct_t& settings) = 0;
    virtual tuva::result_t GetTaskConfiguration(std::string_view name, TaskConfiguration& config) = 0;
    virtual tuva::result_t GetServiceConfig(std::u16string_view name, tuva::any_struct_t& config) = 0;
    virtual tuva::result_t GetOnDemandTaskList(std::string_view type,
                                               tuva::vector_t<tuva::string8_t>& names) = 0;
    virtual tuva::result_t GetOnDemandTaskConfig(std::string_view name, OnDemandTaskConfig& config) = 0;
};

// Implemented by the host.
struct IOstrelSettingsImporter : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAA86C9C6};
    // `product` is the old key "Product". Invalid entries are traced and left out.
    virtual tuva::result_t Import(const ost::RegistryKey& product, tuva::IStorage* settings,
                                  tuva::InterfacePtr<IProductConfig>& config) = 0;
};

}  // namespace bl::upgrade
