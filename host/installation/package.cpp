// Installs the product's data file and its tool for network adapters, and provides commands for other
// applications.
#include "host/process/package.h"

#include "bl/vpn_features/application_provider.h"
#include "host/console/console.h"
#include "host/framework/packed_io.h"
#include "host/process/installation.h"
#include "host/process/of_product.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/sessions.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/sessions.h"

namespace host::installation {
namespace {

constexpr char kDataFile[] = R"(<?xml version="1.0" encoding="utf-8"?>
<vesp>
  <vpn_services>
    <item><host>discovery.norvane.example</host><ips>192.0.2.11;192.0.2.12</ips></item>
    <item><host>vpn.norvane.example</host><ips>192.0.2.21</ips></item>
  </vpn_services>
</vesp>
)";

void Install() {
    InstallFile(PathIn(kDataRoot, u"Bases"), u"vesp.xms", Pack(kDataFile));
    // The tool has nothing to do, because the emulated machine never has duplicate adapters.
    winapi::Machine::Current().processes().AddProgram(PathIn(kProductFolder, u"x64\\netcfg.exe"),
                                                      [](const winapi::Program&) { return 0; });
}

void ListApplications(Console& console, Arguments) {
    tuva::vector_t<vesp::ApplicationInfo> applications;
    Require(OfProduct<vesp::IApplicationProvider>(console.host)->GetRunningApplications(applications));
    if (applications.empty()) console.Say("No other applications are running.");
    for (const auto& [path, name, isSystem] : applications)
        console.Say(tuva::text::Utf16ToUtf8(path + (name.empty() ? u"" : u" \"" + name + u"\"") +
                                            (isSystem ? u" (system)" : u"")));
}

void StartApplication(Console& console, Arguments arguments) {
    using namespace tuva::filesystem;
    using namespace tuva::windows;
    tuva::string16_t path;
    Require(Succeeded(tuva::text::Utf8ToUtf16(arguments[1], path)) && IsAbsolute(path) &&
                !GetFileName(path).empty(),
            "expected a full path, such as C:\\Games\\game.exe");
    NormalizePath(path);
    AccessToken user;
    Require(GetSessionUserToken(winapi::WTSGetActiveConsoleSessionId(), user), "no user is logged on");
    InstallFile(GetParentPath(path), GetFileName(path), winapi::MakeImageFile({}));

    const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
    winapi::PROCESS_INFORMATION started{};
    if (!winapi::CreateProcessAsUserW(user.get(), path.c_str(), nullptr, nullptr, nullptr, winapi::FALSE, 0,
                                      nullptr, nullptr, &startup, &started))
        Require(ResultCodeFromLastError(), "the program can't be started");
    const Handle process(started.hProcess), thread(started.hThread);
    console.Say("The program is running as process " + std::to_string(started.dwProcessId) + ".");
}

constexpr Command kCommands[] = {
    {"apps", "", "List the running applications, except the product's own", ListApplications},
    {"apps", "add PATH", "Start a program as the user", StartApplication,
     "Example: apps add \"C:\\Program Files\\Other\\x.exe\". If the file doesn't exist, it is created."},
};

}  // namespace

extern const Package kPackage{
    .install = Install,
    .subject = "Applications",
    .commands = kCommands,
};

}  // namespace host::installation
