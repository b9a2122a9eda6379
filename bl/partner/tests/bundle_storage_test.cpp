#include "bl/partner/bundle_storage.h"

#include "testing/logic_test.h"

namespace bl::partner {

extern const product_platform::Package kPackage;

namespace {

using product_platform::IBundleStandaloneStorage;

struct BundleStorageTest : vesp::LogicTest {
    BundleStorageTest() { Register(kPackage); }
};

TEST_F(BundleStorageTest, KeepsTheInstallationTypeAfterARestart) {
    std::uint32_t type = 7;
    EXPECT_FALSE(tuva::Get<IBundleStandaloneStorage>(*locator)->GetInstallationType(type));
    EXPECT_EQ(type, 7);
    EXPECT_TRUE(tuva::Get<IBundleStandaloneStorage>(*locator)->SetInstallationType(2));
    Restart();
    EXPECT_TRUE(tuva::Get<IBundleStandaloneStorage>(*locator)->GetInstallationType(type));
    EXPECT_EQ(type, 2);
}

}  // namespace
}  // namespace bl::partner
