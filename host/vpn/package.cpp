/*
 * Plugs the VPN into the host through one Package constant, whose functions and tables the host
 * works with. Serve makes the client and the binding provider reachable, DefineSettings registers
 * the settings records and the client's start, and ReadSetup fills the simulated VPN from
 * vpn.json. The steps share one VpnClient, which each of them gets from the host, so Serve has to
 * come before the others use it. The remaining members add commands, a status line and event
 * listeners to the console.
 */
#include "host/process/package.h"

#include "application_binding.h"
#include "bl/vpn_features/product_settings.h"
#include "commands.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/settings.h"
#include "host/vpn/vpn_client.h"
#include "winapi/machine/modules.h"

namespace host {

VpnClient::VpnClient(Host& host) : VpnClient(*host.timer, *host.pools) {}

namespace vpn {
namespace {

using tuva::any_struct_t;

constexpr Variable kVariables[] = {
    {u"DiscoveryUrl", u""},
    {u"ProdDiscoveryUrl", u"https://discovery.norvane.example"},
    {u"VpnKnownProblemUrl", u"https://norvane.example/known-problems"},
};

// Creates a made-up image under the name and folder that the connection test also uses to count
// loads of the library. Change both together.
void InstallTunnelLibrary() {
    InstallFile(kProductFolder, u"vpn_tunnel_protocol_1.dll", winapi::MakeImageFile({}));
}

void Serve(Host& host) {
    host.Serve<VpnClient>();
    host.locator->Add(
        tuva::InterfacePtr<app_ctrl::IApplicationBindingProvider>(&host.Get<ApplicationBinding>()));
}

void DefineSettings(Host& host) {
    DefineSettingsObject(*host.locator, *host.services,
                         {.name = u"bl.VpnClientLogic",
                          .clsid = vesp::ProductSettingsClsid,
                          .defaults = any_struct_t(vesp::ProductSettings()),
                          .isUsersChoice = true,
                          // This protocol is no longer offered.
                          .restore = Restore<vesp::ProductSettings>([](auto& imported, const auto& own) {
                              // Replaces this one protocol only. Another imported protocol stays
                              // as it is, while Hydra gives way to the value in `own`.
                              if (imported.protocol == vesp::ProtocolChoice::Hydra)
                                  imported.protocol = own.protocol;
                          })},
                         &vesp::IComponentSettingsInit::InitSettings, &vesp::IComponentSettings::SetSettings);
    host.services->Define(Named(tuva::kVpnClientService, any_struct_t(tuva::VpnClientSettings())));
    // The start settings are read inside the callback, so the client gets the values that hold at
    // its start and not those of this moment. The callback keeps a reference to the host, which
    // must outlive it.
    host.locator->SetStart(tuva::IVpnServiceClient::kIid, [&host] {
        host.Get<VpnClient>().Start(
            Cast<tuva::VpnClientSettings>(host.services->GetStartSettings(tuva::kVpnClientService)));
    });
}

void ReadSetup(Host& host) {
    const tuva::string16_t file(PathIn(kDataFolder, u"vpn.json"));
    host.Get<VpnClient>().Change([&](VpnSetup& setup) { ReadVpnSetup(*host.locator, file, setup); });
}

const Command kCommands[] = {kConnect, kDisconnect, kLocations, kLocation, kProvider,
                             kSet,     kFeatures,   kFeedback,  kOpen,     kVpn};
// DescribeReadiness returns nothing while the host isn't running, so the text then ends after the
// line break.
constexpr StatusLine kStatus[] = {
    {"VPN", [](Console& console) { return DescribeVpn(console) + "\n" + DescribeReadiness(console); }, 1}};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::VpnClientSettings>,
    .variables = kVariables,
    .install = InstallTunnelLibrary,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .beforeStart = ReadSetup,
    .subject = "VPN",
    .commands = kCommands,
    .status = kStatus,
    .openConsole =
        [](Console& console) {
            DescribeBalloons(console);
            OfferWindows(console);
        },
    .listen =
        [](Console& console) {
            TellOfVpn(console);
            TellOfRequests(console);
            TellOfProblems(console);
            TellOfFeedback(console);
        },
};

}  // namespace vpn
}  // namespace host
