#include <future>

#include "bl/migration/settings_control.h"
#include "bl/shell/report_facades.h"
#include "bl/shell/shell_service_facade.h"
#include "bl/updater/updater_events.h"
#include "host/migration/self_defence.h"
#include "host/process/access_point.h"
#include "host/security/client.h"
#include "host/shell/trace_options.h"
#include "host/system/report_file.h"
#include "ostrel/records/bl_settings.h"
#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/event_reports.h"
#include "tuva/windows/token.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using namespace product_platform;
using testing::AllOf;
using testing::ContainsRegex;
using testing::Not;
using testing::StartsWith;
using tuva::eAccessDenied;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// Records the state of the bases while an update installs files, and afterwards.
struct UpdateWitness final : tuva::Implements<updater::IUpdateEvents> {
    explicit UpdateWitness(tuva::IServiceLocator& locator) : locator(locator) {}

    result_t ComponentInstalling(std::u16string_view) override { return sOk; }
    result_t CheckingComponentUpdate(const updater::ComponentUpdate&) override { return Look(during); }
    result_t ComponentInstalled(std::u16string_view) override { return Look(after); }
    result_t Look(antimalware::AVBasesInfo& info) {
        return tuva::Get<antimalware::IAVBasesInfoProvider>(locator)->GetBasesInfo(info);
    }

    tuva::IServiceLocator& locator;
    antimalware::AVBasesInfo during, after;
};

struct ShellTest : ProductTest {
    std::string Protection() {
        const std::string tasks = Run("tasks");
        return tasks.substr(0, tasks.find('\n'));
    }
    void AddReport() {
        const tuva::NotificationReport report{{.eventId = 5}};
        ASSERT_EQ(
            host().Get<ReportFile>().WriteReport({&report, &tuva::DescriptorOf<tuva::NotificationReport>()}),
            sOk);
    }
};

// --- Command line

TEST_F(ShellTest, RequiresThePasswordToStopATask) {
    Start();
    EXPECT_EQ(Run("shell stop Protection"), "Protection is stopped.\n");
    EXPECT_THAT(Protection(), HasSubstr("turned off"));
    Run("task Protection on");
    Run("password set anna secret");
    const auto begin = machine.clock().Uptime();
    for (const char* login : {"", " anna wrong"}) {
        EXPECT_EQ(RunLong("shell stop Protection" + std::string(login)), "shell: Access denied\n");
        EXPECT_THAT(Protection(), HasSubstr("running"));
    }
    EXPECT_EQ(machine.clock().Uptime() - begin, std::chrono::seconds(10));
    EXPECT_EQ(Run("shell stop Protection anna secret"), "Protection is stopped.\n");
    EXPECT_THAT(Protection(), HasSubstr("turned off"));
    EXPECT_EQ(Run("shell stop Nothing anna secret"), "shell: unknown task; \"tasks\" lists the tasks\n");
    EXPECT_THAT(Traces(), Not(HasSubstr("secret")));

    EXPECT_EQ(Run("shell exit anna secret"), "");
}

TEST_F(ShellTest, ShowsProductInformation) {
    Start();
    EXPECT_THAT(Run("shell info"), AllOf(StartsWith("Last successful update: never\nFilters: app=vesp "),
                                         HasSubstr("Hotfix: none")));
    const auto witness = tuva::Make<UpdateWitness>(*host().locator);
    tuva::Check(host().Get<Events<updater::IUpdateEvents>>().Subscribe(witness.get()));
    Run("publish patch 1.0.1");
    Run("task Updater start");
    using enum antimalware::AVBasesInfo::State;
    EXPECT_EQ(witness->during.state, NotLoaded);
    EXPECT_EQ(witness->after.state, Loaded);
    Run("password set anna secret");
    EXPECT_THAT(Run("shell info"),
                AllOf(ContainsRegex("update: [0-9-]+ [0-9:]+ UTC"), Not(HasSubstr("Filters"))));
}

TEST_F(ShellTest, AsksTheUserBeforeEachUninstallation) {
    Start();
    for (const auto& [reply, said] : {std::pair("answer", "The user allows the removal of the product.\n"),
                                      {"answer", "The user allows the removal of the product.\n"},
                                      {"refuse", "shell: Access denied\n"}}) {
        EXPECT_THAT(Run("shell uninstall"), StartsWith("Prompt: To remove the product"));
        EXPECT_EQ(Run(reply), said);
    }
}

