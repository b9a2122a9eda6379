#include "host/process/package.h"

#include "commands.h"
#include "host/portal/portal_transport.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/settings.h"
#include "host/process/setup_file.h"
#include "services.h"

namespace host::portal {
namespace {

using tolk::facade::DovFacadeParameters;

constexpr Variable kVariables[] = {{u"TolkSharedData", kRegistrationFolder}};

void Install() {
    InstallFolder(kRegistrationFolder, Readers::Administrators);
}

void Serve(Host& host) {
    host.Serve<PortalServer>();
    host.Serve<PortalClient>();
    host.Serve<PortalTransport>();
    ServeAccounts(host);
    ServeAuthTokens(host);
    ServeDevice(host);
}

void DefineSettings(Host& host) {
    host.services->Define(Named(tolk::kClientService, tuva::any_struct_t(DovFacadeParameters())));
    for (const tuva::InterfaceId iid : {tolk::ITolkClient::kIid, ITolkClientInfoProvider::kIid})
        host.locator->SetStart(iid, [&client = host.Get<PortalClient>()] { client.Open(); });
}

void ReadSetup(Host& host) {
    const tuva::string16_t file(PathIn(kDataFolder, u"portal.json"));
    host.Get<PortalServer>().Change([&](PortalSetup& setup) { ReadSetupFile(*host.locator, file, setup); });
}

constexpr Option kOptions[] = {
    {"AllowTestValues", "yes|no", "Set whether a hardware ID in the registry replaces the real one",
     AllowTestValues},
};

const Command kCommands[] = {kShow, kSignInOrOut, kRegisterAnonymously, kPush, kReach, kListSignOn};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<DovFacadeParameters>,
    .variables = kVariables,
    .install = Install,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .options = kOptions,
    .beforeStart = ReadSetup,
    .beforeStop = EndCalls,
    .settle = SettleCalls,
    .subject = "Customer portal",
    .commands = kCommands,
    .openConsole = DescribeBalloons,
    .listen = TellOfPortal,
};

}  // namespace host::portal
