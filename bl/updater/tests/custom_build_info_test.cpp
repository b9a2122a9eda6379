/*
 * Checks the provider that reads build records from a library and picks the ones that fit the
 * product. The fixture registers a simulated library whose entry point, Answer, hands out the
 * records a test has collected with Add, and a second module that counts the dumps written.
 * Product type and status come from environment variables, so a test can change them between
 * calls; a new library folder is followed by Restart.
 */
#include "bl/core/custom_build_info.h"

#include "bl/updater/custom_build_library.h"
#include "testing/logic_test.h"
#include "winapi/machine/modules.h"

namespace bl::updater {

// Declared outside the unnamed namespace, where the name would mean a separate object local to
// this file and the link would fail.
extern const product_platform::LogicRegistryRecord kCustomBuildInfo;

namespace {

using namespace custom_build;
using namespace tuva;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr char16_t kLibrary[] = u"C:\\Product\\cbi.dll";

struct CustomBuildInfoTest : vesp::LogicTest {
    // The simulated modules take plain function pointers, which carry no context, so Answer and
    // the dump counter reach the running fixture through this pointer. It allows one fixture at a
    // time.
    static inline CustomBuildInfoTest* current = nullptr;

    CustomBuildInfoTest() {
        current = this;
        environment->Set(u"ProductFolder", u"C:\\Product");
        environment->Set(u"ProductType", u"vesp");
        environment->Set(u"ProductStatus", u"release");
        machine.modules().Add(kLibrary, {{"GetAPIs", &Answer}});
        machine.modules().Add(u"dumpwriter.dll", {{"WriteFullDump", +[] { ++current->dumps; }}});
        machine.modules().SetLoaded(u"dumpwriter.dll");
        Register(kCustomBuildInfo);
    }

    // Fills both outputs even when answers is false, so a provider that ignored the return value
    // would go on with usable data and be noticed.
    static bool Answer(const string16_t* dataFolder, Records* records, CustomBuildInfoVersion* version) {
        EXPECT_EQ(*dataFolder, u"NorvaneLab\\QMX21.26");
        *records = current->records;
        *version = current->version;
        return current->answers;
    }

    // The application ID is higher by 1000 for unreleased builds.
    AppInfoBlock& Add(std::uint32_t id, const char* type = "vesp", const char* slot = "Primary",
                      const char* locale = "") {
        records.push_back({.productType = type,
                           .locale = locale,
                           .appInfo = {.applicationId = id + 1000},
                           .releaseAppInfo = {.applicationId = id},
                           .slotId = slot});
        return records.back().releaseAppInfo;
    }

    auto Provider() { return Get<ICustomBuildInfoProvider>(); }
    std::uint32_t ApplicationId() {
        std::uint32_t id = 0;
        Check(Provider()->GetApplicationId(id));
        return id;
    }

