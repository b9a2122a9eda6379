// The updater with its settings and events, the installed build, and the services for patches.
#include "host/process/package.h"

#include "bl/core/custom_build_info.h"
#include "bl/core/product_hotfix.h"
#include "bl/updater/auto_update.h"
#include "bl/updater/update_check.h"
#include "bl/updater/updater_events.h"
#include "bl/updater/updater_identity.h"
#include "host/console/console.h"
#include "host/http/login.h"
#include "host/process/settings.h"
#include "host/process/words.h"
#include "installation.h"
#include "installer_services.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/latest_binaries.h"
#include "tuva/host/service_settings.h"
#include "updater.h"

namespace host::updater {

extern const Command kUpdates, kPublishPatch, kPublishHotfix, kPublishFile;

namespace {

constexpr Variable kVariables[] = {
    {u"Bases", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Bases"},
    {u"UpdateRoot", u"C:\\ProgramData\\NorvaneLab\\QMX21.26\\Updates"},
    {u"PatchFolder", kPatchFolder},
    {u"UpdateConfig", u"updates/upd/updcfg2.xml"},
    {u"UpdaterAppType", u"vesp"},
    {u"UpdateServerHttps", u"https://updates.norvane.example"},
    {u"UpdateServerHttp", u"http://updates.norvane-labs.example"},
    {u"DualStackUpdateServerHttps", u"https://updates-ds.norvane.example"},
    {u"DualStackUpdateServerHttp", u"http://updates-ds.norvane-labs.example"},
};

class LatestBinaries final : public tuva::Implements<qmxmain::IServiceUsingLatestBinaries> {
public:
    void OnServiceUsingLatestBinaries() override { replaced_ = false; }
    void OnBinariesUpdated() override { replaced_ = true; }
    bool IsNotUsingLatestBinaries() override { return replaced_; }

private:
    std::atomic<bool> replaced_ = false;
};

void Serve(Host& host) {
    host.Serve<LatestBinaries>();
    host.Serve<Events<::updater::IUpdateProcessEvents>>();
    host.Serve<Events<::updater::IUpdateEvents>>();
    host.Serve<Events<::updater::IUpdateCheckInfoEvents>>();
    host.Serve<Events<::updater::IUpdaterTaskStateEvent>>();
    host.Serve<Events<tuva::IBasesTypeEvents>>();
    host.Serve<InstallerServices>();
    host.Serve<Bases>();
    // Non-owning pointers: the host ends all tasks before it destroys these objects.
    host.framework->AddRunner("updater", {std::shared_ptr<void>(), &host.Get<Updater>()});
    host.framework->AddRunner("rollbackupdate", {std::shared_ptr<void>(), &host.Get<Rollback>()});
}

void DefineSettings(Host& host) {
    host.services->Define(
        Named(u"UpdaterFacadeProxyFactory", tuva::any_struct_t(tuva::UpdaterFacadeSettings())));
    using namespace product_platform;
    const AutoUpdateSettings periods{.successPeriod = 120, .failurePeriod = 20, .followUpdaterPeriods = true};
    DefineSettingsObject(*host.locator, *host.services,
                         {kAutoUpdateService, kAutoUpdateClass, tuva::any_struct_t(periods)},
                         &IAutoUpdateConstruct::Construct, &IAutoUpdateSettings::SetSettings);
}

bool Settle(Host& host, Deadline until) {
    return (host.framework->AwaitRuns(host.Get<Updater>(), until) &&
            host.framework->AwaitRuns(host.Get<Rollback>(), until)) ||
           http::IsLoginAwaited(host);
}

std::string DescribeBuild(Console& console) {
    if (!console.host.isRunning()) return {};
    const auto build = tuva::TryGet<ICustomBuildInfoProvider>(*console.host.locator);
    const auto hotfixes = tuva::TryGet<product_platform::IProductHotfix>(*console.host.locator);
    std::uint32_t id = 0;
    const bool known = build && Succeeded(build->GetApplicationId(id));
    const std::string line = known ? "application ID " + std::to_string(id) : "no application ID";
    tuva::string16_t names;
    if (!hotfixes || Failed(hotfixes->GetFullHotfixName(names))) return line + ", hotfixes unknown";
    return line + (names.empty() ? ", no hotfix" : ", hotfix " + Narrow(names));
}

const Command kCommands[] = {kUpdates, kPublishPatch, kPublishHotfix, kPublishFile};

constexpr StatusLine kStatus[] = {{"Build", DescribeBuild, 35}};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::UpdaterFacadeSettings, ::updater::UpdaterClientIdentity>,
    .variables = kVariables,
    .install = Install,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .settle = Settle,
    .subject = "Updates",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::updater
