// The init mode begins the first run after an installation, a product or Windows upgrade, or a migration.
#pragma once

#include "tuva/events.h"

namespace product_platform {

// Bits of the init-mode word, cBLSettings::InitMode.
inline constexpr std::uint32_t BL_INITMODE_INIT = 0x1;
inline constexpr std::uint32_t BL_INITMODE_UPGRADE = 0x40;
inline constexpr std::uint32_t BL_INITMODE_OSUPGRADE = 0x200;
inline constexpr std::uint32_t BL_INITMODE_MINOR_UPGRADE = 0x400;
inline constexpr std::uint32_t BL_INITMODE_MIGRATION = 0x800;
inline constexpr std::uint32_t BL_INITMODE_TFU_WITHOUT_REBOOT = 0x1000;

enum class InstallReason : std::uint32_t {
    Installation = 0,
    Upgrade = 1,
    MinorUpgrade = 2,
    SilentUpdate = 3,
    Migration = 4,
};

struct IInitMode : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1E997752};
    virtual bool IsInitMode() = 0;
    virtual std::uint32_t GetInitMode() = 0;
    // Called by the product's lifecycle. Returns true if the start must be interrupted: in service mode, a
    // task then ends the init mode, and the task manager starts the product again.
    virtual bool CheckInitModeOnStart() = 0;
};

struct IInitModeInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD9AC301};
    virtual tuva::result_t IsInitMode(bool& initMode) = 0;
    virtual tuva::result_t WasInitModeAtStart(bool& initMode) = 0;
    // Also returns when the product stops, or outside service mode.
    virtual tuva::result_t WaitForInitModeEnd() = 0;
};

struct IInstallReasonProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2DCD882D};
    virtual tuva::result_t GetInstallReason(InstallReason& reason) = 0;  // of the last init mode
};

// Tells whether this run of the product has shown a window.
struct IFirstWindowShown : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEC8D2CCE};
    virtual tuva::result_t IsFirstWindowShown(bool& shown) = 0;
    virtual tuva::result_t SetFirstWindowShown() = 0;
};

// --- Events, in the order in which they are fired -----------------------------------------------------

struct IInitModeEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x57B38309};
    virtual tuva::result_t OnInitMode(std::uint32_t initMode) = 0;
};
// Not fired after a Windows upgrade or a migration.
struct IPostInstallEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x84E07622};
    virtual tuva::result_t OnPostInstall(InstallReason reason) = 0;
};
struct IPostOsUpgradeEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFB496AE2};
    virtual tuva::result_t OnPostOsUpgrade() = 0;
};
struct IPostMigrateEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x80BC83A7};
    virtual tuva::result_t OnPostMigrate() = 0;
};
struct IInitModeResetEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x886FE70B};
    virtual tuva::result_t OnInitModeReset() = 0;
};

}  // namespace product_platform
