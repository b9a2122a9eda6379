/*
 * Runs a storage upgrader on a mock pair of installations. Each test prepares the old and the new
 * one, calls Upgrade and checks the result code, and then the names in the new storage or the
 * traces.
 */
#include "testing/upgrader_test.h"

namespace product_platform {
namespace {

using namespace tuva;
using ::testing::ElementsAre;

constexpr ClassId kPersistentStorage{0x84F1C407};

using StorageUpgradersTest = vesp::UpgraderTest;

constexpr ClassId kPersistentStorageUpgrader{0x3E891A71};

TEST_F(StorageUpgradersTest, AddsOldValuesToTheNewOnes) {
    Fill(*before, kPersistentStorage, {"A/x", "A/y", "B/", "z"});
    Fill(*now, kPersistentStorage, {"A/new", "C/c"});
    EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), sOk);
    // The order counts too: the root's value comes before the nodes, and B, which only the old
    // storage has, follows the existing A and C.
    EXPECT_THAT(Now(kPersistentStorage), ElementsAre("z", "A/new", "A/x", "A/y", "C/c", "B/"));
}

TEST_F(StorageUpgradersTest, StopsAtANumericNameThatIsOutOfRange) {
    Fill(*before, kPersistentStorage, {"1/x", "7/x", "8/x"});
    EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), eOutOfRange);
    // The run ends at node 7 and keeps what it has copied before.
    EXPECT_THAT(Now(kPersistentStorage), ElementsAre("1/x"));
}

TEST_F(StorageUpgradersTest, SucceedsWhenAStorageIsMissing) {
    for (const auto& installation : {before, now}) {
        installation->missing = true;
        EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), sOk);
        installation->missing = false;
    }
    EXPECT_NE(Traces().find("Can't find new bl storage"), std::string::npos);
}

}  // namespace
}  // namespace product_platform
