// Applies a settings file of the version that this one replaces, or one that a user has exported.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace bl::upgrade {

enum ImportMode : std::uint32_t { ProductUpgrade = 0, SettingsImport = 2 };
enum ImportFlags : std::uint32_t { kImportLocalization = 0x4 };

// These mean that nothing has changed.
inline constexpr tuva::result_t eSettingsAreTooOld = tuva::Result(0xA08B0001);
inline constexpr tuva::result_t eIncompatibleProductType = tuva::Result(0xA08B0002);
inline constexpr tuva::result_t eBareRegistry = tuva::Result(0xA08B0003);

// Returns true if a later attempt can succeed: the disk was full, or a program held a file.
inline bool IsFailureToStore(tuva::result_t result) {
    return result == tuva::eOutOfSpace || result == tuva::eAccessDenied || result == tuva::eSharingViolation;
}

inline constexpr tuva::ClassId kProductSettingsUpgraderClass{0xEDDA2305};

struct IProductSettingsUpgrader : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x078D9945};
    // Reads the file with the caller's rights. The task manager's next flush stores the profiles. Settings
    // that were applied before a failure remain.
    virtual tuva::result_t Upgrade(std::u16string_view filename, ImportMode importMode,
                                   std::uint32_t importFlags) = 0;
};

}  // namespace bl::upgrade
