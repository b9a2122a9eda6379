/*
 * Gives upgraders access to data areas and settings through the same two interfaces for both
 * installations. The data set chooses its side by whether its pointer to the old installation is
 * null. The settings stores choose theirs by the service manager they get, and a View value
 * decides what they read and whether they accept writes. Only the store for the new installation's
 * actual settings accepts them. The store for the old settings also offers the profiles, which it
 * gathers once, in its constructor.
 */
#include "upgrade_views.h"

#include "bl/partner/bundle_storage.h"
#include "host/process/installation.h"
#include "ostrel/settings_store.h"
#include "tuva/text.h"

namespace host::migration {
namespace {

using namespace tuva;

// Data of the old installation, in which nothing is created, or of the new one if `old` is null.
class DataSet final : public Implements<IPersistentDataSet> {
public:
    DataSet(Host& host, const OldInstallation* old) : host_(host), old_(old) {}

    // Maps a service name to a place: one name leads to a component area, two lead to registry
    // keys, and all others are answered with eNotFound. An upgrader that needs another named area
    // must have it added here.
    result_t OpenStorage(std::u16string_view service, InterfacePtr<IStorage>& storage) override {
        if (service == u"bl.BundleStandaloneStorage")
            return OpenComponentStorage(product_platform::kBundleStorageClass, storage);
        if (service != u"bl.SystemUserIdProvider" && service != u"bl.product_facts.ProductFactsProviderLogic")
            return eNotFound;
        return Guarded(host_.tracer.get(), [&] {
            const string8_t path =
                "hklm\\" + text::Utf16ToUtf8(PathIn(old_ ? OldDataKey() : DataKey(), service));
            // `!old_` is true only for the new installation. This is what keeps the call from
            // creating keys in the old one.
            const result_t opened =
                Get<IRegistryStorageFactory>(*host_.locator)->CreateRegistryStorage(path, storage, !old_);
            // A missing key gets the same answer as an unknown name, so callers have a single code
            // for absent data.
            return opened == ePathNotFound ? eNotFound : opened;
        });
    }

    result_t OpenComponentStorage(ClassId service, InterfacePtr<IStorage>& storage) override {
        // Old areas are handed out from the map in the old installation, and new ones are opened
        // by the host's storages.
        if (old_) {
            const auto found = old_->areas.find(service);
            // The comma expression assigns the area and then yields sOk. If the area is missing,
            // `storage` keeps its former value.
            return found == old_->areas.end() ? eNotFound : (storage = found->second, sOk);
        }
        InterfacePtr<IPersistentStorage> area;
        const result_t opened = host_.storages->Open(service, area);
        storage = area;
        return opened;
    }

private:
    Host& host_;
    const OldInstallation* const old_;
};

// Actual and Writable read the same settings and differ only in whether a write is passed on.
// Defaults reads the configured values instead, and refuses writes too.
enum class View { Defaults, Actual, Writable };

// `Also` lets a derived class add interfaces to the same object, as OldSettings does for profiles,
// without implementing ISettingsStore again.
template <class... Also>
class SettingsStore : public Implements<ISettingsStore, Also...> {
public:
    SettingsStore(ServiceManager& services, View view) : services_(services), view_(view) {}

    result_t GetServiceSettings(ClassId service, any_struct_t& settings) override {
        return GetServiceSettingsByName(NameOf(service), settings);
    }
    result_t SetServiceSettings(ClassId service, anydescrptr_t settings) override {
        return SetServiceSettingsByName(NameOf(service), settings);
    }

    result_t GetServiceNames(vector_t<string16_t>& names) override { return services_.GetServiceList(names); }
    result_t GetServiceSettingsByName(std::u16string_view service, any_struct_t& settings) override {
        const result_t result = view_ == View::Defaults ? services_.GetServiceConfig(service, settings)
                                                        : services_.GetServiceSettings(service, settings);
        // A known service without settings looks like a missing one to upgraders, which thus need
        // no special case for it.
        return result == eServiceHasNoSettings ? eNotFound : result;
    }
    result_t SetServiceSettingsByName(std::u16string_view service, anydescrptr_t settings) override {
        if (view_ != View::Writable) return eProhibited;
        return Guarded(ModuleTracer(),
                       [&] { return services_.SetServiceSettings(service, any_struct_t(settings)); });
    }

private:
    // Returns no name for unknown services.
    std::u16string_view NameOf(ClassId service) const {
        // The access by class ID is only a detour to the access by name, so the definitions must
        // be complete for it to find a service.
        for (const ServiceDefinition* definition : services_.GetDefinitions())
            if (definition->clsid == service) return definition->name;
        return {};
    }

    ServiceManager& services_;
    const View view_;
};

class OldSettings final : public SettingsStore<ost::IOstrelSettingsStore> {
public:
    explicit OldSettings(const OldInstallation& old) : SettingsStore(*old.services, View::Actual) {
        // The list holds pointers into the old product's tree, so that tree must not change while
        // this object exists. Without a product, the list stays empty.
        if (old.product) Collect(*old.product);
    }

    result_t GetProfileNames(vector_t<string8_t>& names) override {
        names.clear();
        for (const ost::cProfileEx* profile : profiles_) names.emplace_back(ToUtf8(profile->name));
        return sOk;
    }
    // Names are compared without regard to case. A profile without settings is passed over, so a
    // later one of the same name can still be found.
    result_t GetProfileSettings(std::string_view name, ost::SerializablePtr& settings) override {
        for (const ost::cProfileEx* profile : profiles_)
            if (Compare(profile->name, ost::String(name), ost::kIgnoreCase) == 0 && profile->cfg.settings)
                return settings = profile->cfg.settings, sOk;
        return eNotFound;
    }

private:
    // Adds a parent before its children: if A contains B and C, and B contains D, the order is A,
    // B, D, C. If names repeat, the first profile with settings in this order wins.
    void Collect(const ost::cProfileEx& profile) {
        profiles_.push_back(&profile);
        for (const ost::cProfileEx& child : profile.children) Collect(child);
    }

    std::vector<const ost::cProfileEx*> profiles_;
};

}  // namespace

UpgradeViews::UpgradeViews(Host& host, OldInstallation& old)
    : oldData(Make<DataSet>(host, &old)),
      newData(Make<DataSet>(host, nullptr)),
      oldDefaults(Make<SettingsStore<>>(*old.services, View::Defaults)),
      oldSettings(Make<OldSettings>(old)),
      newDefaults(Make<SettingsStore<>>(*host.services, View::Defaults)),
      newSettings(Make<SettingsStore<>>(*host.services, View::Writable)) {}

}  // namespace host::migration
