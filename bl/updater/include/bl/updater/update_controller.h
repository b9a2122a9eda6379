// Runs of the updater: who starts and stops them, and who hears of them.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

// The profiles of the two tasks, and their types.
inline constexpr char kUpdaterTask[] = "Updater", kUpdaterTaskType[] = "updater";
inline constexpr char kRollbackTask[] = "RollbackUpdate", kRollbackTaskType[] = "rollbackupdate";

enum class updater_io_mode : std::uint32_t { LowLevel = 0, NormalLevel = 1 };

struct IUpdateController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0D639D2D};
    // The task manager asks the product's logics about the run on this thread: hold no lock that they need.
    virtual tuva::result_t StartUpdater(updater_io_mode mode, std::uint32_t delaySeconds, bool fromUi) = 0;
    virtual tuva::result_t StartUpdater(updater_io_mode mode) = 0;  // with the delay 0xFFFFFFFF
    virtual tuva::result_t StopUpdater() = 0;
};

struct IUpdatePatchesSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x526E61AC};
    // Whether the next runs fetch patches. Until the first call the task's settings say.
    virtual tuva::result_t EnableAp(bool enable) = 0;
};

struct IComponentUpdateCheckEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA3AB26A0};
    // The new files are in place. The first failure has the old ones put back, and fails the run.
    virtual tuva::result_t CheckComponentUpdate(std::u16string_view name) = 0;
};

struct IUpdateFinishedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x621D37C8};
    virtual tuva::result_t OnUpdateFinished() = 0;  // however it ended
};

}  // namespace product_platform
