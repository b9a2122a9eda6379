/*
 * Puts a browser executable with a version resource on a simulated machine and checks the type and
 * version read from it.
 */
#include "bl/product/browser_info.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"

namespace product_platform {
namespace {

TEST(BrowserInfoTest, ReadsTheBrowsersVersion) {
    winapi::Machine machine;
    machine.files().Write(u"C:\\Web\\msedgewebview2.exe",
                          winapi::MakeImageFile({.version = "120.0.2210.91"}));
    BrowserInfo browser;
    EXPECT_EQ(GetBrowserInfo(u"C:\\Web", browser), tuva::sOk);
    EXPECT_EQ(browser.Type, "Edge");
    EXPECT_EQ(browser.Version, (tuva::Version{120, 0, 2210, 91}));
    // An empty folder must not lead to the browser installed above.
    EXPECT_EQ(GetBrowserInfo(u"", browser), tuva::eFileNotFound);
}

}  // namespace
}  // namespace product_platform
