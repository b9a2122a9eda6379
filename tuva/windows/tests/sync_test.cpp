#include "tuva/windows/sync.h"

#include "testing/machine_fixture.h"

namespace tuva::windows {
namespace {

using SyncTest = MachineFixture;

TEST_F(SyncTest, WaitsForEvents) {
    Event automatic, manual;
    ASSERT_EQ(automatic.Create(true), sOk);
    ASSERT_EQ(manual.Create(false), sOk);
    for (const Event* event : {&automatic, &manual}) {
        EXPECT_EQ(event->Wait(0), sFalse);
        EXPECT_EQ(event->Set(), sOk);
        EXPECT_EQ(event->Wait(), sOk);
    }
    EXPECT_EQ(automatic.Wait(0), sFalse);
    EXPECT_EQ(manual.Wait(0), sOk);
    EXPECT_EQ(manual.Reset(), sOk);
    EXPECT_EQ(manual.Wait(0), sFalse);
    EXPECT_EQ(Event().Set(), eInvalidHandle);
}

TEST_F(SyncTest, ReportsTheAbandonedMutexOfAnEndedThread) {
    const WaitableHandle mutex(winapi::CreateMutexA(nullptr, winapi::FALSE, nullptr));
    {
        Thread thread;
        ASSERT_EQ(thread.Start([&] { EXPECT_EQ(mutex.Wait(), sOk); }), sOk);
    }
    EXPECT_EQ(mutex.Wait(0), eWaitAbandoned);
}

TEST_F(SyncTest, ReleasesTheFunctionWhenTheThreadCantStart) {
    machine.Fail("_beginthreadex", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY});
    const auto held = std::make_shared<int>();
    Thread thread;
    EXPECT_EQ(thread.Start([held] {}), eOutOfMemory);
    EXPECT_EQ(held.use_count(), 1);
}

}  // namespace
}  // namespace tuva::windows
