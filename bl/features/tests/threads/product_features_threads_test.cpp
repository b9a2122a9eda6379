/*
 * Races a Block call against a catalogue load on another thread, using latches to make sure the
 * load has begun.
 */
#include <latch>
#include <thread>

#include "product_features_fixture.h"

namespace bl::features {
namespace {

using ProductFeaturesThreadsTest = ProductFeaturesFixture;

TEST_F(ProductFeaturesThreadsTest, DelaysBlockingUntilTheCatalogIsLoaded) {
    std::latch loading(1), blocking(1);
    neighbour->whenAsked = [&] {
        loading.count_down();
        blocking.wait();
    };
    std::jthread asker([&] { StateOf("a"); });
    loading.wait();
    // Must come before Block, which waits for the load; the other order would deadlock.
    blocking.count_down();
    Block("R", {"ab"});
    asker.join();
    EXPECT_EQ(StateOf("ab"), FeatureState::Blocked);
    EXPECT_EQ(Heard(), "ab-R |");
    EXPECT_EQ(neighbour->asked, 1);
}

}  // namespace
}  // namespace bl::features
