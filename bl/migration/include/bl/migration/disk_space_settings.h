// Settings of the notification about disk space. This module only carries them over in an upgrade; it doesn't
// contain the notification.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

inline constexpr tuva::ClassId kDiskSpaceNotificationLogic{0x291D30AD};
inline constexpr tuva::ClassId kDiskSpaceSettingsUpgraderClass{0x7B198B8B};

struct DiskSpaceNotificationSettings {
    std::uint8_t first = 0;
    std::uint8_t second = 0;
    TUVA_RECORD(DiskSpaceNotificationSettings, 0x6D029121, first, second)
};

}  // namespace product_platform
