#include "winapi/installer.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/machine.h"

namespace winapi {
namespace {

constexpr char16_t kFamily[] = u"{AAAAAAAA-0000-0000-0000-000000000000}";
constexpr char16_t kOld[] = u"{00000001-0000-0000-0000-000000000000}";
constexpr char16_t kStranger[] = u"{00000002-0000-0000-0000-000000000000}";
constexpr char16_t kNew[] = u"{00000003-0000-0000-0000-000000000000}";

struct InstallerTest : testing::Test {
    InstallerTest() {
        AddInstallerProduct({kNew, kFamily, u"21.3.10.391", u"C:\\New"});
        AddInstallerProduct({kStranger, kStranger, u"1.0", u"C:\\Other"});
        AddInstallerProduct({kOld, kFamily, u"20", u""});
    }
    std::vector<std::u16string> Related() {
        std::vector<std::u16string> codes;
        WCHAR code[kInstallerCodeSize];
        UINT error;
        while (!(error = MsiEnumRelatedProductsW(kFamily, 0, codes.size(), code))) codes.push_back(code);
        EXPECT_EQ(error, ERROR_NO_MORE_ITEMS);
        return codes;
    }

    Machine machine;
};

TEST_F(InstallerTest, ListsTheProductsOfAnUpgradeCode) {
    EXPECT_EQ(Related(), (std::vector<std::u16string>{kOld, kNew}));
    EXPECT_EQ(MsiConfigureProductExW(kOld, 0, INSTALLSTATE_ABSENT, nullptr), 0);
    EXPECT_EQ(MsiConfigureProductExW(kOld, 0, INSTALLSTATE_ABSENT, nullptr), ERROR_UNKNOWN_PRODUCT);
    EXPECT_EQ(Related(), std::vector<std::u16string>{kNew});
}

TEST_F(InstallerTest, ReturnsProductProperties) {
    struct Case {
        const WCHAR *product, *property;
        DWORD room, error, size;
        std::u16string_view text;
    };
    const Case cases[] = {
        {kNew, u"VersionMajor", 3, 0, 2, u"21"},
        {kNew, u"VersionMajor", 2, ERROR_MORE_DATA, 2, u""},
        {kNew, u"VersionMinor", 16, 0, 1, u"3"},
        {kOld, u"VersionMinor", 16, 0, 0, u""},
        {kNew, u"VersionString", 16, 0, 11, u"21.3.10.391"},
        {kNew, u"InstallLocation", 0, 0, 6, u""},  // without a buffer
        {kNew, u"UpgradeCode", 16, ERROR_UNKNOWN_PROPERTY, 16, u""},
        {kFamily, u"VersionMajor", 16, ERROR_UNKNOWN_PRODUCT, 16, u""},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        WCHAR text[16] = {};
        DWORD size = test.room;
        EXPECT_EQ(MsiGetProductInfoW(test.product, test.property, size ? text : nullptr, &size), test.error);
        EXPECT_EQ(size, test.size);
        EXPECT_TRUE(text == test.text);
    }
}

TEST_F(InstallerTest, KeepsUiLevelAndLogFileUntilTheProcessEnds) {
    machine.Fail("MsiSetInternalUI", {.error = 5});
    EXPECT_EQ(MsiSetInternalUI(INSTALLUILEVEL_NONE, nullptr), 0);
    EXPECT_EQ(MsiSetInternalUI(INSTALLUILEVEL_NONE, nullptr), INSTALLUILEVEL_FULL);
    EXPECT_EQ(MsiSetInternalUI(INSTALLUILEVEL_NOCHANGE, nullptr), INSTALLUILEVEL_NONE);
    EXPECT_EQ(MsiEnableLogW(0, u"C:\\a.log", 0), 0);
    EXPECT_TRUE(InstallerLogFile() == u"C:\\a.log");
    machine.EndOwnProcess();
    EXPECT_TRUE(InstallerLogFile().empty());
}

}  // namespace
}  // namespace winapi