TEST_F(ShellTest, RequiresAllRightsForCallsWithoutAToken) {
    Start();
    const auto open = [&](winapi::DWORD session, bool elevated) {
        const winapi::DWORD process =
            machine.processes().Add({.path = u"C:\\Program Files\\Product\\qmx.com", .session = session});
        const winapi::ScopedRpcCall call(process);
        tuva::windows::AccessToken caller, administrator;
        tuva::Check(OpenEffectiveToken(caller));
        std::optional<tuva::windows::ImpersonationScope> asAdministrator;
        if (elevated && GetAdministratorToken(nullptr, caller, administrator))
            asAdministrator.emplace(administrator);
        InterfacePtr<IShellServiceFacadeExt> shell;
        return AccessPoint(host()).OpenShellExt(shell);
    };
    EXPECT_EQ(open(1, false), sOk);
    Run("password set anna secret");
    EXPECT_EQ(open(1, false), eAccessDenied);
    EXPECT_EQ(open(1, true), sOk);
    EXPECT_EQ(open(0, false), sOk);
    const winapi::ScopedRpcCall call(machine.processes().Add({.path = u"C:\\stranger.exe"}));
    AccessPoint::Shell shell;
    InterfacePtr<IShellServiceFacadeExt> ext;
    InterfacePtr<huxwend_common::ui::facade::IReportCleanerFacade> reports;
    EXPECT_EQ(AccessPoint(host()).OpenShell(nullptr, shell), eAccessDenied);
    EXPECT_EQ(AccessPoint(host()).OpenShellExt(ext), eAccessDenied);
    EXPECT_EQ(AccessPoint(host()).OpenReports(reports), eAccessDenied);
}

// --- Requests that only other programs make

TEST_F(ShellTest, ForwardsRequestsToTheUserInterface) {
    Start();
    Run("events on");
    const auto shell = Get<IShellServiceFacade>();
    EXPECT_EQ(shell->SendItemRequest(u"thing"), sOk);
    EXPECT_EQ(shell->SendItemPairRequest(u"a", u"b", true, nullptr), sOk);
    EXPECT_EQ(shell->SendGuiRequest(), sOk);
    EXPECT_EQ(Settle(), "Request \"thing\"\nRequest \"a\" \"b\"\nRequest \"\" from \"gui\"\n");
    Run("ui off");
    EXPECT_TRUE(Failed(shell->SendEmptyRequest())) << "nobody answers";
}

TEST_F(ShellTest, AppliesTraceAndProtectionOptions) {
    Start();
    auto shell = Get<IShellServiceFacade>();
    EXPECT_EQ(shell->CallTracesControlOperation3(3, 700), sOk);
    std::uint32_t level = 0;
    bool enabled = false;
    EXPECT_EQ(shell->CallTracesControlOperation5(3, level, enabled), sOk);
    EXPECT_TRUE(enabled && level == 700);
    EXPECT_EQ(shell->CallTracesControlOperation4(3), sOk);
    EXPECT_EQ(shell->CallDriversTraceControl(5), sOk);
    EXPECT_EQ(shell->CallRotateTraceControl(6, 7), sOk);
    EXPECT_EQ(host().Get<shell::TraceOptions>().driversLevel, 5);
    EXPECT_EQ(host().Get<shell::TraceOptions>().rotation.load(), (std::array{6u, 7u}));
    EXPECT_EQ(Get<IShellServiceFacadeExt>()->WaitForBasesLoaded(), sOk);

    bool changed = false;
    EXPECT_EQ(Get<IShellServiceFacadeExt>()->EnableSelfProtection(false, changed), sOk);
    EXPECT_TRUE(changed);
    shell.reset();
    for (int run = 0; run < 2; ++run) {
        EXPECT_TRUE(Failed(host().Get<migration::SelfDefence>().IsActive()));
        if (run == 0) Restart();
    }
}

TEST_F(ShellTest, ImportsProfilesFromTheRegistry) {
    Start();
    machine.registry().SetNumber(u"HKLM\\Software\\X\\Protection\\cfg", u"enabled", 0);
    const auto shell = Get<IShellServiceFacadeExt>();
    EXPECT_EQ(shell->ImportProfilesFromRegistry(u"HKEY_LOCAL_MACHINE\\Software\\X\\Protection"), sOk);
    EXPECT_EQ(shell->ImportProfilesFromRegistry(u"Protection"), tuva::eInvalidArgument);
    EXPECT_THAT(Protection(), HasSubstr("turned off"));
}

