// Tells the updater which components this installation needs, and restarts failed tasks after updates of
// their components. `generalLock_` is held only to access members.
#include "bl/updater/components_updater.h"

#include <set>

#include "bl/agreements/agreements_service.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_features.h"
#include "bl/core/product_id.h"
#include "bl/notifications/product_states.h"
#include "bl/product/task_profiles.h"
#include "bl/updater/updater_events.h"
#include "tuva/bool_text.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "update_filters.h"
#include "updater_task.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using product::ITaskManager2;
using product::TaskSessionState;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

using Components = std::set<string16_t>;
using ProfileComponents = std::map<string8_t, Components>;  // by profile name in upper case

const char* NameOf(categories_suite suite) {
    return suite == categories_suite::All ? "All" : suite == categories_suite::Used ? "Used" : "Unknown";
}

string8_t Describe(const ProfileComponents& profiles) {
    string8_t text;
    for (const auto& [name, components] : profiles) {
        text += "profile: '" + name + "', components: [";
        for (const string16_t& component : components) text += tuva::text::Utf16ToUtf8(component) + ",";
        text += "]\r\n";
    }
    return text;
}

// The properties that force the installation of a component.
struct ForceInstall {
    explicit ForceInstall(const ComponentInformation& component) {
        for (const auto& [key, value] : component.properties) {
            const bool set = !value.empty() && value.front() != '0';
            if (key == "ForceInstall") byDate = set;
            if (key == "ForceInstallAnyDate") anyDate = set;
            if (key == "ForceInstallReleaseDate") date = DateTime(std::strtoull(value.c_str(), nullptr, 10));
            properties += "key " + key + ": " + value + ";";
        }
    }

    bool byDate = false, anyDate = false;
    DateTime date = DateTime::Invalid();
    string8_t properties;
};

