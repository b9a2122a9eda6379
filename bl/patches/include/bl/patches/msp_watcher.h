// Status and events of the Windows Installer patches that updates deliver.
#pragma once

#include "tuva/events.h"
#include "tuva/string.h"

namespace product_platform {

struct MspPatch {
    tuva::string16_t patchCode;  // a GUID in braces
    tuva::string16_t sequence;   // order within the family, such as "1.0.2"
    tuva::string16_t packagePath;
    tuva::string16_t localPackage;  // the installer's copy; empty if the patch isn't installed
    bool installed = false;
};

enum class PatchInstallationStatus : std::uint32_t {
    Nothing = 0,
    Installed = 1,
    Failed = 2,
    RestartRequired = 3,
    RebootRequired = 4,
};

struct IMspWatcher : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x96F2B786};
    virtual tuva::result_t GetPatchInstallationStatus(PatchInstallationStatus& status) = 0;
};

// Fired after every attempt to install new patches, even if there are none or the installer is busy.
struct IMspWatcherEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE9C0339E};
    virtual tuva::result_t OnPatchesInstalled(tuva::result_t result) = 0;
};
using IMspWatcherEventsSubscription = tuva::ISubscriptionTo<IMspWatcherEvents>;
static_assert(IMspWatcherEventsSubscription::kIid == tuva::InterfaceId{0x95F3F494});

// Fired before the packages of one family are installed, and afterwards unless that was interrupted.
struct IPatchInstallationEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x91305B16};
    virtual tuva::result_t OnPatchInstallationStarted(std::uint32_t pending) = 0;
    virtual tuva::result_t OnPatchInstallationFinished(std::uint32_t installed) = 0;
};

// These two events are fired before and after each package is installed. `taskId` identifies the preceding
// updater run. `lastInstalledPatchCode` is the patch installed before this one, or empty.
struct IPatchInstallStartEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA751FDC4};
    virtual tuva::result_t OnPatchInstallStart(std::uint32_t taskId, std::u16string_view packagePath,
                                               const MspPatch& patch,
                                               std::u16string_view lastInstalledPatchCode) = 0;
};
struct IPatchInstallResultEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1AEA2783};
    virtual tuva::result_t OnPatchInstallResult(std::uint32_t taskId, std::u16string_view packagePath,
                                                const MspPatch& patch,
                                                std::u16string_view lastInstalledPatchCode,
                                                tuva::result_t result, std::uint32_t installerError) = 0;
};

}  // namespace product_platform