TEST_F(ShellTest, CrashesTheServiceOnAnAuthorizedRequest) {
    std::promise<winapi::DWORD> ended;
    machine.processes().OnServiceEnd([&](winapi::DWORD code) { ended.set_value(code); });
    Start();
    Run("password set anna secret");
    AccessPoint::Shell caller;
    const auto login = ReadLogin(host(), std::vector<std::string>{"anna", "secret"});
    CallAsProgram("qmx.com", [&] { ASSERT_EQ(AccessPoint(host()).OpenShell(&login, caller), sOk); });
    const auto shell = Get<IShellServiceFacadeExt>();
    EXPECT_EQ(shell->GenerateFastFail(nullptr), eAccessDenied);
    EXPECT_THROW(std::ignore = shell->GenerateFastFail(caller.token.get()), winapi::ProcessEnded);
    EXPECT_EQ(ended.get_future().get(), 10);
}

// --- Web pages

TEST_F(ShellTest, DetectsWebPagesWithAPasswordField) {
    vesp::LoopbackServer site("https://my.norvane.example");
    site.On("/big", {.length = 17 << 20, .stream = [](std::uint64_t) { return std::string(1 << 16, 'x'); }});
    Start();
    const struct {
        std::string page, answer;
    } cases[] = {
        {"<html><body><input type=password></body></html>", "The page asks for a password.\n"},
        {"<body class='a'><p>type=password</p></body>", "The page doesn't ask for a password.\n"},
        {"<BODY><input type=password></BODY>", "shell: the page has no body\n"},
        {"</body><body><input type=password>", "shell: the page has no body\n"},
    };
    for (const auto& [page, answer] : cases) {
        site.On("/", {.body = page, .contentType = "text/html"});
        EXPECT_EQ(Run("shell form https://ann:hush@my.norvane.example/"), answer) << page;
    }
    EXPECT_THAT(Traces(), Not(HasSubstr("hush")));
    EXPECT_EQ(Run("shell form https://my.norvane.example/big"), "shell: File is too big\n");
    for (const std::string url : {"nonsense", "https://nowhere.example/"})
        EXPECT_EQ("fetch" + Run("shell form " + url).substr(5), Run("fetch " + url));
    site.On("/", [&](auto&) { return site.Hold(), vesp::LoopbackServer::Reply{}; });
    const auto user = std::async([&] {
        EXPECT_EQ(Run("shell form https://my.norvane.example/"), "shell: the server doesn't respond\n");
    });
    site.AwaitHeld();
    machine.clock().Advance(std::chrono::minutes(1));
}

// --- Reports

TEST_F(ShellTest, ClearsTheReportsWhenTheUserApproves) {
    Start();
    EXPECT_EQ(Run("journal"), "No reports.\n");
    AddReport();
    AddReport();
    const std::string before = Run("journal");
    EXPECT_EQ(std::ranges::count(before, '\n'), 2);
    Run("password set anna secret");
    EXPECT_THAT(Run("journal clear"), StartsWith("Prompt: To clear the reports"));
    EXPECT_EQ(Run("refuse"), "journal: Operation cancelled\n");
    EXPECT_EQ(Run("journal"), before);
    Run("journal clear");
    EXPECT_EQ(Run("answer anna secret"), "The reports are cleared.\n");
    const std::string after = Run("journal");
    EXPECT_EQ(std::ranges::count(after, '\n'), 1);
    EXPECT_THAT(after,
                AllOf(HasSubstr("\"eventId\":217"), HasSubstr("qmxui.exe"), HasSubstr("TESTPC\\\\User")));

    tuva::string16_t path;
    EXPECT_EQ(Get<huxwend_common::ui::facade::IReportStateProvider>()->GetCurrentDatabasePath(path), sOk);
    EXPECT_EQ(machine.files().Read(path), after);
}

TEST_F(ShellTest, ReportsTheProgramsDevicePathInSafeMode) {
    machine.facts()->metrics[winapi::SM_CLEANBOOT] = 1;
    Start();
    EXPECT_EQ(Run("journal clear"), "The reports are cleared.\n");
    EXPECT_THAT(Run("journal"),
                HasSubstr(R"("directory":"\\Device\\HarddiskVolume1\\Program Files\\Product")"));
}

}  // namespace
}  // namespace host
