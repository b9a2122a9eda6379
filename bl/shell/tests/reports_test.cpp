#include "bl/core/package.h"
#include "bl/security/secure_desktop.h"
#include "bl/shell/report_facades.h"
#include "host/framework/service_locator.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/processes.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/system.h"

namespace bl::shell {

extern const product_platform::ServiceObject kReportCleanerProxy;

namespace {

using namespace huxwend_common;
using namespace tuva::app_ctrl;
using tuva::eUnexpected;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using tuva::string16_t;

struct Neighbours final
    : tuva::Implements<secure_desktop::ISecureDesktopController, tuva::IReportCleaner,
                       tuva::IEventReportWriter, IProcessProvider, IProcess, IApplication, IModule> {
    result_t RequestSecureDesktop(secure_desktop_request_reason reason, secure_desktop_request_mode,
                                  const char16_t*, std::int32_t& verdict) override {
        asked = reason;
        return verdict = approves, sOk;
    }

    result_t Reserved1(std::uint32_t argument) override { return Note("first", argument); }
    result_t Clean(std::uint32_t argument) override { return Note("clean", argument); }
    result_t CleanSync(std::uint32_t argument) override { return Note("sync", argument); }
    result_t CleanViews(std::uint32_t argument) override { return Note("views", argument); }
    result_t CleanAll() override { return Note("all", 0); }
    result_t Note(const std::string& call, std::uint32_t argument) {
        return calls += call + std::to_string(argument) + ";", cleaned;
    }

    result_t WriteReport(tuva::anydescrptr_t written) override {
        report = *static_cast<const tuva::SystemAuditBaseReport*>(written.object);
        return sOk;
    }

    result_t EnumProcesses(InterfacePtr<IProcessEnumerator>&) override { return tuva::eNotImplemented; }
    result_t GetProcessByPID(std::uint32_t, InterfacePtr<IProcess>& process) override {
        return process = InterfacePtr<IProcess>(this), sOk;
    }
    result_t GetImagePath(string16_t&) override { return tuva::eNotImplemented; }
    result_t GetApplication(InterfacePtr<IApplication>& application) override {
        return application = InterfacePtr<IApplication>(this), sOk;
    }
    result_t GetHostApplication(InterfacePtr<IApplication>&) override { return sFalse; }
    result_t GetInfo(ProcessInfo&) override { return tuva::eNotImplemented; }
    result_t GetId(std::uint32_t& id) override { return id = applicationId, sOk; }
    result_t GetExecutableModule(InterfacePtr<IModule>& module) override {
        return module = InterfacePtr<IModule>(this), moduleKnown;
    }
    result_t GetPath(string16_t& path) override { return path = u"C:\\Tools\\a.exe", sOk; }
    result_t GetModuleInfo(ModuleInfo& info) override { return info.description = u"Tool", eUnexpected; }

    bool approves = true;
    result_t cleaned = sOk, moduleKnown = sOk;
    std::uint32_t applicationId = 0;
    secure_desktop_request_reason asked{};
    std::string calls;
    std::optional<tuva::SystemAuditBaseReport> report;
};

struct ReportsTest : testing::Test {
    ReportsTest() {
        locator->Add<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>());
        locator->AddAll(neighbours);
        facade = kReportCleanerProxy.create(*locator).As<ui::facade::IReportCleanerFacade>();
    }
    ~ReportsTest() override { locator->Close(); }

    tuva::SystemAuditBaseReport Clean() {
        neighbours->report.reset();
        EXPECT_EQ(facade->CleanAll(), sOk);
        return neighbours->report.value_or(tuva::SystemAuditBaseReport());
    }

    winapi::Machine machine;
    const InterfacePtr<host::ServiceLocator> locator = tuva::Make<host::ServiceLocator>();
    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
    InterfacePtr<ui::facade::IReportCleanerFacade> facade;
};

TEST_F(ReportsTest, CleansReportsOnlyIfTheUserApproves) {
    const auto cleanAll = [&](result_t expected) {
        EXPECT_EQ(facade->Clean(1), expected);
        EXPECT_EQ(facade->CleanSync(2), expected);
        EXPECT_EQ(facade->CleanViews(3), expected);
        EXPECT_EQ(facade->CleanAll(), expected);
        return std::exchange(neighbours->calls, {});
    };
    neighbours->approves = false;
    EXPECT_EQ(cleanAll(sFalse), "");
    EXPECT_EQ(neighbours->asked, secure_desktop_request_reason::CleanReports);
    neighbours->approves = true;
    neighbours->cleaned = eUnexpected;
    EXPECT_EQ(cleanAll(eUnexpected), "clean1;sync2;views3;all0;");
    EXPECT_FALSE(neighbours->report);
    neighbours->cleaned = sOk;
    EXPECT_EQ(cleanAll(sOk), "clean1;sync2;views3;all0;");
    EXPECT_TRUE(neighbours->report);
    EXPECT_EQ(facade->ForwardFirstOperation(5), sOk);
    EXPECT_EQ(neighbours->calls, "first5;");
}

TEST_F(ReportsTest, ReportsWhoCleanedTheReports) {
    const auto before = Clean();
    EXPECT_EQ(before.eventId, 217);
    EXPECT_EQ(before.kind, 4);
    EXPECT_EQ(before.processId, winapi::GetCurrentProcessId());
    EXPECT_EQ(before.user, u"");
    for (const auto& [id, kind] : {std::pair(0, -1), {1, 1}, {2, 0}, {7, 3}}) {
        neighbours->applicationId = id;
        EXPECT_EQ(Clean().applicationKind, kind);
    }

    const winapi::DWORD ui = machine.processes().Add({.path = u"D:\\Apps\\ui.exe", .session = 1});
    {
        const winapi::ScopedRpcCall call(ui);
        const auto report = Clean();
        EXPECT_EQ(report.processId, ui);
        EXPECT_EQ(report.user, u"TESTPC\\User");
        EXPECT_EQ(report.directory, u"C:\\Tools");
        EXPECT_EQ(report.fileName, u"a.exe");
        EXPECT_EQ(report.moduleText, u"Tool");

        machine.facts()->metrics[winapi::SM_CLEANBOOT] = 1;
        const auto inSafeMode = Clean();
        EXPECT_EQ(inSafeMode.directory, u"\\Device\\HarddiskVolume2\\Apps");
        EXPECT_EQ(inSafeMode.fileName, u"ui.exe");
        EXPECT_EQ(inSafeMode.applicationKind, 0);
        machine.processes().End(ui);
        EXPECT_EQ(Clean().fileName, u"") << "the caller's process has ended";
    }
    machine.facts()->metrics.clear();
    neighbours->moduleKnown = eUnexpected;
    const auto unknown = Clean();
    EXPECT_EQ(unknown.applicationKind, 3);
    EXPECT_EQ(unknown.fileName, u"");
}

}  // namespace
}  // namespace bl::shell
