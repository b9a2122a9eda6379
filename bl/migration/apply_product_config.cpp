#include "apply_product_config.h"

#include "bl/migration/product_settings_upgrader.h"
#include "ostrel/services.h"
#include "tuva/host/serialization.h"
#include "tuva/host/service_settings.h"
#include "tuva/host/storage_passwords.h"
#include "tuva/text.h"

namespace bl::upgrade::tuva_settings_operations {
namespace {

using namespace tuva;
using product::ITaskManager2;
using product::TaskDescriptor;

constexpr char kPrefix[] = "tuva_settings_operations: ";

bool HasName(const std::set<string16_t>& names, std::string_view name) {
    return names.contains(string16_t(ost::String(name)));
}

// Remembers the first failure to store an entry, which is returned once the other entries are applied.
void KeepStoreFailure(result_t& first, result_t result) {
    if (Succeeded(first) && IsFailureToStore(result)) first = result;
}

// --- On-demand tasks

result_t ApplyOnDemandTaskSchedules(IServiceLocator& sl, IProductConfig& productConfig,
                                    const EntitiesToSkip& entitiesToSkip) {
    const auto held = TryGet<ITracer>(sl);
    ITracer* const tracer = held.get();
    InterfacePtr<ost::IOnDemandTaskManager> tm;
    if (const result_t found = GetInterfaceNoThrow(sl, tm); Failed(found))
        return TraceFailure(tracer, found, "tuva::GetInterface(sl, tm.Ref())");
    vector_t<TaskDescriptor> tasks;
    std::ignore = productConfig.GetTaskList({}, tasks);
    vector_t<string8_t> names;
    if (const result_t listed = TUVA_TRY(tracer, productConfig.GetOnDemandTaskList({}, names));
        Failed(listed))
        return listed;
    for (const string8_t& name : names) {
        TUVA_TRACE(tracer, 700) << kPrefix << "on-demand task " << name;
    }

    result_t stored = sOk;
    for (const string8_t& name : names) {
        const bool byName = HasName(entitiesToSkip.names, name);
        const auto task = std::ranges::find(tasks, name, &TaskDescriptor::taskName);
        if (byName || (task != tasks.end() && entitiesToSkip.types.contains(task->taskType))) {
            TUVA_TRACE(tracer, 700) << "Import on-demand task " << name << " settings is skipped by "
                                    << (byName ? "name" : "type") << " due to upgrade rules";
            continue;
        }
        OnDemandTaskConfig config;
        const result_t read = TUVA_TRY(tracer, productConfig.GetOnDemandTaskConfig(name, config));
        if (Failed(read)) return read;
        std::uint32_t options = 0;
        if (config.schedule) options |= ost::kScheduleMember;
        if (config.credentials) options |= ost::kRunAsMember;
        if (!options) {
            TUVA_TRACE(tracer, 700) << kPrefix << "NOT applying settings to on-demand task " << name
                                    << " - schedule/credentials not specified";
            continue;
        }
        TUVA_TRACE(tracer, 700) << kPrefix << "Applying settings to on-demand task " << name
                                << ", options: " << options;
        const result_t applied = tm->ApplyTaskConfig(name, config.schedule ? &*config.schedule : nullptr,
                                                     config.credentials ? &*config.credentials : nullptr);
        KeepStoreFailure(stored, applied);
        if (Failed(applied)) {
            TUVA_TRACE(tracer, 300) << kPrefix << "failed to apply on demand task " << name
                                    << " config, err: " << applied;
        }
    }
    return stored;
}

// --- Tasks

class SettingsProvider final : public Implements<product::ITaskSettingsProvider> {
public:
    explicit SettingsProvider(TaskConfiguration config) : config_(std::move(config)) {}

    result_t GetSettings(ost::cCfg& out) override {
        return Guarded(ModuleTracer(), [&] {
            out = config_.launch.value_or(ost::cCfg());
            out.enabled = config_.enabled;
            out.level = config_.level;
            out.settings = config_.settings;
        });
    }

private:
    const TaskConfiguration config_;
};

result_t ApplyToProfile(product::ITaskProfile& profile, std::uint32_t options, TaskConfiguration config) {
    product::ITaskProfile::Operation operation;
    Check(profile.ApplySettings(options, Make<SettingsProvider>(std::move(config)).get(), operation));
    if (const result_t waited = operation->Wait(); waited != sOk) throw CheckResultFailedException(waited);
    return operation->GetResult();
}

result_t ApplyTaskSettings(IServiceLocator& sl, IProductConfig& productConfig,
                           const EntitiesToSkip& entitiesToSkip,
                           const std::set<ost::String>& upgradedOstrelProfiles) {
    const auto held = TryGet<ITracer>(sl);
    ITracer* const tracer = held.get();
    InterfacePtr<ITaskManager2> tm;
    vector_t<TaskDescriptor> tasks;
    result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(sl, tm, ITaskManager2::kServiceKey));
    if (Succeeded(result)) result = TUVA_TRY(tracer, productConfig.GetTaskList({}, tasks));
    if (Failed(result)) return result;
    for (const auto& [name, type] : tasks) {
        TUVA_TRACE(tracer, 700) << kPrefix << "task " << name << ", type " << type;
    }

