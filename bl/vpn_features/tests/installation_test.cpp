// Tests for the installation ID, the list of applications, and several small logics.
#include "bl/core/lifecycle.h"
#include "bl/core/product_hotfix.h"
#include "bl/core/tm_events.h"
#include "bl/product/machine_id.h"
#include "bl/vpn_features/application_provider.h"
#include "bl/vpn_features/product_info_provider.h"
#include "state_converter.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/system.h"

namespace bl::vpn_features {

using namespace product_platform;

extern const LogicRegistryRecord kApplicationProvider, kProductInfoProvider, kDuplicatedVpnAdapterCleaner,
    kTaskStartController, kVespStateToNotificationConverter;

namespace {

using namespace testing;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

// --- Applications -------------------------------------------------------------------------------------

struct ApplicationsTest : vesp::LogicTest {
    ApplicationsTest() {
        environment->Set(u"ProductRoot", u"C:\\Program Files\\Product\\");
        Register(kApplicationProvider);
    }
    void Start(const char16_t* path, winapi::DWORD session = 1) {
        machine.processes().Add({.path = path, .session = session});
    }
    result_t List() {
        const auto provider = Get<vesp::IApplicationProvider>();
        const auto handles = machine.OpenHandles();
        const result_t result = provider->GetRunningApplications(applications);
        EXPECT_EQ(machine.OpenHandles(), handles);
        return result;
    }
    tuva::vector_t<vesp::ApplicationInfo> applications;
};

TEST_F(ApplicationsTest, ListsEachPathOnceExceptTheProductsOwn) {
    machine.files().Write(
        u"C:\\game.exe",
        winapi::MakeImageFile({.version = "1.0.0.0", .values = {{"string.ProductName", "Game"}}}));
    Start(u"C:\\game.exe");
    Start(u"C:\\game.exe", 0);
    Start(u"C:\\GAME.exe");
    Start(u"C:\\Windows\\System32\\drivers\\x.exe");
    Start(u"C:\\Program Files\\Product2\\service.exe", 0);
    Start(u"C:\\Program Files\\product\\x64\\netcfg.exe");
    ASSERT_EQ(List(), sOk);
    EXPECT_THAT(applications, ElementsAre(FieldsAre(u"C:\\GAME.exe", u"Game", false),
                                          FieldsAre(u"C:\\Program Files\\Product2\\service.exe", u"", true),
                                          FieldsAre(u"C:\\Windows\\System32\\drivers\\x.exe", u"", true),
                                          FieldsAre(u"C:\\game.exe", u"Game", false)));

    environment->Set(u"ProductRoot", u"");
    Restart();
    ASSERT_EQ(List(), sOk);
    EXPECT_THAT(applications, IsEmpty());
}

TEST_F(ApplicationsTest, SkipsProcessesThatCannotBeRead) {
    Start(u"C:\\a.exe"), Start(u"C:\\b.exe"), Start(u"C:\\c.exe");
    machine.Fail("QueryFullProcessImageNameW", {.error = 5, .call = 2});  // call 1 is for the service
    machine.Fail("OpenProcessToken", {.error = 5});
    ASSERT_EQ(List(), sOk);
    EXPECT_THAT(applications,
                ElementsAre(FieldsAre(u"C:\\b.exe", _, true), FieldsAre(u"C:\\c.exe", _, false)));

    machine.Fail("CreateToolhelp32Snapshot", {.error = 5});
    EXPECT_EQ(List(), tuva::eAccessDenied);
}

// --- Installation ID ----------------------------------------------------------------------------------

struct ProductInfoTest : vesp::LogicTest {
    struct Product final : tuva::Implements<IMachineId, IProductHotfix> {
        result_t GetMachineId(string16_t& id) override { return id = machineId, sOk; }
        result_t GetFullHotfixName(string16_t& names) override { return names = u"a.b", sOk; }
        result_t GetLastHotfixName(string16_t& name) override { return name = u"b", sOk; }
        bool IsNotUsingLatestBinaries() override { return false; }
        bool CheckFailedByNotUsingLatestBinaries() override { return false; }
        string16_t machineId = u"{1}";
    };

