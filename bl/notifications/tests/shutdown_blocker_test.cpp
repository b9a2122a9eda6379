/*
 * Checks that a shutdown stays blocked until the last block object is released, even when the
 * logic that made it is gone. The tests hold blocks and look at the block reason recorded by the
 * simulated machine.
 */
#include "bl/notifications/task_saving.h"
#include "testing/logic_test.h"
#include "winapi/machine/system.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kShutdownBlocker;

namespace {

using product_platform::IShutdownBlocker;

struct ShutdownBlockerTest : vesp::LogicTest {
    using Block = tuva::InterfacePtr<tuva::IObject>;

    ShutdownBlockerTest() { Register(kShutdownBlocker); }
    bool IsBlocked() {
        Settle();
        return !machine.facts()->shutdownBlock.empty();
    }
    Block MakeBlock() {
        Block block;
        EXPECT_EQ(Get<IShutdownBlocker>()->Block(block, 0), tuva::sOk);
        return block;
    }
};

TEST_F(ShutdownBlockerTest, BlocksUntilTheLastBlockIsReleased) {
    // Tries both release orders. The second round also shows that blocking can start again after
    // it has ended.
    for (const bool firstGoesFirst : {true, false}) {
        Block first = MakeBlock(), second = MakeBlock();
        EXPECT_TRUE(IsBlocked());
        (firstGoesFirst ? first : second).reset();
        EXPECT_TRUE(IsBlocked());
        (firstGoesFirst ? second : first).reset();
        EXPECT_FALSE(IsBlocked());
    }
}

TEST_F(ShutdownBlockerTest, KeepsBlockingAfterTheLogicIsDestroyed) {
    Block block = MakeBlock();
    // The test still holds the block, so the block must work without the logic.
    container().StartShutdown(false);
    container().ReleaseAllLogics();
    EXPECT_TRUE(IsBlocked());
    block.reset();
    EXPECT_FALSE(IsBlocked());
}

TEST_F(ShutdownBlockerTest, ReportsRefusedBlocksWithoutCountingThem) {
    machine.Fail("ShutdownBlockReasonCreate", {.error = winapi::ERROR_ACCESS_DENIED});
    Block refused;
    EXPECT_EQ(Get<IShutdownBlocker>()->Block(refused, 0), tuva::eAccessDenied);
    EXPECT_EQ(refused, nullptr);

    // Had the refused request been counted, releasing this block wouldn't bring the count to zero,
    // and the shutdown would stay blocked.
    Block block = MakeBlock();
    EXPECT_TRUE(IsBlocked());
    block.reset();
    EXPECT_FALSE(IsBlocked());
}

}  // namespace
}  // namespace bl::notifications
