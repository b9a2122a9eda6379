#include "host/process/package.h"

#include "commands.h"
#include "host/portal/portal_client.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/settings.h"
#include "host/process/setup_file.h"

namespace host::portal {
namespace {

using tolk::facade::DovFacadeParameters;

constexpr Variable kVariables[] = {{u"TolkSharedData", u"C:\\ProgramData\\NorvaneLab\\Tolk"}};

void Serve(Host& host) {
    host.Serve<PortalServer>();
    host.Serve<PortalClient>();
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

const Command kCommands[] = {kShow, kSignInOrOut};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<DovFacadeParameters>,
    .variables = kVariables,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .beforeStart = ReadSetup,
    .beforeStop = EndCalls,
    .settle = SettleCalls,
    .subject = "Customer portal",
    .commands = kCommands,
    .openConsole = DescribeBalloons,
    .listen = TellOfPortal,
};

}  // namespace host::portal