class ComponentsUpdater final
    : public Logic<ComponentsUpdater, ManagedByHost,
                   Requires<IBl, IProductStateProvider, ITaskUpdateCategories>,
                   MayUse<IProductFeatureProvider>,
                   Publishes<IUpdateCategoriesProvider, IComponentsUpdateChecker, IProductMalfunctionState>,
                   Serves<IUpdatingCategories, IComponentsUpdaterSetup, IUpdateFilters>,
                   Follows<::updater::IUpdateProcessEvents, ::updater::IUpdaterTaskStateEvent>,
                   CreatedBy<ITaskRunNeededEvent, IProductStateChangedEvent>,
                   Fires<IComponentFilterEvent, ICollectUpdateComponentsEvent, ICollectTaskComponentsEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kComponentsUpdaterClass;
    static constexpr char kName[] = "ComponentsUpdater";

    using Logic::Logic;

    // --- Setup

    result_t SetProductComponents(const UpdateCategories& components) override {
        return Guarded([&] { Write(productComponents_, components); });
    }
    result_t SetAlwaysIncludedProfiles(const tuva::vector_t<const char*>& profiles) override {
        return Guarded([&] { Write(alwaysIncludedProfiles_, {profiles.begin(), profiles.end()}); });
    }
    result_t SetAlwaysUpdateComponents(const UpdateCategories& components) override {
        return Guarded([&] { Write(alwaysUpdateComponents_, {components.begin(), components.end()}); });
    }
    result_t SetFilters(std::u16string_view filters) override {
        return Guarded([&] { Write(filters_, string16_t(filters)); });
    }

    // --- Categories

    result_t GetCategories(categories_suite suite, UpdateCategories& categories) override {
        return Guarded([&] {
            const Components components = CollectComponents(suite, CollectProfileComponents(suite));
            categories.insert(categories.end(), components.begin(), components.end());
        });
    }

    result_t GetExpandedCategories(categories_suite suite, UpdateCategories& categories) override {
        return Guarded([&] {
            tuva::Check(GetCategories(suite, categories));
            const CategoryAliases aliases = ReadCategoryAliases(*context().locator, tracer());
            UpdateCategories expanded;
            for (const string16_t& category : categories) {
                if (const auto alias = aliases.find(category); alias != aliases.end()) {
                    expanded.insert(expanded.end(), alias->second.begin(), alias->second.end());
                } else {
                    expanded.push_back(category);
                }
            }
            categories = std::move(expanded);
        });
    }

    result_t CheckComponent(std::u16string_view name) override {
        auto* const filters = Hub<IComponentFilterEvent>();
        const bool allowed =
            filters &&
            !filters->FirstAnswer(std::logical_not(), &IComponentFilterEvent::IsComponentAllowed, name);
        return allowed ? tuva::sOk : tuva::eProhibited;
    }

    UpdateCategories GetUpdatingCategories() override { return Read(updatingCategories_); }

    // --- Filters

    result_t GetTaskFilters(categories_suite suite, UpdaterStartInitiator startType,
                            string16_t& filters) override {
        return Guarded([&] {
            string16_t text = Read(filters_);
            if (!tuva::Expect(tracer(), !text.empty(), "!m_filters.empty()")) return tuva::eNotInitialized;
            AppendFilter(text, u"componentid",
                         suite == categories_suite::Configuration
                             ? u"CONFIG"
                             : tuva::text::Join(CollectTaskComponents(suite, startType), u";"));
            filters = std::move(text);
            TUVA_TRACE(tracer(), 700)
                << "Task filters " << filters << " which categories suite = [" << NameOf(suite)
                << "] task start type = [" << static_cast<std::uint32_t>(startType) << "]";
            return tuva::sOk;
        });
    }

    result_t GetServiceFilters(string16_t& filters) override {
        return Guarded([&] {
            string16_t text = Read(filters_);
            if (!tuva::Expect(tracer(), !text.empty(), "!m_filters.empty()")) return tuva::eNotInitialized;
            filters = std::move(text);
            TUVA_TRACE(tracer(), 700) << "Service filters " << filters;
            return tuva::sOk;
        });
    }

    // --- Queries from the host, and changes of the product's states

    bool IsTaskRunNeeded(std::string_view task) override {
        if (task != kUpdaterTask || !agreements::IsEulaAccepted(*context().locator) ||
            IsBlockedBySideBySide())
            return false;
        UpdateCategories categoriesList;
        if (Failed(TUVA_TRY(tracer(), GetCategories(categories_suite::All, categoriesList)))) return false;
        return std::ranges::any_of(categoriesList,
                                   [&](const string16_t& each) { return IsAlwaysUpdated(each); });
    }

    bool IsMalfunction() override { return !productOk_; }

    result_t OnProductStateChanged(const ProductStateChange& change) override {
        const bool corrupted = std::ranges::count(change.now, kBasesCorrupted);
        const bool malfunction = std::ranges::count(change.now, "TasksMalfunction");
        TUVA_TRACE(tracer(), 700) << "BasesCorrupted: " << corrupted << ", TasksMalfunction: " << malfunction;
        productOk_ = !corrupted && !malfunction;
        return tuva::sOk;
    }

    result_t ShouldUpdateComponent(std::string_view narrowName, IComponentInformation* local,
                                   IComponentInformation& componentInformation) override {
        return Guarded([&] {
            const auto name = tuva::text::Cast<string16_t>(narrowName);
            TUVA_TRACE(tracer(), 700) << "Checking component " << name << " for download";
            ComponentInformation component;
            if (Failed(TUVA_TRY(tracer(), componentInformation.GetComponentInformation(component)))) {
                TUVA_TRACE(tracer(), 300) << "New component check failed";
                return tuva::sFalse;
            }
            // This product never skips a readable component, so forcing changes only the trace.
            if (IsForced(component, local) || IsAlwaysUpdated(name)) {
                TUVA_TRACE(tracer(), 700) << "Forced or always update";
            } else {
                TUVA_TRACE(tracer(), 800) << "ShouldUpdateResult = " << 0;
            }
            return tuva::sOk;
        });
    }

    // --- Events of a run

    result_t OnUpdateStarted() override {
        return Guarded([&] {
            bool corrupted = false;
            tuva::Check(Get<IProductStateProvider>().IsStateSet(kBasesCorrupted, corrupted));
            const categories_suite suite = corrupted ? categories_suite::All : categories_suite::Used;
            ProfileComponents profiles = CollectProfileComponents(suite);
            const Components components = CollectComponents(suite, profiles);
            UpdateCategories categories(components.begin(), components.end());

            std::scoped_lock lock(generalLock_);
            profileComponents_ = std::move(profiles);
            updatingCategories_ = std::move(categories);
        });
    }

    result_t OnComponentsUpdating(const ::updater::ComponentUpdate& update) override {
        return Guarded([&] {
            const string16_t name = tuva::text::ToUpper(update.componentName);
            std::vector<string8_t> profiles;
            std::scoped_lock lock(generalLock_);
            for (const auto& [profile, components] : profileComponents_)
                if (components.contains(name)) profiles.push_back(profile);
            restartCandidates_.insert(profiles.begin(), profiles.end());
            TUVA_TRACE(tracer(), 700)
                << "Depended profiles will be restarted later: " << name << ": "
                << (profiles.empty() ? "empty" : "[" + tuva::text::Join(profiles, ", ") + "]");
        });
    }

    result_t OnUpdateFinished(bool) override { return tuva::sOk; }

    result_t OnTaskStateChanged(std::uint32_t, std::string_view task, std::uint32_t,
                                const TaskSessionState& session) override {
        if (!tuva::text::EqualsIgnoreCase(task, kUpdaterTask)) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "OnTaskStateChanged, state = " << session.state;
        const bool over = session.state == TaskSessionState::kOver ||
                          session.reason == TaskSessionState::kFinished ||
                          session.reason == TaskSessionState::kMalfunction;
        if (session.state == TaskSessionState::kNone || !over) return tuva::sOk;

        std::unique_lock lock(generalLock_);
        const auto candidates = std::exchange(restartCandidates_, {});
        lock.unlock();
        return Guarded([&] {
            for (const string8_t& name : candidates) RestartIfFailed(name);
        });
    }

