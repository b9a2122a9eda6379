#include "bl/system/install_marker.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/registry.h"

namespace product_platform {
namespace {

TEST(InstallMarkerTest, FindsMarkersBelowTheirRoots) {
    winapi::Machine machine;
    const std::u16string key = u"\\" + std::u16string(GetInstallMarkerKeyName("Pending"));
    EXPECT_FALSE(IsInstallMarkerPresent("Pending", ""));
    machine.registry().Create(u"HKLM\\Software\\NorvaneLab" + key);
    EXPECT_TRUE(IsInstallMarkerPresent("Pending", ""));
    EXPECT_FALSE(IsInstallMarkerPresent("Other", ""));
    EXPECT_FALSE(IsInstallMarkerPresent("", ""));
    EXPECT_FALSE(IsInstallMarkerPresent("Pending", "Software\\Partner"));
    machine.registry().Create(u"HKLM\\Software\\Partner" + key);
    EXPECT_TRUE(IsInstallMarkerPresent("Pending", "Software\\Partner"));
}

}  // namespace
}  // namespace product_platform
