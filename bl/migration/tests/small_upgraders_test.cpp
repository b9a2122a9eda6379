#include "bl/migration/disk_space_settings.h"
#include "bl/migration/windows_refresh.h"
#include "testing/fake_settings_store.h"
#include "testing/upgrader_test.h"

namespace bl::migration {

extern const product_platform::Package kPackage;

namespace {

using namespace product_platform;
using namespace tuva;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct SystemUserIdUpgraderTest : vesp::UpgraderTest {
    static constexpr ClassId kUpgrader{0x0B121920}, kUsers{1}, kFacts{2};
    static constexpr char16_t kSection[] = u"bl.SystemUserIdProvider";

    SystemUserIdUpgraderTest() {
        Register(kPackage);
        before->names = {{kSection, kUsers}, {u"bl.product_facts.ProductFactsProviderLogic", kFacts}};
        now->names = {{kSection, kUsers}};
        Fill(*before, kUsers, {"Users/old"});
        Fill(*before, kFacts, {"Facts/older"});
        Fill(*now, kUsers, {"Fresh/new", "Users/new"});
    }
};

TEST_F(SystemUserIdUpgraderTest, ReplacesTheNewSectionWithTheOldOne) {
    EXPECT_EQ(Upgrade(kUpgrader), sOk);
    EXPECT_THAT(Now(kUsers), ElementsAre("Users/old"));
}

TEST_F(SystemUserIdUpgraderTest, ReadsTheFormerSectionOfOlderVersions) {
    before->names.erase(kSection);
    EXPECT_EQ(Upgrade(kUpgrader), sOk);
    EXPECT_THAT(Now(kUsers), ElementsAre("Facts/older"));
}

TEST_F(SystemUserIdUpgraderTest, ChangesNothingIfEitherSectionIsMissing) {
    for (vesp::StoredData* side : {before.get(), now.get()}) {
        side->missing = true;
        EXPECT_EQ(Upgrade(kUpgrader), sOk);
        side->missing = false;
        EXPECT_THAT(Now(kUsers), ElementsAre("Fresh/new", "Users/new"));
    }
}

struct DiskSpaceUpgraderTest : vesp::LogicTest {
    using Store = InterfacePtr<vesp::FakeSettingsStore>;
    using Both = std::pair<int, int>;
    static constexpr ClassId kLogic{0x291D30AD};

    DiskSpaceUpgraderTest() { Register(kPackage); }

    static Store With(std::uint8_t first, std::uint8_t second) {
        const Store store = Make<vesp::FakeSettingsStore>();
        store->classes[kLogic] = any_struct_t(DiskSpaceNotificationSettings{first, second});
        return store;
    }
    // The new installation starts with 9 in both fields.
    Both Upgraded(const Store& oldDefaults, const Store& old, const Store& newDefaults,
                  result_t writing = sOk) {
        const Store now = With(9, 9);
        now->result = writing;
        const auto upgrader = tuva::Get<ISettingsUpgrader>(*locator, 0x7B198B8B);
        EXPECT_EQ(upgrader->Upgrade(oldDefaults.get(), old.get(), newDefaults.get(), now.get()), sOk);
        const auto& settings = Cast<DiskSpaceNotificationSettings>(now->classes[kLogic]);
        return {settings.first, settings.second};
    }
    const Store none = Make<vesp::FakeSettingsStore>();
};

TEST_F(DiskSpaceUpgraderTest, UpdatesTheSecondFieldOnlyIfItHadItsDefault) {
    EXPECT_EQ(Upgraded(With(1, 2), With(1, 2), With(5, 6)), Both(1, 6));
    EXPECT_EQ(Upgraded(With(1, 2), With(3, 4), With(5, 6)), Both(3, 4));
    EXPECT_EQ(Upgraded(With(1, 2), With(3, 4), none), Both(3, 4));
}

TEST_F(DiskSpaceUpgraderTest, KeepsTheNewSettingsAfterAFailure) {
    const Store other = With(0, 0), empty = With(0, 0);
    other->classes[kLogic] = any_struct_t(RestorableSettings());
    empty->classes[kLogic].reset();
    for (const Store& bad : {none, other, empty}) {
        EXPECT_EQ(Upgraded(bad, With(1, 2), With(5, 6)), Both(9, 9));
        EXPECT_EQ(Upgraded(With(1, 2), bad, With(5, 6)), Both(9, 9));
        EXPECT_EQ(Upgraded(With(1, 2), With(1, 2), bad), Both(9, 9));
    }
    EXPECT_EQ(Upgraded(With(1, 2), With(1, 2), With(5, 6), eAccessDenied), Both(9, 9));
    EXPECT_THAT(Traces(), HasSubstr("newActualSettingsStore->SetServiceSettings((static_cast<clsid_t>("));
}

}  // namespace
}  // namespace bl::migration