private:
    template <class T>
    T Read(const T& member) {
        std::scoped_lock lock(generalLock_);
        return member;
    }
    template <class T>
    void Write(T& member, std::type_identity_t<T> value) {
        std::scoped_lock lock(generalLock_);
        member = std::move(value);
    }

    tuva::InterfacePtr<ITaskManager2> TaskManager() {
        return tuva::Get<ITaskManager2>(*context().locator, ITaskManager2::kServiceKey);
    }

    bool IsEnabled(ITaskManager2& tasks, std::string_view name) {
        tuva::InterfacePtr<product::ITaskProfile> profile;
        product::TaskProfileSettings settings;
        result_t result = tasks.GetTaskProfile(name, profile);
        if (Succeeded(result)) result = profile->GetSettings(settings);
        if (Succeeded(result)) return settings.enabled;
        TUVA_TRACE(tracer(), 800) << "Could not get profile info for '" << name << "'; rc = " << result
                                  << "; skip";
        return false;
    }

    ProfileComponents CollectProfileComponents(categories_suite suite) {
        ProfileComponents profiles;
        const auto add = [&](std::string_view name) {
            UpdateCategories categories;
            if (Succeeded(Get<ITaskUpdateCategories>().GetCategories(name, categories)) &&
                !categories.empty())
                profiles[tuva::text::ToUpperAscii(name)].insert(categories.begin(), categories.end());
        };
        const auto tasks = TaskManager();
        if (tuva::vector_t<string8_t> names; Succeeded(tasks->GetProfileNames(names)))
            for (const string8_t& name : names)
                if (suite != categories_suite::Used || IsEnabled(*tasks, name)) add(name);
        for (const string8_t& name : Read(alwaysIncludedProfiles_)) add(name);
        TUVA_TRACE(tracer(), 800) << "Profiles to update:\r\n" << Describe(profiles);
        return profiles;
    }

    Components CollectComponents(categories_suite suite, const ProfileComponents& profiles) {
        UpdateCategories extra;
        Fire(&ICollectUpdateComponentsEvent::OnCollectUpdateComponents, suite, extra);
        Components all(extra.begin(), extra.end());
        for (const auto& [name, components] : profiles) all.insert(components.begin(), components.end());
        for (string16_t& component : Read(productComponents_)) all.insert(std::move(component));

        const string16_t type = tuva::GetEnvironmentString(context().environment.get(), u"%ProductType%");
        if (ProductIdFromProductType(type) == ProductId::Zozazid) {
            TUVA_TRACE(tracer(), 700) << "Exclude WFD from ZOZAZID";
            all.erase(u"WFD");
        }
        return all;
    }

    Components CollectTaskComponents(categories_suite suite, UpdaterStartInitiator startType) {
        Components all = CollectComponents(suite, CollectProfileComponents(suite));
        if (suite == categories_suite::All) return all;
        UpdateCategories extra;
        Fire(&ICollectTaskComponentsEvent::OnCollectTaskComponents, startType, extra);
        all.insert(extra.begin(), extra.end());
        std::erase_if(all, [&](const string16_t& name) { return Failed(CheckComponent(name)); });
        return all;
    }

    bool IsAlwaysUpdated(const string16_t& component) {
        std::scoped_lock lock(generalLock_);
        return alwaysUpdateComponents_.contains(component);
    }

    bool IsBlockedBySideBySide() {
        auto* const features = Find<IProductFeatureProvider>();
        if (!features) return false;
        bool blocked = false;
        std::ignore = features->HasBlockReason("Updater", "BlockedBySideBySideProtection", blocked);
        TUVA_TRACE(tracer(), 700) << "Updater is blocked by SbS: " << blocked;
        return blocked;
    }

    bool IsForced(const ComponentInformation& component, IComponentInformation* local) {
        const ForceInstall force(component);
        TUVA_TRACE(tracer(), 700) << "Component release date:" << component.releaseDate
                                  << ", force install date: " << force.date
                                  << ", force install: " << tuva::YesOrNo(force.byDate)
                                  << ", force install any date: " << tuva::YesOrNo(force.anyDate)
                                  << ", properties: " << force.properties;
        if (force.anyDate) {
            TUVA_TRACE(tracer(), 700) << "Force install any date flag set";
            return true;
        }
        if (!force.byDate || !force.date.IsValid()) return false;
        TUVA_TRACE(tracer(), 700) << "Force install flag set, release date " << component.releaseDate
                                  << ", force date " << force.date;
        if (component.releaseDate < force.date) {
            TUVA_TRACE(tracer(), 700) << "Release date is less than force install";
            return false;
        }
        ComponentInformation installed;
        if (!local || Failed(local->GetComponentInformation(installed))) return true;
        TUVA_TRACE(tracer(), 700) << "Local component release date " << installed.releaseDate;
        return !installed.releaseDate.IsValid() || force.date > installed.releaseDate;
    }

    void RestartIfFailed(std::string_view name) {
        TUVA_TRACE(tracer(), 800) << "Try restart task " << name;
        tuva::InterfacePtr<product::ITaskProfile> profile;
        if (Failed(TraceFailure(
                tracer(), TaskManager()->GetTaskProfile(name, profile),
                "GetLogicEnvironment().GetTaskManager()->GetTaskProfile(profileName.data(), profile.Ref())")))
            return;
        TaskSessionState state;
        if (Failed(TraceFailure(tracer(), profile->GetSessionStateInfo(state),
                                "product_platform::GetSessionStateInfo(*profile, state)")))
            return;
        TUVA_TRACE(tracer(), 700) << "Profile " << name << ", state reason " << state.reason;
        if (state.reason != TaskSessionState::kMalfunction) return;
        TUVA_TRACE(tracer(), 700) << "Malfunction profile is restarting: " << name;
        std::ignore = profile->RequestState(ost::TaskRequest::Restart);
    }

    string16_t filters_ = BuildUpdateFilters(*context().locator, tracer());
    UpdateCategories productComponents_;
    std::vector<string8_t> alwaysIncludedProfiles_{kProductProfile, kProtectionProfile};
    Components alwaysUpdateComponents_;

    // State of the latest run:
    ProfileComponents profileComponents_;
    UpdateCategories updatingCategories_;
    std::set<string8_t> restartCandidates_;

    std::atomic<bool> productOk_ = true;
};

}  // namespace

extern const LogicRegistryRecord kComponentsUpdater = LogicRegistryRecord::Of<ComponentsUpdater>();

}  // namespace bl::updater
