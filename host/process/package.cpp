// Configuration of the frameworks' own services.
#include "host/process/package.h"

#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/settings.h"
#include "host/process/words.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/traffic_dumper.h"
#include "tuva/windows/version_info.h"

namespace host::process {
namespace {

// The product uses the part before the last backslash as its folder.
constexpr std::u16string_view kProductRoot = u"C:\\Program Files\\Product\\";
static_assert(kProductRoot.substr(0, kProductRoot.size() - 1) == kProductFolder);

constexpr Variable kVariables[] = {
    {u"ProductRoot", kProductRoot},  {u"ProductFolder", kProductFolder},
    {u"BaseFolder", kProductFolder}, {u"Data", kDataFolder},
    {u"DataFolder", kDataFolder},    {u"DataRoot", kDataRoot},
    {u"Temp", u"C:\\Windows\\Temp"}, {u"CompanyAppDataRoot", kCompanyDataRoot},
};

void DefineSettings(Host& host) {
    host.services->Define(
        {u"TrafficDumper", tuva::kTrafficDumper, tuva::any_struct_t(tuva::TrafficDumperSettings())});
    host.services->Define(Named(u"localization_manager.LocalizationManager"));
    host.services->Define(Named(u"plugins.light_plugins.LightPluginFacade"));
}

constexpr Option kOptions[] = {
    {"DiagnosticMode", "NUMBER", "Set the diagnostic mode that the host reports",
     [](Host& host, std::string_view value) { host.systemInfo->SetDiagnosticMode(OptionNumber(value)); }},
    {"AdditionalSystemId", "TEXT", "Set an additional ID of the machine",
     [](Host& host, std::string_view value) { host.systemInfo->SetAdditionalSystemId(Wide(value)); }},
    {"RunMode", "NUMBER", "Set how the process runs; 0: as a service",
     [](Host& host, std::string_view value) { host.serviceControl->SetRunMode(OptionNumber(value)); }},
    {"RestoreItemsResult", "NUMBER", "Set the result of restoring the numbered values",
     [](Host& host, std::string_view value) {
         host.values->SetRestoreResult(tuva::Result(OptionNumber(value)));
     }},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::Version, tuva::TrafficDumperSettings, tuva::SystemAuditBaseReport>,
    .variables = kVariables,
    .defineSettings = DefineSettings,
    .options = kOptions,
};

}  // namespace host::process
