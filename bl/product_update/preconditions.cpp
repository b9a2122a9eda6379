#include "preconditions.h"

#include "bl/updater/update_controller.h"
#include "tuva/exception.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/windows_error.h"
#include "winapi/system.h"

namespace bl::product_update {
namespace {

constexpr char kActiveDisinfectTask[] = "Active_Disinfect";
constexpr std::uint64_t kSpaceBesideSetup = 480 << 20;

enum BatteryFlag : std::uint8_t { kLow = 2, kCritical = 4, kUnknown = 255 };

}  // namespace

void Preconditions::CheckFreeSpace(std::u16string_view productRoot, std::uint64_t setupSize) {
    tuva::filesystem::DiskSpace space;
    if (const tuva::result_t result = tuva::filesystem::GetAvailableSpace(productRoot, space);
        Failed(result)) {
        TUVA_TRACE(tracer_, 300) << "Check free space failed, res: " << result
                                 << ", checked path: " << productRoot;
        return;
    }
    const bool enough =
        space.available >= kSpaceBesideSetup && space.available - kSpaceBesideSetup >= setupSize;
    TUVA_TRACE(tracer_, 700) << "Has free " << setupSize + kSpaceBesideSetup
                             << " bytes: " << (enough ? "yes" : "no");
    freeSpace.Set(!enough);
}

void Preconditions::CheckBattery() {
    winapi::SYSTEM_POWER_STATUS power;
    if (!winapi::GetSystemPowerStatus(&power)) {
        TUVA_TRACE(tracer_, 300) << "Failed to get battery flags: "
                                 << tuva::windows::ResultCodeFromLastError();
        return batteryLow.Set(false);
    }
    const bool low = power.BatteryFlag != kUnknown && (power.BatteryFlag & (kLow | kCritical));
    TUVA_TRACE(tracer_, 700) << "Battery flags: " << power.BatteryFlag << ", low: " << low;
    batteryLow.Set(low);
}

bool Preconditions::HasActiveUserSessions(tuva::ISystemInfoProvider* system) {
    tuva::vector_t<tuva::ActiveSessionInfo> sessions;
    if (!system || Failed(tuva::TraceFailure(tracer_, system->GetActiveSessions(sessions),
                                             "systemInfo->GetActiveSessions(sessions)")))
        return false;
    blocking.Report("NoUiSessions", sessions.empty());
    return !sessions.empty();
}

bool Preconditions::TryLockStartInstall(product_platform::IRebootManager& reboots,
                                        installer::IInstallerAvailability* installer, bool withoutReboot) {
    TUVA_TRACE(tracer_, 700) << "TryLockStartInstall...";
    std::vector<ConflictTaskLock*> locks;
    bool fit = true;
    if (!withoutReboot) {
        const bool disinfects = installer && !installer->IsAvailable();
        TUVA_TRACE(tracer_, 700) << "AD is running: " << disinfects;
        blocking.Report(disinfection_.condition, disinfects);
        fit = !batteryLow.IsBlocking() && !disinfects;
        locks = {&disinfection_, &updater_};
    }
    const bool reboot = reboots.IsServiceRestartScheduled() || reboots.IsOsRebootRequested();
    blocking.Report("RebootScheduled", reboot);
    // Check all three, so that the set contains each that blocks.
    const bool migrates = migrationRunning.IsBlocking(), noSpace = freeSpace.IsBlocking(),
               vetoed = startBlockedByExternalLogic.IsBlocking();
    TUVA_TRACE(tracer_, 700) << "isProductRebootSheduled == " << reboot << ", MigrationRunning: " << migrates
                             << ", FreeSpace: " << noSpace
                             << ", InstallationStartBlockedByExternalLogic: " << vetoed
                             << ", preSbsChecksOk == " << fit
                             << ", m_isTfuWithoutReboot.Get() == " << withoutReboot;
    if (reboot || migrates || noSpace || vetoed || !fit) return false;

    for (ConflictTaskLock* const lock : locks) {
        if (lock->TryLock()) continue;
        blocking.Report(lock->condition, true);
        UnlockStartInstall();
        return false;
    }
    return true;
}

void Preconditions::UnlockStartInstall() {
    updater_.Unlock();
    disinfection_.Unlock();
}

ConflictTaskLock* Preconditions::FindLock(std::string_view task) {
    if (task == product_platform::kUpdaterTask) return &updater_;
    if (task == kActiveDisinfectTask) return &disinfection_;
    return nullptr;
}

}  // namespace bl::product_update
