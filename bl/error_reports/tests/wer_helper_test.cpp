#include "wer_helper.h"

#include "bl/core/lifecycle.h"
#include "disk.h"
#include "ostrel/records/bl_settings.h"
#include "testing/logic_test.h"

namespace bl::error_reports {

extern const product_platform::LogicRegistryRecord kWerHelper;

namespace {

using testing::Contains;
using testing::ElementsAre;

const std::u16string kLocalDumps = u"HKLM\\SOFTWARE\\Microsoft\\Windows\\Windows Error Reporting\\LocalDumps";

struct WerHelperTest : vesp::LogicTest {
    WerHelperTest() { Register(kWerHelper); }

    void Switch(bool from, bool to) {
        ost::cBLSettings before, now;
        before.m_bEnableDumpWriting = from;
        now.m_bEnableDumpWriting = to;
        Fire(&product_platform::IProductSettingsChangedEvent::OnProductSettingsChanged, before, now);
    }
};

TEST_F(WerHelperTest, WritesTheRegistryOnlyWhenTheSettingChanges) {
    SetProductValue(u"ForceWerfaultForUI", u"1");
    Switch(true, true);
    EXPECT_FALSE(machine.registry().Exists(kLocalDumps));

    machine.Fail("RegSetValueExW", {.error = 5, .call = 3});
    Switch(true, false);
    EXPECT_THAT(machine.registry().Children(kLocalDumps), ElementsAre(u"qmx.exe"));
    EXPECT_THAT(Traces(), testing::HasSubstr("Access denied"));
    Switch(false, true);
    for (const auto* name : {u"\\qmx.exe", u"\\qmxui.exe"})
        EXPECT_EQ(machine.registry().GetNumber(kLocalDumps + name, u"DumpCount"), 10u);
}

TEST_F(WerHelperTest, UsesTheTemporaryFolderIfTheDumpFolderIsMissing) {
    const auto& product = product_info::GetProductInfo();
    const auto temporary = testing::AnyOf(u"C:\\Windows\\Temp", u"C:\\Windows\\Temp\\");
    Disk().MakeFolder(u"C:\\Data\\Own");
    EXPECT_THAT(GetDumpFolder(product), temporary);
    SetProductValue(u"DataRoot", u"C:\\Data");
    EXPECT_EQ(GetDumpFolder(product), u"C:\\Data");
    SetProductValue(u"TraceRoot", u"C:\\Missing");
    EXPECT_THAT(GetDumpFolder(product), temporary);
    EXPECT_EQ(GetDumpFolder(product, u"%DataRoot%\\Own"), u"C:\\Data\\Own");
    machine.Fail("GetLongPathNameW", {.error = 5});
    EXPECT_EQ(GetDumpFolder(product), u"C:\\Missing");
}

TEST_F(WerHelperTest, ListsEachProgramOfThePartnerSuiteOnce) {
    SetProductValue(u"ProductType", u"vesp");
    EXPECT_THAT(GetExecutableUnits(nullptr), ElementsAre(u"qmx.exe"));
    SetProductValue(u"ProductType", u"hux");
    const ExecutableNames names = GetExecutableUnits(nullptr);
    EXPECT_TRUE(std::ranges::is_sorted(names));
    EXPECT_THAT(names, Contains(u"dumpwriter.exe").Times(1));
    EXPECT_THAT(names, Contains(u"qmxui.exe").Times(0));
    SetProductValue(u"ForceWerfaultForUI", u"1");
    EXPECT_THAT(GetExecutableUnits(nullptr), Contains(u"qmxui.exe"));
}

}  // namespace
}  // namespace bl::error_reports