    Records records;
    CustomBuildInfoVersion version{21, 26};
    bool answers = true;
    int dumps = 0;
    AppInfo info;
    vector_t<AppInfo> infos;
    vector_t<string8_t> slots;
};

TEST_F(CustomBuildInfoTest, ReturnsTheFirstBuildOfTheProductsType) {
    // Types are compared with case, so VESP isn't a build of the product type vesp.
    Add(1, "VESP");
    EXPECT_EQ(Provider()->GetCurrentAppInfo(info), eNotFound);
    Add(2, "vesp", "Other", "de");
    Add(3);
    // Record 2 wins over 3 because it comes first; its slot and locale don't matter for the
    // current product.
    EXPECT_EQ(ApplicationId(), 2);
    environment->Set(u"ProductStatus", u"Release");
    // Release with a capital R isn't taken for release, so the ID comes from the other block: 2 +
    // 1000.
    EXPECT_EQ(ApplicationId(), 1002);
    EXPECT_EQ(dumps, 0);
}

TEST_F(CustomBuildInfoTest, CopiesAllFieldsOfABlock) {
    const AppInfoBlock::Numbers numbers[] = {{1, 2}, {3, 4}};
    const AppInfoBlock::TextsWithOption two[] = {{{5, {"a", nullptr}}, 6}};
    const AppInfoBlock::Texts<6> six[] = {{7, {"1", "2", "3", "4", "5", "6"}}};
    const AppInfoBlock::Texts<1> one[] = {{8, {"z"}}};
    // Filled by position. 2 January 1970 lies one day after the epoch, hence the 86,400 seconds
    // below; the flag 5 becomes true, null texts become empty, and the null array gives an empty
    // list in spite of its count of 3.
    Add(0) = {"Name",       9,        1970,     1,       2, 2, 77, "one", nullptr, 5, {numbers, 2},
              {nullptr, 3}, {two, 1}, {six, 1}, {one, 1}};
    ASSERT_EQ(Provider()->GetCurrentAppInfo(info), sOk);
    EXPECT_EQ(
        std::tie(info.name, info.number, info.kind, info.applicationId, info.text1, info.text2, info.flag),
        std::tuple("Name", 9, 2, 77, "one", "", true));
    EXPECT_EQ(info.date, DateTime::FromEpochSeconds(86'400));
    EXPECT_EQ(std::tuple(info.list1.at(1).first, info.list1.at(1).second, info.list2.size()),
              std::tuple(3, 4, 0));
    EXPECT_EQ(std::tie(info.list3.at(0).number, info.list3[0].option), std::tuple(5, 6));
    EXPECT_THAT(info.list3[0].texts, ElementsAre("a", ""));
    EXPECT_THAT(info.list4.at(0).texts, ElementsAre("1", "2", "3", "4", "5", "6"));
    EXPECT_THAT(info.list5.at(0).texts, ElementsAre("z"));
}

TEST_F(CustomBuildInfoTest, HandlesInvalidDatesAndKinds) {
    AppInfoBlock& block = Add(1);
    // A day, month or year outside the accepted range gives an empty date and success. 31 February
    // passes such a range check and fails later, as does 0x10000 + 2026, which would turn into
    // 2026 if it were cut to 16 bits.
    const struct {
        std::uint32_t year, month, day;
        bool fails;
    } cases[] = {{2026, 1, 0, false}, {2026, 1, 32, false}, {2026, 13, 1, false},
                 {1600, 1, 1, false}, {2026, 2, 31, true},  {0x10000 + 2026, 1, 1, true}};
    for (const auto& [year, month, day, fails] : cases) {
        // Replaces the whole block, so nothing of the row before remains. Kind 3 has to come out
        // as 0.
        block = {.year = year, .month = month, .day = day, .kind = 3, .applicationId = 1};
        EXPECT_EQ(Failed(Provider()->GetCurrentAppInfo(info)), fails) << year << "-" << month << "-" << day;
        EXPECT_EQ(Failed(Provider()->GetAppInfo("vesp", "Primary", info)), fails);
        EXPECT_EQ(info.date, DateTime());
        EXPECT_EQ(info.kind, 0);
        // Reading the ID alone works even when the date makes the full queries fail.
        EXPECT_EQ(ApplicationId(), 1);
    }
}

TEST_F(CustomBuildInfoTest, ListsLocaleIndependentSlotsWithThePrimaryFirst) {
    Add(1, "vesp", "Second");
    Add(2, "vesp", "Primary", "de");
    Add(3, "other");
    // Record 2 is Primary but bound to de, and record 3 has another type, so there is no match.
    EXPECT_EQ(Provider()->GetAppInfo("vesp", "Primary", info), eNotFound);
    EXPECT_TRUE(Failed(Provider()->GetAppInfos("vesp", infos, slots)));
    EXPECT_THAT(Traces(), HasSubstr("Primary slot id vesp isn't found"));

    Add(4);
    Add(5, "vesp", "Third");
    Add(6);
    EXPECT_EQ(Provider()->GetAppInfo("vesp", "Primary", info), sOk);
    EXPECT_EQ(info.applicationId, 4);
    ASSERT_EQ(Provider()->GetAppInfos("vesp", infos, slots), sOk);
    EXPECT_THAT(slots, ElementsAre("Primary", "Primary", "Second", "Third"));
    const auto id = [](std::uint32_t value) { return ::testing::Field(&AppInfo::applicationId, value); };
    // Each primary record goes to the front, so 6 ends up before 4, although GetAppInfo returns 4
    // as the first match. The other slots keep the order in which they were added.
    EXPECT_THAT(infos, ElementsAre(id(6), id(4), id(1), id(5)));

    EXPECT_EQ(Provider()->GetAppInfo(nullptr, "Primary", info), eInvalidArgument);
    EXPECT_EQ(Provider()->GetAppInfo("vesp", nullptr, info), eInvalidArgument);
    EXPECT_EQ(Provider()->GetAppInfos(nullptr, infos, slots), eInvalidArgument);
}

TEST_F(CustomBuildInfoTest, ReportsAnIncompatibleOrFailingLibrary) {
    Add(1);
    EXPECT_EQ(Provider()->CheckCustomBuildInfoVersion(), sOk);
    version = {21, 25};
    EXPECT_EQ(Provider()->CheckCustomBuildInfoVersion(), eUnspecifiedError);
    // A wrong version is reported by the check alone; the records are still served.
    EXPECT_EQ(ApplicationId(), 1);

    version = kVersion;
    // The version is right again, so the failure below can come only from the library's return
    // value.
    answers = false;
    EXPECT_EQ(Provider()->CheckCustomBuildInfoVersion(), eUnspecifiedError);
    EXPECT_TRUE(Failed(Provider()->GetAppInfo("vesp", "Primary", info)));
    EXPECT_THAT(Traces(), HasSubstr("Failed to get custom build info"));
}

TEST_F(CustomBuildInfoTest, WritesADumpWhenTheLibraryCannotBeLoaded) {
    Add(1);
    // This copy would answer if it were loaded, so the failure for Relative shows that a relative
    // folder is refused.
    machine.modules().Add(u"Relative\\cbi.dll", {{"GetAPIs", &Answer}});
    machine.modules().Add(u"C:\\Mute\\cbi.dll", {});
    int failures = 0;
    for (const auto* folder : {u"", u"%Unknown%", u"Relative", u"C:\\Missing", u"C:\\Mute\\"}) {
        environment->Set(u"ProductFolder", folder);
        Restart();
        EXPECT_EQ(Provider()->CheckCustomBuildInfoVersion(), eNotFound);
        EXPECT_TRUE(Failed(Provider()->GetCurrentAppInfo(info)));
        // Two calls fail after each Restart, yet the count grows by one, so a failed load is
        // reported once per run.
        EXPECT_EQ(dumps, ++failures);
    }
    EXPECT_EQ(machine.modules().Loads(kLibrary), 0);  // not even by its bare name
    EXPECT_THAT(Traces(), HasSubstr("Failed to load C:\\Missing\\cbi.dll"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to resolve symbol"));
}

}  // namespace
}  // namespace bl::updater
