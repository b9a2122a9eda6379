/*
 * Turns the "tuvaSettings" node of a settings file into an object that upgrade rules can query by
 * service name, key or task name. ProductConfig reads all lists in its constructor and answers
 * later calls from its maps, so the node isn't needed afterwards. The flag `upgrading` decides how
 * much is taken: an upgrade reads everything, while a user's import lists only services that users
 * can choose and takes only the on/off state of tasks. Helpers report bad values by throwing;
 * Guarded turns exceptions into results where the interface is entered.
 */
#include "settings_importer.h"

#include <map>

#include "entries.h"
#include "settings_file.h"

namespace host::migration {
namespace {

using namespace bl::upgrade;
using namespace tuva;

// Returns null if the value is missing.
ost::SerializablePtr ReadRecord(IStorage& node, const char* name) {
    // Only this result means that the value is missing. Damaged bytes throw below, so they aren't
    // mistaken for a missing record.
    if (variant_t there; node.GetValue(name, there) == eFileNotFound) return {};
    ost::RegistryKey key;
    ost::SerializablePtr record;
    Check(ost_tuva::OstrelErrorToTuvaResult(OpenRegistry(ReadValue<ost::Blob>(node, name), key)));
    Check(ost_tuva::OstrelErrorToTuvaResult(ReadHeld(record, key)));
    return record;
}

template <class T>
std::optional<T> ReadOptional(IStorage& node, const char* name) {
    const ost::SerializablePtr record = ReadRecord(node, name);
    if (!record) return std::nullopt;
    // Tells a record of the wrong type, which throws, from a missing one, which gives nullopt.
    Check(record.As<T>() ? sOk : eInvalidType);
    return *record.As<T>();
}

// Rejects the product's own profile, whose password protection only the upgrade rules may change.
string8_t ReadTaskName(IStorage& entry) {
    const auto name = ReadValue<string16_t>(entry, form::kName);
    // Ignores case, so "PRODUCT" is refused like "Product". Throwing here, before Tasks::Add
    // stores anything, keeps the task out of both its containers.
    Check(ost::Compare(name, u"Product", ost::kIgnoreCase) != 0 ? sOk : eProhibited);
    return string8_t(ost::ToUtf8(name));
}

template <class Map, class Key, class Value>
result_t Find(const Map& map, const Key& key, Value& value) {
    const auto found = map.find(key);
    // Copying the value may throw, and interface methods must return a result instead. If the key
    // isn't found, `value` stays as it was.
    return found == map.end() ? eNotFound : Guarded(ModuleTracer(), [&] { value = found->second; });
}

class ProductConfig final : public Implements<IProductConfig> {
public:
    ProductConfig(Host& host, IStorage& settings, bool upgrading)
        : taskManager_(host.framework->taskManager()), upgrading_(upgrading) {
        // A missing list counts as empty, and the result of reading one is ignored, so a bad list
        // doesn't fail the import.
        const auto readAll = [&](const char* name, const std::function<void(IStorage&)>& read) {
            InterfacePtr<IStorage> list;
            if (Succeeded(settings.GetNode(name, list)))
                std::ignore = ForEachEntry(host.tracer.get(), *list, read);
        };
        readAll(form::kServices, [&](IStorage& entry) {
            const auto name = ReadValue<string16_t>(entry, form::kName);
            any_struct_t defaults;
            // If this yields nothing, ReadSettings starts from a new struct of the entry's type.
            std::ignore = host.services->GetServiceConfig(name, defaults);
            // The last of several entries with the same name wins here, unlike in Tasks::Add,
            // where the first one stays.
            services_.insert_or_assign(std::u16string(name), ReadSettings(host, entry, std::move(defaults)));
        });
        // Walks the host's definitions, not the file, so a name unknown to this host never gets
        // into applied_. Needs the complete services_ from the step above.
        for (const ServiceDefinition* service : host.services->GetDefinitions()) {
            const auto found = services_.find(service->name);
            // A service that users can't choose, such as IpmService in an import, stays readable
            // by name but isn't listed.
            if (found == services_.end() || !(upgrading || service->isUsersChoice)) continue;
            // Passes the host's current settings along with the imported ones, so that `restore`
            // can adjust the latter before anyone reads them. A failure here isn't confined to one
            // entry: it ends the constructor.
            if (!upgrading && service->restore) {
                any_struct_t own;
                Check(host.services->GetServiceSettings(service->name, own));
                service->restore(found->second, own);
            }
            applied_.emplace_back(service->name);
        }
        readAll(form::kKeyedSettings, [&](IStorage& entry) {
            keyed_.insert_or_assign(ReadValue<std::uint32_t>(entry, form::kKey),
                                    ReadSettings(host, entry, {}));
        });
        readAll(form::kTasks, [&](IStorage& entry) {
            const auto node = ReadNode(entry, form::kTaskConfig);
            TaskConfiguration task{.enabled = ReadValue<std::uint32_t>(*node, form::kEnabled) != 0};
            // An import doesn't even parse these values. GetTaskConfiguration fills in the
            // settings and level from the host's own task.
            if (upgrading) {
                task.settings = ReadRecord(*node, form::kSettings);
                task.level = ReadLevel(*node);
                task.launch = ReadOptional<ost::cCfg>(*node, form::kLaunch);
            }
            tasks_.Add(entry, std::move(task));
        });
        // Without an upgrade onDemand_ stays empty, so its list has no names and each lookup gives
        // eNotFound.
        if (!upgrading) return;
        readAll(form::kOnDemandTasks, [&](IStorage& entry) {
            onDemand_.Add(entry, {ReadOptional<ost::cTaskSchedule>(entry, form::kSchedule),
                                  ReadOptional<ost::cTaskRunAs>(entry, form::kCredentials)});
        });
    }

