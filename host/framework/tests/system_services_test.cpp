#include "host/framework/system_services.h"

#include <gmock/gmock.h>

#include "host/framework/environment.h"
#include "host/framework/process_provider.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace tuva::app_ctrl;
using tuva::InterfacePtr;

TEST(HostEnvironmentTest, LooksUpNamesInTheHostThenRegistryThenWindows) {
    winapi::Machine machine;
    for (const auto* name : {u"Both", u"Stored", u"SystemDrive"})
        machine.registry().SetText(u"HKLM\\Software\\Product", name, u"registry");
    const auto environment = tuva::Make<Environment>(u"Software\\Product");
    environment->Set(u"both", u"%Stored%");
    const std::pair<std::u16string_view, std::u16string_view> cases[] = {
        {u"%BOTH%", u"%Stored%"},  // expanded only once
        {u"%stored%/%SystemDrive%", u"registry/registry"},
        {u"%SystemRoot%\\x", u"C:\\Windows\\x"},
        {u"%Unknown%, 5% of %Stored%%", u"%Unknown%, 5% of registry%"},
    };
    for (const auto& [text, wanted] : cases) {
        tuva::string16_t expanded;
        EXPECT_EQ(environment->ExpandEnvironmentVars(text, expanded), tuva::sOk);
        EXPECT_EQ(expanded, wanted);
    }
}

TEST(ProcessProviderTest, DescribesProcessesAndTheirPrograms) {
    winapi::Machine machine;
    machine.files().Write(
        u"C:\\game.exe",
        winapi::MakeImageFile({.version = "1.0.0.0", .values = {{"string.CompanyName", "Maker"}}}));
    const auto first = machine.processes().Add({u"C:\\game.exe", u"game -fast"}),
               second = machine.processes().Add({u"C:\\GAME.exe"});
    const auto provider = tuva::Make<ProcessProvider>();
    InterfacePtr<IProcess> process;
    InterfacePtr<IApplication> application;
    const auto applicationOf = [&](std::uint32_t pid) {
        std::uint32_t id;
        tuva::Check(provider->GetProcessByPID(pid, process));
        tuva::Check(process->GetApplication(application));
        return tuva::Check(application->GetId(id)), id;
    };
    EXPECT_NE(applicationOf(winapi::GetCurrentProcessId()), applicationOf(second));
    const auto same = applicationOf(second);
    EXPECT_EQ(applicationOf(first), same);

    ProcessInfo info;
    InterfacePtr<IModule> module;
    ModuleInfo about;
    tuva::Check(process->GetInfo(info));
    tuva::Check(application->GetExecutableModule(module));
    tuva::Check(module->GetModuleInfo(about));
    EXPECT_EQ(info.commandLine, u"game -fast");
    EXPECT_EQ(about.vendor, u"Maker");

    machine.processes().End(second);
    EXPECT_EQ(provider->GetProcessByPID(second, process), tuva::eNotFound);
    InterfacePtr<IProcessEnumerator> all;
    tuva::Check(provider->EnumProcesses(all));
    std::vector<tuva::string16_t> paths;
    while (all->Next(process) == tuva::sOk) tuva::Check(process->GetImagePath(paths.emplace_back()));
    EXPECT_EQ(paths.back(), u"C:\\game.exe");
}

}  // namespace
}  // namespace host
