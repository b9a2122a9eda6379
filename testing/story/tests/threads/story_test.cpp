#include "story.h"

namespace host {
namespace {

TEST_F(StoryTest, PlaysTheWholeStoryAndReleasesEverything) {
    maker.reset();
    const auto threads = CountThreads();
    maker.emplace();
    LiveAll();
    EXPECT_TRUE(console().Run("stop"));
    Stop();
    EXPECT_THAT(machine.OpenHandles(), testing::IsEmpty());
    maker.reset();
    EXPECT_EQ(CountThreads(), threads);
}

}  // namespace
}  // namespace host