    ProductInfoTest() {
        Put<IMachineId>(product);
        Put<IProductHotfix>(product);
        Register(kProductInfoProvider);
    }
    string16_t Id() {
        string16_t id = u"none";
        const result_t result = Get<vesp::IVespProductInfoProvider>()->CopyInstallationId(id);
        EXPECT_EQ(Failed(result), id == u"none");
        return id;
    }
    const tuva::InterfacePtr<Product> product = tuva::Make<Product>();
};

TEST_F(ProductInfoTest, LeavesTheIdUnchangedOnFailure) {
    const string16_t id = Id();
    EXPECT_EQ(id.size(), 36);
    EXPECT_THAT(Traces(), HasSubstr("DSN: "));
    machine.Fail("CreateFileW", {.error = 5, .about = "C:"});
    EXPECT_EQ(Id(), id);
    for (const char* function : {"LsaOpenPolicy", "ConvertSidToStringSidA", "CryptHashData"}) {
        machine.Fail(function, {.error = 5});
        EXPECT_EQ(Id(), u"none") << function;
    }

    environment->Set(u"UseAdditionalParametersForInstallationId", u"yes");
    EXPECT_EQ(Id(), id);
    product->machineId = u"\u0416";
    EXPECT_EQ(Id(), u"none");
    product->machineId = u"{1}";
    environment->Set(u"UseAdditionalParametersForInstallationId", u"1");
    EXPECT_EQ(Id(), u"none");  // there is no ISystemInfoProvider
}

TEST_F(ProductInfoTest, ReturnsTheZivaIdOfTheInstallation) {
    EXPECT_EQ(vesp::GetZivaId(environment.get(), "0"), "0");
    environment->Set(u"ZivaId", u"4711");
    EXPECT_EQ(vesp::GetZivaId(environment.get(), "0"), "4711");
}

TEST_F(ProductInfoTest, ReturnsTheFullHotfixName) {
    string16_t hotfix;
    EXPECT_EQ(Get<vesp::IVespProductInfoProvider>()->GetProductHotfix(hotfix), sOk);
    EXPECT_EQ(hotfix, u"a.b");
}

// --- Other logics -------------------------------------------------------------------------------------

using InstallationTest = vesp::LogicTest;

TEST_F(InstallationTest, RunsTheAdapterToolForOld32BitWindows) {
    machine.facts().SetVersion(6, 3, 9600);
    machine.facts()->processorArchitecture = winapi::PROCESSOR_ARCHITECTURE_INTEL;
    Register(kDuplicatedVpnAdapterCleaner);
    Fire(&IStartupEvent::OnStartup, true);
    Settle();
    EXPECT_THAT(Traces(), HasSubstr("Failed to start process, result 0x80010102"));

    machine.processes().AddProgram(u"C:\\Program Files\\Product\\netcfg.exe", [](auto&) { return 0; });
    const auto handles = machine.OpenHandles();
    Fire(&IStartupEvent::OnStartup, false);
    Fire(&IStartupEvent::OnStartup, true);
    Settle();
    const auto launches = machine.processes().Launches();
    ASSERT_EQ(launches.size(), 1);
    EXPECT_EQ(launches[0].commandLine, u"deinstall-duplicated vxtun");
    EXPECT_EQ(launches[0].flags, 0x08004000);
    EXPECT_EQ(machine.OpenHandles(), handles);
}

TEST_F(InstallationTest, BlocksOnlyUpdatesUntilTheLicenseIsAccepted) {
    const auto decide = [&](const char16_t* type) {
        ost::cProfileBase task;
        task.type = type;
        return *Hub<ITaskStartingEvent>()->FirstAnswer([](result_t) { return true; },
                                                       &ITaskStartingEvent::OnTaskStarting, task, nullptr);
    };
    Register(kTaskStartController);
    EXPECT_TRUE(Failed(decide(u"updater")));  // the agreements service is missing

    const auto answers = tuva::Make<vesp::FakeAgreements>();
    Put<agreements::IAgreementsService>(answers);
    EXPECT_EQ(decide(u"updater"), tuva::Result(0x80000066));
    EXPECT_EQ(decide(u"rollbackupdate"), sOk);
    answers->Answer("Eula", true);
    EXPECT_EQ(decide(u"updater"), sOk);
}

TEST_F(InstallationTest, ConvertsStatesOnlyToTheProductsOwnNotifications) {
    static constexpr StateNotification kTable[] = {{"Shared", 0x300C7}, {"Own", 0x300C8}};
    static LogicRegistryRecord record = kVespStateToNotificationConverter;
    record.create = [](LogicBase::Context logicContext) {
        return LogicRegistryRecord::Create<VespStateToNotificationConverter>(std::move(logicContext),
                                                                             std::span(kTable));
    };
    Register(record);
    const auto converter = Get<IStateToNotificationConverter>();
    EXPECT_EQ(converter->Convert("Shared"), 0);
    EXPECT_EQ(converter->Convert("Own"), 0x300C8);
    EXPECT_EQ(converter->Convert("Unknown"), 0);
}

}  // namespace
}  // namespace bl::vpn_features
