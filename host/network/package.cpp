// The machine's network and its proxies.
#include "host/process/package.h"

#include "bl/network/cost_aware_networking.h"
#include "bl/network/net_detect.h"
#include "bl/network/proxy.h"
#include "commands.h"
#include "host/framework/call.h"
#include "host/network/resolver.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "proxy_services.h"
#include "tuva/host/os_support.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/network.h"

namespace host::network {
namespace {

// The `hosts` command fails if the update configuration can't be read, so Install puts this one in
// place along with the hosts file.
constexpr char kUpdateConfig[] = R"(<?xml version="1.0" encoding="utf-8"?>
<update_config>
  <secure_sites_list>
    <site url="https://updates.norvane.example" region="us;ca;*" weight="3"/>
    <site url="https://updates-ds.norvane.example" region="de;fr;nl" weight="3"/>
    <site url="https://www.norvane.example"/>
  </secure_sites_list>
  <insecure_sites_list>
    <site url="http://updates.norvane-labs.example"/>
    <site url="http://updates-ds.norvane-labs.example"/>
  </insecure_sites_list>
</update_config>
)";

// Only localhost is named here, so a new machine starts without redirections of the product's
// sites.
constexpr char kHostsFile[] =
    "# Addresses, and the names that stand for them.\r\n127.0.0.1 localhost\r\n::1 localhost\r\n";

void Install() {
    InstallFile(kDataFolder, u"updates\\upd\\updcfg2.xml", kUpdateConfig);
    InstallFile(u"C:\\Windows\\System32\\drivers", u"etc\\hosts", kHostsFile);
}

// Reports added and removed adapters on its own thread: listeners may call NotifyIpInterfaceChange, which
// would deadlock in OnChange.
class AdapterWatch {
public:
    // Registration comes last, because OnChange can run as soon as it succeeds and uses both
    // `events_` and `pool_`.
    explicit AdapterWatch(Host& host) : events_(&host.Serve<Source>()) {
        Require(host.pools->CreateThreadPool({}, pool_));
        Require(
            winapi::NotifyIpInterfaceChange(winapi::kAfUnspec, OnChange, this, winapi::FALSE, &changes_) == 0,
            "the adapters can't be watched");
    }
    // Cancels before the members are destroyed, so a callback that arrives until then still finds
    // the event source and the pool.
    ~AdapterWatch() { winapi::CancelMibChangeNotify2(changes_); }

private:
    using Source = Events<tuva::INetworkInfoProviderEvents>;

    static void OnChange(void* context, winapi::MIB_IPINTERFACE_ROW* row,
                         winapi::MIB_NOTIFICATION_TYPE type) {
        // Changes of an adapter's parameters are dropped, which leaves added and removed adapters.
        // The FALSE at the registration means that no initial notification is requested.
        if (type == winapi::MibParameterNotification) return;
        const auto& watch = *static_cast<AdapterWatch*>(context);
        // The task runs after the callback has returned, when `row` may no longer be valid, so it
        // takes a copy of the index. Its own pointer to the events also spares it any access to
        // the watch.
        const auto tell = tuva::Make<Call>([events = watch.events_, adapter = row->InterfaceIndex] {
            events->Fire(&tuva::INetworkInfoProviderEvents::OnNetworkChanged, adapter);
        });
        std::ignore = watch.pool_->AddTask(tell.get());
    }

    const tuva::InterfacePtr<Source> events_;
    tuva::InterfacePtr<tuva::IThreadPool> pool_;
    winapi::HANDLE changes_{};
};

struct MeteredConnectionsSupport final : tuva::Implements<tuva::IMeteredConnectionsSupport> {};

void Serve(Host& host) {
    host.Serve<MeteredConnectionsSupport>();
    host.Serve<HostResolver>();
    host.Serve<ProxyCredentialsChecker>();
    // Registers the same detector object that the start function in DefineSettings configures. A
    // second instance here would never receive those settings.
    host.locator->Add(tuva::InterfacePtr<IProxyDetector>(&host.Get<ProxyDetector>()));
    // The result isn't used. The call is there to have the watch constructed, which registers it
    // for changes.
    host.Get<AdapterWatch>();
}

void DefineSettings(Host& host) {
    // Describes the proxy settings as a service whose values are passed to the provider's
    // SetProxySettings, and whose changes are announced by OnProxySettingsChanged. As the user's
    // choice, they are part of an export.
    DefineSettingsObject(
        *host.locator, *host.services,
        {.name = kProxySettingsService,
         .clsid = kProxySettingsProviderClass,
         .defaults = tuva::any_struct_t(ProxySettings()),
         .isUsersChoice = true,
         // Otherwise, the product would decrypt an imported password for any proxy in the file.
         .restore = Restore<ProxySettings>([](auto& imported, const auto&) { imported.password.clear(); })},
        &IProxySettingsInput::SetProxySettings, &IProxySettingsAccess::OnProxySettingsChanged);
    host.services->Define(Named(kProxyDetectorService, tuva::any_struct_t(ProxySettingsProviderSettings())));
    // The settings are read within the start function and not at definition, so values that are
    // stored between the two still reach the detector.
    host.locator->SetStart(IProxyDetector::kIid, [&host] {
        tuva::Check(host.Get<ProxyDetector>().ApplySettings(
            Cast<ProxySettingsProviderSettings>(host.services->GetStartSettings(kProxyDetectorService))));
    });
}

// Both waits share one deadline, so time spent on the network detector is no longer available to
// the cost thread. If the first wait fails, the second is skipped.
bool AwaitDetection(Host&, Deadline deadline) {
    winapi::Clock& clock = winapi::Machine::Current().clock();
    return clock.AwaitIdle(kNetDetectorThread, deadline) &&
           clock.AwaitIdle(product_platform::kNetworkCostThread, deadline);
}

// A command declared in commands.h has no effect until it is listed here.
const Command kCommands[] = {kNet, kNetCost, kNetProxy, kNetLimit, kProxy, kProxyLogin, kHosts};
// Both functions answer "not monitored" while the host isn't running, so the status lines need no
// check of their own.
constexpr StatusLine kStatus[] = {{"Network", DescribeNetwork, 2}, {"Cost", DescribeCost}};

}  // namespace

// A const object at namespace scope has internal linkage by default. Without `extern`, no other
// source file could refer to this table.
extern const Package kPackage{
    .records = tuva::kRecords<ProxySettingsProviderSettings>,
    .install = Install,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .settle = AwaitDetection,
    .subject = "Network",
    .commands = kCommands,
    .status = kStatus,
    .openConsole = DescribeProxyQuestion,
    .listen = TellOfNetwork,
};

}  // namespace host::network
