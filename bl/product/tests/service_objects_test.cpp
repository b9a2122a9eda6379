#include "bl/core/package.h"
#include "bl/product/machine_id.h"
#include "bl/product/process_terminator.h"
#include "bl/product/rebranding.h"
#include "bl/product/system_user_id.h"
#include "testing/fake_agreements.h"
#include "testing/logic_test.h"
#include "tuva/text.h"
#include "tuva/windows/sync.h"
#include "winapi/machine/disks.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/system.h"

namespace bl::product {

extern const product_platform::ServiceObject kAgreementsPathProvider, kMachineId, kProcessTerminator,
    kRebrandingProvider;
extern const product_platform::LogicRegistryRecord kSystemUserIdProvider;

namespace {

using namespace product_platform;
using namespace tuva;
using ::testing::StartsWith;

struct MachineIdTest : vesp::LogicTest {
    static string8_t Ask(IMachineId& service) {
        string16_t id;
        EXPECT_EQ(service.GetMachineId(id), sOk);
        return text::Utf16ToUtf8(id);
    }
    InterfacePtr<IMachineId> NextRun() { return kMachineId.create(*locator).As<IMachineId>(); }
    std::string Id() { return std::string(Ask(*NextRun())); }
    void SilenceHardware() {
        machine.disks().SetSerial(0, "");
        machine.facts()->firmware.clear();
    }
};

TEST_F(MachineIdTest, ReplacesTheStoredIdOnlyWhenTheHardwareChanges) {
    const auto service = NextRun();
    const string8_t first = Ask(*service);
    EXPECT_EQ(Stored<string8_t>("MachineId", "MachineId"), first);
    Guid bytes;
    EXPECT_EQ(service.As<IBinaryMachineId>()->GetMachineId(bytes), sOk);
    EXPECT_EQ("{" + FormatGuid(bytes) + "}", first);

    machine.disks().SetSerial(0, "OTHER-4711");
    EXPECT_EQ(Ask(*service), first);
    const std::string second = Id();
    EXPECT_NE(second, first.c_str());
    SilenceHardware();
    EXPECT_EQ(Id(), second);
    machine.Fail("CoCreateGuid", {.error = 0x80004005});
    EXPECT_EQ(Id(), second);
    machine.facts()->answersPortProbe = true;
    EXPECT_EQ(Id(), second);
}

TEST_F(MachineIdTest, KeepsRandomIdsButReplacesDamagedOnes) {
    Store("MachineId", "MachineId", string8_t("{F1F1"));
    SilenceHardware();
    const auto service = NextRun();
    machine.Fail("CoCreateGuid", {.error = 0x80004005});
    string16_t none;
    EXPECT_TRUE(Failed(service->GetMachineId(none)));
    const string8_t id = Ask(*service);
    EXPECT_EQ(id.size(), 38);
    machine.disks().SetSerial(0, "OTHER-4711");
    EXPECT_EQ(Id(), id.c_str());
}

TEST_F(MachineIdTest, WorksWithoutStorage) {
    const auto bare = Make<tuva::testing::Locator>();
    bare->Add<ITracer>(tracer);
    bare->Add(tuva::Get<IAllocator>(*locator));
    EXPECT_THAT(Ask(*kMachineId.create(*bare).As<IMachineId>()).c_str(), StartsWith("{FFFF"));
}

struct SystemUserIdTest : vesp::LogicTest {
    SystemUserIdTest() { Register(kSystemUserIdProvider); }
    int Id(std::string_view sid, result_t expected = sOk) {
        std::uint16_t id = 0;
        EXPECT_EQ(tuva::Get<ISystemUserIdProvider>(*locator)->GetSystemUserId(sid, id), expected) << sid;
        return id;
    }
    void RestartWith(const char* registry) {
        Store("bl.SystemUserIdProvider", "SystemUserIdRegistry", string8_t(registry));
        Restart();
    }
};

TEST_F(SystemUserIdTest, KeepsEachUsersNumberAcrossRestarts) {
    EXPECT_EQ(Id("S-1-5-21-10"), 1);
    EXPECT_EQ(Id("S-1-5-21-1"), 2);
    Id("", eInvalidArgument);
    Id("S-1=7;S-2", eInvalidArgument);
    Restart();
    EXPECT_EQ(Id("S-1-5-21-1"), 2);
    EXPECT_EQ(Stored<string8_t>("bl.SystemUserIdProvider", "SystemUserIdRegistry"),
              "S-1-5-21-10=1;S-1-5-21-1=2");

    RestartWith("A=65533");
    EXPECT_EQ(Id("B"), 65534);
    Id("C", eOutOfMemory);
    EXPECT_EQ(Id("A"), 65533);
    for (const char* damaged : {"A=5;B", "A=5;B=5", "A=5x", "A=65535", "A=70000", "=5"}) {
        RestartWith(damaged);
        EXPECT_EQ(Id("A"), 1) << damaged;
    }
}

TEST_F(SystemUserIdTest, ReturnsANumberOnlyAfterStoringIt) {
    EXPECT_EQ(Id("A"), 1);
    machine.Fail("RegSetValueExW", {.error = 5, .times = 2});
    Id("B", eAccessDenied);
    Id("B", eAccessDenied);
    EXPECT_EQ(Id("B"), 2);
}

using ServiceObjectsTest = vesp::LogicTest;

TEST_F(ServiceObjectsTest, HidesPricesWhenThePartnerRequestsIt) {
    const auto provider = kRebrandingProvider.create(*locator).As<IRebrandingProvider>();
    const auto hidden = [&] {
        RebrandingConfiguration configuration{true};
        EXPECT_EQ(provider->GetRebrandingConfiguration(configuration), sOk);
        return configuration.hidePrices;
    };
    EXPECT_FALSE(hidden());
    environment->Set(u"RebrandingParameters", u"Logo;HidePricesLater");
    EXPECT_FALSE(hidden());
    environment->Set(u"RebrandingParameters", u"Logo;HidePrices");
    EXPECT_TRUE(hidden());
}

TEST_F(ServiceObjectsTest, TerminatesAProcessAndWaitsForItsEnd) {
    const auto terminator = kProcessTerminator.create(*locator).As<IProcessTerminator>();
    const auto before = machine.OpenHandles();
    const std::uint32_t id = machine.processes().Add({.path = u"C:\\a.exe"});
    {
        const windows::Handle process(winapi::OpenProcess(0x400, false, id));
        machine.Fail("TerminateProcess", {.error = 5});
        EXPECT_EQ(terminator->Terminate(id, 1000), eAccessDenied);
        EXPECT_EQ(terminator->Terminate(id, 1000), sOk);
        winapi::DWORD code = 0;
        EXPECT_TRUE(winapi::GetExitCodeProcess(process.get(), &code));
        EXPECT_EQ(code, 0xDEAD);
    }
    EXPECT_EQ(terminator->Terminate(id + 400, 1000), eNotFound);
    machine.Fail("WaitForSingleObjectEx", {.error = 6});
    EXPECT_EQ(terminator->Terminate(machine.processes().Add({.path = u"C:\\b.exe"}), 0), eInvalidHandle);
    EXPECT_EQ(machine.OpenHandles(), before);
}

using namespace agreements;
using namespace licensing::agreements;

TEST_F(ServiceObjectsTest, FindsTheTextOfTheRequestedAgreementVersion) {
    const auto provider = kAgreementsPathProvider.create(*locator).As<IAgreementsPathProvider>();
    string16_t path = u"old";
    EXPECT_EQ(provider->GetPath({}, path), eInterfaceNotSupported);

    const auto fake = Make<vesp::FakeAgreements>();
    const DateTime now = DateTime::Now();
    fake->agreements = {{"Eula", "3"}, {"Unwritten", "1"}};
    fake->auxiliary = {{"Eula", "1"}, {"Eula", "2"}, {"Old", "1"}};
    fake->facts = {{"Eula", now, true, "1"},
                   {"Eula", now, true, "2"},
                   {"Eula", now, false, "3"},
                   {"Eula", {}, true, "1"}};
    fake->withText = {"Eula"};
    locator->Add<IAgreementsManager>(fake);
    locator->Add(InterfacePtr<IAgreementsPath>(fake), IAgreementsPath::kServiceKey);
    environment->Set(u"Doc", u"Doc ");
    environment->Set(u"ProductType", u"vesp ");
    environment->Set(u"Localization", u"de ");
    using enum AgreementFilter::Type;
    const std::tuple<AgreementFilter, result_t, std::u16string_view> cases[] = {
        {{ById, "Eula"}, sOk, u"Doc vesp de 3"},
        {{LastAccepted, "Eula"}, sOk, u"Doc vesp de 2"},
        {{ByIdAndVersion, "Eula", "1"}, sOk, u"Doc vesp de 1"},
        {{ByIdAndVersion, "Eula", "4"}, eNotFound, u""},
        {{ByIdAndVersion, "Eula"}, eInvalidArgument, u""},
        {{ById, "Old"}, eNotFound, u""},
        {{LastAccepted, "Old"}, eNotFound, u""},
        {{ById, "Unwritten"}, eNotFound, u""},
    };
    for (const auto& [filter, result, expected] : cases) {
        EXPECT_EQ(provider->GetPath(filter, path), result);
        EXPECT_EQ(path, expected);
    }
}

}  // namespace
}  // namespace bl::product
