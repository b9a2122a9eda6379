#include "bl/system/memory_manager.h"

#include "bl/core/lifecycle.h"
#include "bl/core/tm_events.h"
#include "testing/logic_test.h"
#include "tuva/host/file_checks.h"
#include "tuva/host/file_factory.h"
#include "tuva/host/file_signature.h"
#include "tuva/host/power.h"
#include "tuva/host/uptime.h"
#include "tuva/text.h"
#include "winapi/machine/memory.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kMemoryManager;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using tuva::result_t;

struct Uptime final : tuva::Implements<system_services::ISystemUptime> {
    result_t GetUptime(std::uint64_t& uptime) override {
        uptime = winapi::Machine::Current().clock().Uptime().count();
        return tuva::sOk;
    }
};

struct Checks final : tuva::Implements<tuva::IFileFactory, tuva::IFileChecker, tuva::IApplicationProvider,
                                       tuva::IApplicationChecker, tuva::IFileSignatureVerifier> {
    result_t OpenFile(std::u16string_view path, std::uint32_t access, std::uint32_t sharing,
                      std::uint32_t disposition, std::uint32_t attributes,
                      tuva::InterfacePtr<tuva::IIO>& file) override {
        EXPECT_EQ(path, u"C:\\Product\\vxdw.exe");
        EXPECT_THAT((std::array{access, sharing, disposition, attributes}), ElementsAre(1, 1, 4, 0x80));
        file = tuva::CreateIOFromCopy("");
        return opened;
    }
    result_t CheckFile(tuva::IIO*, std::u16string_view, std::int32_t, std::uint32_t, std::uint32_t,
                       const tuva::vector_t<tuva::string16_t>&, IObject*, IObject*,
                       tuva::FileCheckResult&) override {
        return Note("file");
    }
    result_t GetApplication(std::u16string_view, tuva::InterfacePtr<IObject>& application) override {
        application = tuva::CreateIOFromCopy("");
        return tuva::sOk;
    }
    result_t CheckApplication(IObject* application) override {
        return Note(application ? "application" : "");
    }
    result_t VerifySignatureByFilename(std::u16string_view, const tuva::FileSignatureParameters& parameters,
                                       tuva::FileSignatureResult&) override {
        return Note("signature " + std::to_string(parameters.flags));
    }

    result_t Note(std::string check) { return made.push_back(std::move(check)), tuva::eUnexpected; }
    std::vector<std::string> made;
    result_t opened = tuva::sOk;
};

struct MemoryManagerTest : vesp::LogicTest {
    MemoryManagerTest() {
        Put<system_services::ISystemUptime>(tuva::Make<Uptime>());
        PutEvents<tuva::ISystemPowerEvents>();
        Register(kMemoryManager);
        machine.memory().SetWorkingSet(1000);
    }

    void StartUp() { Fire(&IStartupDelayedEvent::OnStartupDelayed); }
    void Finish(std::string_view type) {
        ost::cProfileBase task;
        task.type = ost::String(type);
        Fire(&ITaskFinishedOrBasesUpdatedEvent::OnTaskFinishedOrBasesUpdated, task);
    }
    // Returns the trims since the last call.
    int TrimsAfter(winapi::Ticks100ns time) {
        Advance(time);
        const int before = std::exchange(trims, machine.Calls("SetProcessWorkingSetSize"));
        return trims - before;
    }
    int trims = 0;
};

TEST_F(MemoryManagerTest, TrimsAfterLoadingAndWhenTheWorkingSetGrows) {
    StartUp();
    EXPECT_EQ(TrimsAfter(44s), 0);
    EXPECT_EQ(TrimsAfter(1s), 1);
    EXPECT_EQ(machine.Calls("NtSetSystemInformation"), 1);
    EXPECT_THAT(Traces(), HasSubstr("The limit for WS size is 1400"));

    machine.memory().SetWorkingSet(1400);
    EXPECT_EQ(TrimsAfter(10min), 0);
    machine.memory().SetWorkingSet(1401);
    EXPECT_EQ(TrimsAfter(9min), 0);
    EXPECT_EQ(TrimsAfter(1min), 1);

    Fire(&IGoingToStopEvent::OnGoingToStop);
    Finish("updater");
    EXPECT_EQ(TrimsAfter(0s), 1);
    EXPECT_EQ(TrimsAfter(1h), 0);
}

TEST_F(MemoryManagerTest, SkipsPeriodicTrimsIfTheSizeIsUnknown) {
    machine.Fail("NtQueryInformationProcess", {.error = 5});
    StartUp();
    EXPECT_EQ(TrimsAfter(45s), 1);
    EXPECT_EQ(TrimsAfter(1h), 0);
}

TEST_F(MemoryManagerTest, TrimsAfterLargeTasks) {
    for (const auto& [type, atOnce, later] : {std::tuple{"ods", 1, 0},
                                              {"updater", 1, 1},
                                              {"antimalware.patch_management.ProductDiscoveryTaskType", 1, 0},
                                              {"UnwantedProductDiscoveryTaskType", 1, 0},
                                              {"rollbackupdate", 0, 0}}) {
        Finish(type);
        EXPECT_EQ(TrimsAfter(9s), atOnce) << type;
        EXPECT_EQ(TrimsAfter(1s), later) << type;
    }
}

TEST_F(MemoryManagerTest, SkipsOptionalTrimsWhileTheSystemStarts) {
    machine.clock().RestartUptime();
    std::ignore = Get<IMemoryManager>()->SetPeriodicTrimInterval(60'000, false);
    StartUp();
    EXPECT_EQ(TrimsAfter(45s), 1);
    machine.memory().SetWorkingSet(5000);
    Finish("ods");
    EXPECT_EQ(TrimsAfter(1min), 0);

    Restart();
    environment->Set(u"WorkingSetTrimmingInterval", u"30000");
    StartUp();
    EXPECT_EQ(TrimsAfter(45s), 1);
    EXPECT_EQ(TrimsAfter(30s), 1);
}

TEST_F(MemoryManagerTest, WarmsUpAfterTheFirstTrimAndAfterSleep) {
    const auto checks = tuva::Make<Checks>();
    locator->Add<tuva::IFileFactory>(checks, tuva::IFileFactory::kKey);
    locator->Add<tuva::IApplicationChecker>(checks, tuva::IApplicationChecker::kKey);
    Put<tuva::IFileChecker>(checks);
    Put<tuva::IApplicationProvider>(checks);
    Put<tuva::IFileSignatureVerifier>(checks);
    environment->Set(u"ProductFolder", u"C:\\Product");
    const auto wake = [&] {
        checks->made.clear();
        Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
        Advance(30s);
        return checks->made;
    };

    StartUp();
    Advance(45s);
    EXPECT_THAT(checks->made, ElementsAre("file", "application", "signature 8"));
    EXPECT_THAT(wake(), ElementsAre("file"));
    checks->opened = tuva::eAccessDenied;
    EXPECT_THAT(wake(), ElementsAre());
    checks->opened = tuva::sOk;
    std::ignore = Get<IMemoryManager>()->PerformWarmup(false);
    EXPECT_THAT(wake(), ElementsAre());
}

}  // namespace
}  // namespace bl::system
