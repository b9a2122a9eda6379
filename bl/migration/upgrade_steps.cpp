#include "upgrade_steps.h"

#include "bl/core/product_info.h"
#include "ostrel/records/scan.h"
#include "tuva/host/traffic_settings.h"
#include "tuva/paths.h"

namespace bl::upgrade {
namespace {

using namespace tuva;
using ost::cProfileEx;
using ost::ITaskManager;
using trace::WriteHex32;

constexpr struct CloneableProfile {
    std::string_view name, title, found;
} kCloneableProfiles[] = {
    {"Backup", "Backup",
     "Found backup profile in current product, prepare place to copy imported backup data"},
    {"ZORL_PrivacyCleaner_Scheduled_Fix", "ZORL PrivacyCleaner",
     "Found Zorl_PrivacyCleaner_Scheduled profile in current product, prepare place to copy imported tasks"},
};

UpgradeContext::Names ListProfileClonesToMigrate(ITracer* tracer, const CloneableProfile& parent,
                                                 UpgradeContext& old) {
    UpgradeContext::Names names;
    ThrowIfFailed(old.SelectNode(u"profiles"));
    ThrowIfFailed(old.ListChildren(names));
    const std::u16string prefix = ost::String(parent.name) + u"$";
    std::erase_if(names, [&](const ost::String& name) { return !name.starts_with(prefix); });
    for (const ost::String& name : names) {
        TUVA_TRACE(tracer, 700) << parent.title << " profile for migrate " << name << " found";
    }
    return names;
}

bool Exists(ITaskManager& tasks, std::string_view name) {
    ost::cProfile profile;
    return Succeeded(tasks.GetProfileInfo(name, profile));
}

template <class T>
T ReadValue(IStorage& node, std::string_view name) {
    variant_t value;
    if (const result_t result = node.GetValue(name, value); Failed(result)) throw ResultCodeException(result);
    if (!value.Get<T>()) throw std::bad_cast();
    return *value.Get<T>();
}

cProfileEx* FindChildProfile(ITracer* tracer, cProfileEx& parent, std::u16string_view name) {
    for (cProfileEx& child : parent.children)
        if (child.name.Equals(name)) return &child;
    TUVA_TRACE(tracer, 500) << "Not found " << name;
    return nullptr;
}

any_struct_t FindSettings(ITracer* tracer, IProductConfig& productConfig, std::uint32_t key,
                          const char* title) {
    any_struct_t settings;
    const result_t result = productConfig.GetSettings(key, settings);
    if (result == eNotFound) {
        TUVA_TRACE(tracer, 700) << title << " settings not found";
    } else {
        Check(result);
    }
    return settings;
}

std::uint32_t ProtectionState(ITaskManager& tasks) {
    cProfileEx protection;
    ThrowIfFailed(tasks.GetProfileInfo("Protection", protection));
    return static_cast<std::uint32_t>(protection.state);
}

}  // namespace

string16_t GetOldProductType(ITracer* tracer, UpgradeContext& old) {
    TUVA_TRACE(tracer, 700) << "Getting old product type";
    ValueRecord value;
    ost::String type;
    if (Failed(old.GetRootValue(value, u"ProductType")) || Failed(ValueToText(value, type))) {
        TUVA_TRACE(tracer, 700) << "No old product type present";
        return {};
    }
    TUVA_TRACE(tracer, 700) << "Old product type present: " << type;
    return string16_t(type);
}

void PrepareProfileClones(ITracer* tracer, ITaskManager& tasks, UpgradeContext& old,
                          ProfileCloneList& created) {
    for (const CloneableProfile& parent : kCloneableProfiles) {
        if (!Exists(tasks, parent.name)) continue;
        TUVA_TRACE(tracer, 700) << parent.found;
        for (const ost::String& name : ListProfileClonesToMigrate(tracer, parent, old)) {
            if (Exists(tasks, ToUtf8(name))) continue;
            ost::cProfile clone;
            clone.name = name;
            if (const ost::error_t error = tasks.CloneProfile(parent.name, clone, 0, nullptr);
                Failed(error)) {
                TUVA_TRACE(tracer, 300)
                    << "Couldn't clone " << name << ", error: " << WriteHex32{Code(error)};
                throw UpgradeException(error);
            }
            created.push_back(name);
        }
    }
}

void RollbackProfileClones(ITracer* tracer, ITaskManager& tasks, const ProfileCloneList& created) {
    for (const ost::String& name : created) {
        const ost::error_t error = tasks.DeleteProfile(ToUtf8(name), nullptr);
        if (Succeeded(error)) continue;
        TUVA_TRACE(tracer, 300) << "Couldn't delete profile " << name
                                << ", error: " << WriteHex32{Code(error)};
    }
}

void SwitchOffAntiBannerAutostart(ITracer* tracer, IStorage& settings) {
    InterfacePtr<IStorage> tasks;
    if (Failed(settings.GetNode("monitoring_tasks", tasks))) {
        TUVA_TRACE(tracer, 700) << R"(No "monitoring_tasks" node found)";
        return;
    }
    std::uint32_t count = 0;
    Check(tasks->GetNodesCount(count));
    for (std::uint32_t i = 0; i < count; ++i) {
        InterfacePtr<IStorage> task, config;
        Check(tasks->GetNode(i, task));
        if (ReadValue<string16_t>(*task, "name") != u"AntiBannerTask") continue;
        Check(task->GetNode("default_config", config));
        const auto allowed = ReadValue<std::uint32_t>(*config, "isStartAllowed");
        TUVA_TRACE(tracer, 700)
            << "Insert counterfeit isAutostartAllowed value: 0 for AntiBannerTask; prev value: " << allowed;
        Check(config->SetValue("isStartAllowed", std::int32_t{0}));
    }
}

ImportScope BuildEntitiesToSkip(ITracer* tracer, UpgradeContext& old, std::uint32_t versionCode,
                                std::uint32_t importFlags, std::u16string_view oldProductType) {
    ImportScope scope;
    auto& profiles = scope.upgradedOstrelProfiles;
    std::ignore = old.CollectProfileNames(profiles);
    for (const char16_t* name :
         {u"AVService", u"ThreatsDisinfector", u"ProcMon", u"SW2U", u"ids", u"AntiBannerTask", u"Updater"})
        profiles.erase(name);

    auto& names = scope.entitiesToSkip.names;
    names = {u"stub_generator.vpn_client.HtmlProvider",
             u"product_platform.bl.error_reporting.ErrorReportingLogic",
             u"plugins.light_plugins.LightPluginFacade"};
    scope.entitiesToSkip.types = {"ods"};
    if (!(importFlags & kImportLocalization)) names.insert(u"localization_manager.LocalizationManager");
    if (versionCode < 19 || oldProductType != u"vire") names.insert(u"UserAccountsCheckTask");
    if (versionCode < 19 && product_info::GetProductInfo().GetProductType() == u"zozazid") {
        TUVA_TRACE(tracer, 700) << "Ignore WebToolBar settings from old MARLO product.";
        profiles.erase(u"WebToolBar");
        names.insert(u"WebToolBar");
    }
    return scope;
}

void TransferTrustedUrls(ITracer* tracer, cProfileEx& product, IProductConfig& productConfig) {
    any_struct_t cfg;
    if (Failed(TraceFailure(tracer, productConfig.GetServiceConfig(TrustedUrlsServiceName, cfg),
                            "productConfig->GetServiceConfig(TrustedUrlsServiceName, cfg)")))
        return;
    const auto& trusted = Cast<TrustedUrlsSettings>(cfg);
    if (!trusted.UseTrustedSites && trusted.urls.empty()) return;

    TUVA_TRACE(tracer, 700) << "Try to transfer traffic_monitor.TrustedUrls from service to task";
    cProfileEx* const protection = FindChildProfile(tracer, product, u"Protection");
    cProfileEx* const httpscan = protection ? FindChildProfile(tracer, *protection, u"httpscan") : nullptr;
    auto* const settings = httpscan ? httpscan->cfg.settings.As<ost::HttpScanSettings>() : nullptr;
    if (!settings) return;

    settings->UseTrustedSites = trusted.UseTrustedSites;
    TUVA_TRACE(tracer, 700) << "Set UseTrustedSites to " << settings->UseTrustedSites;
    auto& sites = settings->trustedSites;
    for (const TrustedUrl& entry : trusted.urls) {
        const auto known =
            std::ranges::find_if(sites, [&](const auto& site) { return site.url.Equals(entry.url); });
        ost::TrustedSite& site = known == sites.end() ? sites.emplace_back() : *known;
        site.url.assign(entry.url);
        site.flag = entry.flag;
    }
    TUVA_TRACE(tracer, 700) << "Set " << trusted.urls.size() << " urls from service to task";
}

void FixExclusionPaths(ITracer* tracer, IProductConfig& productConfig) {
    TUVA_TRACE(tracer, 700) << "Try to fix exclusion paths";
    const auto traffic =
        FindSettings(tracer, productConfig, TrafficProcessingSettings::kKey, "traffic_processing");
    if (!traffic) return;
    const auto trusted =
        FindSettings(tracer, productConfig, TrustedApplicationsSettings::kKey, "trusted applications");
    if (!trusted) return;

    auto& settings = Cast<TrafficProcessingSettings>(traffic);
    const auto& applications = Cast<TrustedApplicationsSettings>(trusted).applications;
    for (auto* const list : {&settings.exclusions1, &settings.exclusions2, &settings.exclusions3}) {
        for (ApplicationEntry& exclusion : *list) {
            const auto match = std::ranges::find_if(applications, [&](const ApplicationEntry& application) {
                return filesystem::MatchPathWithMask(application.path, exclusion.path);
            });
            if (match == applications.end()) continue;
            TUVA_TRACE(tracer, 700) << "Set tcp interceptor path " << exclusion.path
                                    << " to match application exclude path " << match->path;
            exclusion.path = match->path;
        }
    }
    Check(productConfig.SetSettings(TrafficProcessingSettings::kKey, traffic));
}

void ApplyImportedConfiguration(IServiceLocator& locator, ITaskManager& tasks, IProductConfig& productConfig,
                                ImportMode mode, const ImportScope& scope) {
    const auto tracer = TryGet<ITracer>(locator);
    const std::uint32_t before = ProtectionState(tasks);
    Check(tuva_settings_operations::ApplyProductConfig(locator, productConfig, scope.entitiesToSkip,
                                                       scope.upgradedOstrelProfiles));
    const std::uint32_t after = ProtectionState(tasks);
    TUVA_TRACE(tracer.get(), 700) << "Protection profile state before upgrade = " << before;
    TUVA_TRACE(tracer.get(), 700) << "Protection profile state after upgrade = " << after;
    if (mode != SettingsImport || before != 0 || after == 0) return;

    TUVA_TRACE(tracer.get(), 700)
        << "Performing stop-start for profile Protection as a CRUTCH for problem of "
           "non-recursive start of parent profile, when starting child task";
    constexpr std::uint32_t kNoDelay = ~0u;
    ThrowIfFailed(tasks.SetProfileState("Protection", ost::TaskRequest::Stop, nullptr, kNoDelay, 0));
    std::ignore = tasks.SetProfileState("Protection", ost::TaskRequest::StartByProduct, nullptr, kNoDelay, 0);
}

void SetUpdaterRunAs(ITracer* tracer, ITaskManager& tasks, cProfileEx& product) {
    for (cProfileEx& child : product.children) {
        if (child.name != u"Updater") continue;
        child.profileMask = 0;
        child.cfg.overrideMask = ost::kRunAsMember;
        TUVA_TRACE(tracer, 700) << "Found 'Updater' profile, set Ostrel RunAs for it";
        std::ignore = tasks.SetProfileInfo("Updater", child, nullptr, ITaskManager::kStoreLater);
    }
}

}  // namespace bl::upgrade