    // The list contains only services to apply. The upgrade rules read others by name.
    result_t GetServiceList(vector_t<string16_t>& names) override { return names = applied_, sOk; }
    result_t GetServiceConfig(std::u16string_view name, any_struct_t& config) override {
        return Find(services_, name, config);
    }

    result_t GetSettings(std::uint32_t key, any_struct_t& settings) override {
        return Find(keyed_, key, settings);
    }
    result_t SetSettings(std::uint32_t key, const any_struct_t& settings) override {
        // Changes only this object's map, adding the key if needed. Later GetSettings calls see
        // the new value.
        return Guarded(ModuleTracer(), [&] { keyed_[key] = settings; });
    }

    result_t GetTaskList(std::string_view type, vector_t<bl::product::TaskDescriptor>& tasks) override {
        return tasks = tasks_.OfType(type), sOk;
    }
    // Users can choose only whether a task is on, so an import keeps its other settings.
    result_t GetTaskConfiguration(std::string_view name, TaskConfiguration& config) override {
        const result_t found = Find(tasks_.configs, name, config);
        // During an upgrade the file's values are final. Otherwise only `enabled` is kept from the
        // file, and the code below replaces settings and level.
        if (Failed(found) || upgrading_) return found;
        ost::cCfg own;
        const result_t read = ost_tuva::OstrelErrorToTuvaResult(taskManager_.GetProfileInfo(name, own));
        if (Failed(read)) return read;
        config.settings = std::move(own.settings);
        config.level = own.level;
        return sOk;
    }

    result_t GetOnDemandTaskList(std::string_view type, vector_t<string8_t>& names) override {
        names.clear();
        for (const auto& task : onDemand_.OfType(type)) names.push_back(task.taskName);
        return sOk;
    }
    result_t GetOnDemandTaskConfig(std::string_view name, OnDemandTaskConfig& config) override {
        return Find(onDemand_.configs, name, config);
    }

private:
    template <class Config>
    struct Tasks {
        // Ignores repeated names.
        void Add(IStorage& entry, Config config) {
            bl::product::TaskDescriptor task{
                ReadTaskName(entry), string8_t(ost::ToUtf8(ReadValue<string16_t>(entry, form::kType)))};
            // Adds to `all` only if the name is new, so the list and the map hold the same tasks.
            if (configs.emplace(task.taskName, std::move(config)).second) all.push_back(std::move(task));
        }
        vector_t<bl::product::TaskDescriptor> OfType(std::string_view type) const {
            auto tasks = all;
            // An empty type selects every task. With "updater", only tasks of exactly that type
            // remain, in the file's order.
            std::erase_if(tasks, [&](const auto& task) { return !type.empty() && task.taskType != type; });
            return tasks;
        }

        vector_t<bl::product::TaskDescriptor> all;
        std::map<std::string, Config, std::less<>> configs;
    };

    // Takes missing values from `defaults`, if these have the same type.
    static any_struct_t ReadSettings(Host& host, IStorage& entry, any_struct_t defaults) {
        const SerId type{ReadValue<std::uint32_t>(entry, form::kType)};
        // Deserializing over the defaults keeps those values that the entry doesn't mention.
        // Defaults of another type would not fit the stored record, so a new struct replaces them.
        any_struct_t settings = defaults && defaults.GetSerId() == type
                                    ? std::move(defaults)
                                    : any_struct_t(GetSerObjDescriptor(*host.locator, type));
        Check(Get<IStorageSerializer2>(*host.locator)
                  ->Deserialize(settings, ReadNode(entry, form::kConfig).get()));
        return settings;
    }

    static std::uint32_t ReadLevel(IStorage& node) {
        variant_t there;
        // Files may lack a level, which then gets the default of TaskConfiguration. One that is
        // present must be readable as a number.
        return Succeeded(node.GetValue(form::kLevel, there)) ? ReadValue<std::uint32_t>(node, form::kLevel)
                                                             : TaskConfiguration().level;
    }

    // Belongs to the host's framework, so this object must not be used after the host is gone.
    ost::ITaskManager& taskManager_;
    const bool upgrading_;
    std::map<std::u16string, any_struct_t, std::less<>> services_;
    // The subset of services_ that may be applied, in the order of the host's definitions.
    vector_t<string16_t> applied_;
    std::map<std::uint32_t, any_struct_t> keyed_;
    Tasks<TaskConfiguration> tasks_;
    Tasks<OnDemandTaskConfig> onDemand_;
};

}  // namespace

// This host stores no service settings in the older registry.
result_t SettingsImporter::Import(const ost::RegistryKey&, IStorage* settings,
                                  InterfacePtr<IProductConfig>& config) {
    if (!settings) return eInvalidArgument;
    // `config` is assigned only after the constructor has succeeded, so a failure leaves the
    // caller's pointer alone.
    return Guarded(host_.tracer.get(), [&] { config = Make<ProductConfig>(host_, *settings, upgrading_); });
}

}  // namespace host::migration
