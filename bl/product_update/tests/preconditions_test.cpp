#include "preconditions.h"

#include <gmock/gmock.h>

#include "testing/fake_reboot_manager.h"
#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/system.h"

namespace bl::product_update {
namespace {

using tuva::result_t;

constexpr std::uint64_t kMiB = 1 << 20;

struct Installer final : tuva::Implements<installer::IInstallerAvailability> {
    bool IsAvailable() override { return available; }
    bool available = true;
};

struct Sessions final : tuva::Implements<tuva::ISystemInfoProvider> {
    result_t GetActiveSessions(tuva::vector_t<tuva::ActiveSessionInfo>& sessions) override {
        return sessions.resize(count), tuva::sOk;
    }
    result_t GetDiagnosticMode(std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t IsOsVerChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsBitness(std::uint32_t&, bool&) override { return tuva::eNotImplemented; }
    result_t IsOsBuildChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsEdition(std::uint32_t&, std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t GetAdditionalSystemId(tuva::string16_t&) override { return tuva::eNotImplemented; }
    std::size_t count = 1;
};

struct PreconditionsTest : testing::Test {
    bool TryLock(bool withoutReboot = false) {
        return conditions.TryLockStartInstall(*reboots, installer.get(), withoutReboot);
    }
    void SetBattery(std::uint8_t flag) {
        machine.facts()->power.BatteryFlag = flag;
        conditions.CheckBattery();
    }

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    const tuva::InterfacePtr<vesp::FakeRebootManager> reboots = tuva::Make<vesp::FakeRebootManager>();
    const tuva::InterfacePtr<Installer> installer = tuva::Make<Installer>();
    Preconditions conditions{tracer.get()};
};

TEST_F(PreconditionsTest, RequiresSpaceForTheSetupAndItsFiles) {
    EXPECT_TRUE(conditions.freeSpace.IsBlocking());  // not checked yet
    machine.Fail("GetDiskFreeSpaceExW", {.error = 5});
    conditions.CheckFreeSpace(u"C:\\", 0);
    EXPECT_TRUE(conditions.freeSpace.IsBlocking());

    struct {
        std::uint64_t free, setup;
        bool enough;
    } const cases[] = {{580 * kMiB, 100 * kMiB, true},
                       {580 * kMiB - 1, 100 * kMiB, false},
                       {479 * kMiB, 0, false},
                       {580 * kMiB, ~std::uint64_t{0}, false}};
    for (const auto& [free, setup, enough] : cases) {
        machine.files().SetDiskSpace(u'C', 1000 * kMiB, free);
        conditions.CheckFreeSpace(u"C:\\", setup);
        EXPECT_EQ(conditions.freeSpace.IsBlocking(), !enough) << free << " " << setup;
    }
}

TEST_F(PreconditionsTest, PreventsInstallationsDuringConflictingTasksAndViceVersa) {
    conditions.freeSpace.Set(false);
    ConflictTaskLock& updater = *conditions.FindLock("Updater");
    ConflictTaskLock& disinfection = *conditions.FindLock("Active_Disinfect");
    EXPECT_EQ(conditions.FindLock("updater"), nullptr);  // a task type, not a profile

    EXPECT_TRUE(TryLock());
    EXPECT_TRUE(TryLock());
    EXPECT_FALSE(updater.TryStart() || disinfection.TryStart());
    conditions.UnlockStartInstall();

    EXPECT_TRUE(updater.TryStart());
    EXPECT_FALSE(TryLock());
    EXPECT_EQ(conditions.blocking.FirstName(), "BasesUpdateIsRunning");
    EXPECT_TRUE(disinfection.TryStart());
    disinfection.Stop();
    EXPECT_TRUE(TryLock(true));  // ignores both tasks without a reboot
    updater.Stop();
    EXPECT_TRUE(TryLock());
}

TEST_F(PreconditionsTest, BlocksInstallationsForEachCondition) {
    conditions.freeSpace.Set(false);
    SetBattery(255);
    EXPECT_TRUE(TryLock());

    const auto blocks = [&](std::string_view name) {
        conditions.blocking.Clear();
        return !TryLock() && conditions.blocking.FirstName() == name;
    };
    for (BlockingCondition* const condition :
         {&conditions.migrationRunning, &conditions.startBlockedByExternalLogic, &conditions.freeSpace}) {
        condition->Set(true);
        EXPECT_FALSE(TryLock());
        condition->Set(false);
        EXPECT_EQ(conditions.blocking.FirstName(), "");
    }
    for (const std::uint8_t flag : {2, 4, 6}) {
        SetBattery(flag);
        EXPECT_TRUE(blocks("BatteryLow"));
        EXPECT_TRUE(TryLock(true));
    }
    SetBattery(128);
    installer->available = false;
    EXPECT_TRUE(blocks("ActiveDisinfection"));
    installer->available = true;
    reboots->rebootRequested = true;
    EXPECT_TRUE(blocks("RebootScheduled"));
}

TEST_F(PreconditionsTest, RequiresAnActiveUserSession) {
    const auto sessions = tuva::Make<Sessions>();
    EXPECT_TRUE(conditions.HasActiveUserSessions(sessions.get()));
    sessions->count = 0;
    EXPECT_FALSE(conditions.HasActiveUserSessions(sessions.get()));
    EXPECT_EQ(conditions.blocking.FirstName(), "NoUiSessions");
}

}  // namespace
}  // namespace bl::product_update
