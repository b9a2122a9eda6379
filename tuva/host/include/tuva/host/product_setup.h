// Optional host services for the installation of a new version.
#pragma once

#include "tuva/object.h"

namespace tuva {

// Side-by-side mode: the running version's protection is off while a new version is installed.
struct ISideBySideSwitchCallback : IObject {
    // `result` is 0x80000051 if the switch was canceled.
    virtual result_t OnSwitched(result_t result, bool hasIgnoredErrors) = 0;
};
enum class SideBySide : std::uint32_t { Off = 0, On = 1, OnWithoutReboot = 2 };
struct ISideBySideProtectionSwitch : IObject {
    static constexpr InterfaceId kIid{0x96FC0392};
    // After success, the callback is called once, later.
    virtual result_t StartSwitch(SideBySide to, ISideBySideSwitchCallback* callback,
                                 std::uint32_t& cookie) = 0;
    virtual result_t CancelSwitch(std::uint32_t cookie) = 0;
};

struct IInstallStartNotification : IObject {
    static constexpr InterfaceId kIid{0x95116D4E};
    virtual result_t OnInstallationStarting() = 0;
};
struct IUpgradeNotification : IObject {
    static constexpr InterfaceId kIid{0xDF49B514};
    virtual result_t OnUpgraded() = 0;
};

// Offers the password manager together with the new version.
struct ITarqPromoTrigger : IObject {
    static constexpr InterfaceId kIid{0x66B2FFD6};
    virtual result_t IsPromoAllowed() = 0;  // 0: yes
    virtual result_t Notify(std::uint32_t reason) = 0;
};

}  // namespace tuva
