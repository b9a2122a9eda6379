#include "testing/upgrader_test.h"

namespace bl::partner {

extern const product_platform::Package kPackage;

namespace {

using namespace tuva;
using ::testing::ElementsAre;

constexpr ClassId kBundle{0x03B5FAFC}, kBundleUpgrader{0x29E954BF};

struct BundleUpgraderTest : vesp::UpgraderTest {
    BundleUpgraderTest() { Register(kPackage); }
};

TEST_F(BundleUpgraderTest, ReplacesTheNewBundleDataWithTheOld) {
    Fill(*before, kBundle, {"A/x", "z"});
    Fill(*now, kBundle, {"A/new", "C/c", "own"});
    EXPECT_EQ(Upgrade(kBundleUpgrader), sOk);
    EXPECT_THAT(Now(kBundle), ElementsAre("own", "z", "A/x"));
}

TEST_F(BundleUpgraderTest, SucceedsWhenThereIsNothingToUpgrade) {
    for (const auto& installation : {before, now}) {
        installation->missing = true;
        EXPECT_EQ(Upgrade(kBundleUpgrader), sOk);
        installation->missing = false;
    }
    EXPECT_NE(Traces().find("Didn't find in new storage: bl.BundleStandaloneStorage, result: 0x8000004c"),
              std::string::npos);
}

}  // namespace
}  // namespace bl::partner
