// Interfaces that control the updater, and events about its runs.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace product_platform {

// Profile names and types of the two tasks.
inline constexpr char kUpdaterTask[] = "Updater", kUpdaterTaskType[] = "updater";
inline constexpr char kRollbackTask[] = "RollbackUpdate", kRollbackTaskType[] = "rollbackupdate";

enum class updater_io_mode : std::uint32_t { LowLevel = 0, NormalLevel = 1 };

struct IUpdateController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0D639D2D};
    // The task manager calls the product's logics on the same thread, so don't hold a lock that they need.
    virtual tuva::result_t StartUpdater(updater_io_mode mode, std::uint32_t delaySeconds, bool fromUi) = 0;
    virtual tuva::result_t StartUpdater(updater_io_mode mode) = 0;  // immediately (delay 0xFFFFFFFF)
    virtual tuva::result_t StopUpdater() = 0;
};

struct IUpdatePatchesSwitch : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x526E61AC};
    // Sets whether the next runs download patches. Before the first call, the task's settings decide.
    virtual tuva::result_t EnableAp(bool enable) = 0;
};

struct IComponentUpdateCheckEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA3AB26A0};
    // Called when the new files are in place. The first failure restores the old ones, and makes the run
    // fail.
    virtual tuva::result_t CheckComponentUpdate(std::u16string_view name) = 0;
};

struct IUpdateFinishedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x621D37C8};
    virtual tuva::result_t OnUpdateFinished() = 0;  // successful or not
};

}  // namespace product_platform
