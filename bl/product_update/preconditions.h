// Checks whether the machine is ready for a download or an installation.
#pragma once

#include "bl/core/reboot_manager.h"
#include "blocking_conditions.h"
#include "tuva/host/installer_services.h"
#include "tuva/host/system_info.h"

namespace bl::product_update {

class Preconditions {
public:
    explicit Preconditions(tuva::ITracer* tracer) : blocking(tracer), tracer_(tracer) {}

    // On failure, `CheckFreeSpace` changes nothing, and `CheckBattery` assumes a sufficient charge.
    void CheckFreeSpace(std::u16string_view productRoot, std::uint64_t setupSize);
    void CheckBattery();

    bool HasActiveUserSessions(tuva::ISystemInfoProvider* system);

    // On success, blocks conflicting tasks, unless `withoutReboot` is set. `installer` may be null.
    bool TryLockStartInstall(product_platform::IRebootManager& reboots,
                             installer::IInstallerAvailability* installer, bool withoutReboot);
    void UnlockStartInstall();
    ConflictTaskLock* FindLock(std::string_view task);  // null if the task never conflicts

    BlockingConditionSet blocking;
    BlockingCondition paidNetwork{"PaidNetwork", blocking};
    BlockingCondition silentBalloonMode{"SilentBalloonMode", blocking};
    BlockingCondition migrationRunning{"MigrationRunning", blocking};
    BlockingCondition batteryLow{"BatteryLow", blocking};
    BlockingCondition freeSpace{"FreeSpace", blocking, true};  // until checked
    BlockingCondition startBlockedByExternalLogic{"InstallationStartBlockedByExternalLogic", blocking};

private:
    tuva::ITracer* const tracer_;
    ConflictTaskLock updater_{tracer_, "UpdaterStatus", "BasesUpdateIsRunning"};
    ConflictTaskLock disinfection_{tracer_, "ActiveDisinfectStatus", "ActiveDisinfection"};
};

}  // namespace bl::product_update