    result_t stored = sOk;
    for (const auto& [name, type] : tasks) {
        if (HasName(entitiesToSkip.names, name) || entitiesToSkip.types.contains(type)) {
            TUVA_TRACE(tracer, 700) << "Import task " << name << " settings is skipped due to upgrade rules";
            continue;
        }
        const bool isOstrelToo = upgradedOstrelProfiles.contains(ost::String(std::string_view(name)));
        if (isOstrelToo) {
            TUVA_TRACE(tracer, 500) << "Phase\tTask " << name
                                    << " is being imported both as Ostrel and as Tuva profile!";
        }
        InterfacePtr<product::ITaskProfile> profile;
        if (Failed(tm->GetTaskProfile(name, profile))) {
            TUVA_TRACE(tracer, 500) << kPrefix << "failed to get task profile for " << name;
            continue;
        }
        TaskConfiguration config;
        if (Failed(result = TUVA_TRY(tracer, productConfig.GetTaskConfiguration(name, config))))
            return result;
        if (!config.settings) {
            TUVA_TRACE(tracer, 700) << kPrefix << "NOT applying settings to on-demand task " << name
                                    << " - settings invalid";
            continue;
        }
        std::uint32_t options = ost::kSettingsMember;
        if (config.launch) options |= ost::kRunAsMember;
        if (config.launch && !isOstrelToo) options |= ost::kScheduleMember;
        TUVA_TRACE(tracer, 700) << kPrefix << "Applying settings to task " << name << ", options: " << options
                                << ", enabled: " << config.enabled << ", level: " << config.level;
        const result_t applied = ApplyToProfile(*profile, options, std::move(config));
        KeepStoreFailure(stored, applied);
        TUVA_TRACE(tracer, 700) << kPrefix << "apply settings to task " << name << " result is: " << applied;
    }
    return stored;
}

// --- Services

variant_t Masked(const variant_t& password) {
    const auto* const text = password.Get<string16_t>();
    return text && text->empty() ? password : variant_t(u"{HIDDEN. Non-empty}");
}

string16_t SettingsToText(IServiceLocator& sl, ITracer* tracer, const any_struct_t& settings) {
    string16_t text;
    const result_t rendered = Guarded(tracer, [&] {
        InterfacePtr<IStorage> root;
        Check(Get<IXmlStorageFactory>(sl)->CreateXmlStorageFromString(text, false, root));
        Check(Get<IStructureXmlSerializer>(sl)->Serialize(settings.view(), root.get()));
        storage::ReplacePasswords(*root, Masked);
        Check(root->Flush());
    });
    return Succeeded(rendered) ? text : string16_t(u"Failed to serialize");
}

result_t ApplyServiceSettings(IServiceLocator& sl, IProductConfig& productConfig,
                              const std::set<string16_t>& namesToSkip) {
    const auto held = TryGet<ITracer>(sl);
    ITracer* const tracer = held.get();
    InterfacePtr<IServiceManager> settingsManager;
    if (const result_t found = GetInterfaceNoThrow(sl, settingsManager); Failed(found))
        return TraceFailure(tracer, found, "tuva::GetInterface(sl, settingsManager.Ref())");
    vector_t<string16_t> names;
    if (const result_t listed = TUVA_TRY(tracer, productConfig.GetServiceList(names)); Failed(listed))
        return listed;

    result_t stored = sOk;
    for (const string16_t& name : names) {
        if (namesToSkip.contains(name)) {
            TUVA_TRACE(tracer, 500) << "Import service settings " << name
                                    << " is skipped due to upgrade rules";
            continue;
        }
        any_struct_t serviceConfig;
        const result_t read = TUVA_TRY(tracer, productConfig.GetServiceConfig(name, serviceConfig));
        if (Failed(read)) return read;
        if (!serviceConfig) {
            TUVA_TRACE(tracer, 300) << kPrefix << "service " << name << " settings are empty";
            continue;
        }
        TUVA_TRACE(tracer, 700) << kPrefix << "Applying settings to service " << name;
        TUVA_TRACE(tracer, 700) << name << " config >>> ";
        TUVA_TRACE(tracer, 700) << SettingsToText(sl, tracer, serviceConfig);
        TUVA_TRACE(tracer, 700) << "<<< end of " << name << " config";
        const result_t set = settingsManager->SetServiceSettings(name, serviceConfig);
        KeepStoreFailure(stored, set);
        if (Failed(set)) {
            TUVA_TRACE(tracer, 300) << kPrefix << "failed to set service " << name
                                    << " settings, err: " << set;
        }
    }
    return stored;
}

}  // namespace

result_t ApplyProductConfig(IServiceLocator& sl, IProductConfig& productConfig,
                            const EntitiesToSkip& tuvaEntitiesToSkip,
                            const std::set<ost::String>& upgradedOstrelProfiles) {
    const auto held = TryGet<ITracer>(sl);
    ITracer* const tracer = held.get();
    result_t stored = sOk;
    const auto ends = [&](result_t result) {
        KeepStoreFailure(stored, result);
        return Failed(result) && !IsFailureToStore(result);
    };
    TUVA_TRACE(tracer, 700) << "ApplyProductConfig start";

    TUVA_TRACE(tracer, 700) << "ApplyTmv1 shchedules start";
    result_t result = TUVA_TRY(tracer, ApplyOnDemandTaskSchedules(sl, productConfig, tuvaEntitiesToSkip));
    if (ends(result)) return result;

    TUVA_TRACE(tracer, 700) << "ApplyTmv2 task settings";
    result =
        TUVA_TRY(tracer, ApplyTaskSettings(sl, productConfig, tuvaEntitiesToSkip, upgradedOstrelProfiles));
    if (ends(result)) return result;

    TUVA_TRACE(tracer, 700) << "Apply service settings";
    result = TUVA_TRY(tracer, ApplyServiceSettings(sl, productConfig, tuvaEntitiesToSkip.names));
    if (ends(result)) return result;

    TUVA_TRACE(tracer, 700) << "ApplyProductConfig finished";
    return stored;
}

}  // namespace bl::upgrade::tuva_settings_operations
