// Folders for dumps and traces, and the settings and commands for error reports.
#include "host/process/package.h"

#include "bl/error_reports/error_reports.h"
#include "commands.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "host/process/settings.h"
#include "system_info_tool.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace host::error_reports {
namespace {

using namespace error_reporting;

// %TraceRoot% and %DumpRoot% must be the same, because archives are written to %DumpRoot%, but searched for
// in %TraceRoot%.
constexpr char16_t kReportsFolder[] = u"C:\\ProgramData\\NorvaneLab\\Logs";
// For the user's archives. Real Windows creates this folder at the first logon; the machine doesn't.
constexpr char16_t kDesktop[] = u"C:\\Users\\User\\Desktop";
constexpr Variable kVariables[] = {
    {u"TraceRoot", kReportsFolder},
    {u"DumpRoot", kReportsFolder},
    {u"DumpServerConfigUrl", u"https://reports.norvane.example/config.xml"},
    {u"TechnicalSupportUploadUrl", u"https://support.norvane.example/upload"},
    {u"BetaFeedbackUploadUrl", u"https://feedback.norvane.example/upload"},
};

void Install() {
    winapi::Files& files = winapi::Machine::Current().files();
    for (const char16_t* folder : {kReportsFolder, kDesktop})
        if (!files.Exists(folder)) files.MakeFolder(folder);
    InstallSystemInfoTool();
}

void DefineSettings(Host& host) {
    const ErrorReportingSettings defaults{.productModules = {"qmx.exe", "qmxui.exe", "bl_vesp.dll"}};
    DefineSettingsObject(*host.locator, *host.services,
                         {kErrorReportingService, kErrorReportingClass, tuva::any_struct_t(defaults)},
                         &IErrorReporting::Initialize, &IErrorReporting::Initialize);
}

// Gets the logic, so that it receives its settings. Until then, it doesn't remove old files.
void HandOverSettings(Host& host) {
    tuva::InterfacePtr<IErrorReporting> logic;
    std::ignore = TUVA_TRY(host.tracer.get(), tuva::GetInterfaceNoThrow(*host.locator, logic));
}

constexpr Command kCommands[] = {
    {"reports", "", "List the crash dumps, traces, and logs", ListReports},
    {"reports", "crash", "Create the files that a crash of the service leaves behind", LeaveCrash,
     "They are a raw dump, its statistics, and a trace. The product keeps running."},
    {"reports", "check", "Check for new crashes", CheckReports,
     "The user interface also does this when it starts. Each crash is shown once. The check needs Internet "
     "access."},
    {"reports", "send [NUMBER]", "Send the files to the vendor, or to support with a request number",
     SendReports,
     "The product adds system information, and deletes the files after sending them.\n"
     "%DumpServerConfigUrl% lists the files that the vendor wants. Support takes all files at\n"
     "%TechnicalSupportUploadUrl%. To provide these servers, use Route and TrustedRoot in host.ini (see "
     "--help).",
     kMayPrompt},
    {"reports", "pack FILE", "Pack the files into an archive instead of sending them", PackReports,
     "Example: \"reports pack C:\\Users\\User\\report.zip\". The user must have write access to the folder.\n"
     "The product deletes the files after packing them.",
     kMayPrompt},
    {"reports", "traces", "Pack the traces for support", PackTraces,
     "The archive is created on the user's desktop."},
};

}  // namespace

extern const Package kPackage{
    .variables = kVariables,
    .install = Install,
    .defineSettings = DefineSettings,
    .afterStart = HandOverSettings,
    .subject = "Error reports",
    .commands = kCommands,
    .openConsole = CheckAtStartOfUi,
};

}  // namespace host::error_reports
