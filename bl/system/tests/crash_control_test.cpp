#include <climits>

#include "bl/core/lifecycle.h"
#include "testing/schedule_test.h"
#include "winapi/machine/memory.h"

namespace bl::system {

extern const product_platform::LogicRegistryRecord kCrashControl;

namespace {

using namespace product_platform;
using namespace std::chrono_literals;

constexpr std::uint32_t kDraw = 0x84A7B94A, kMemoryCheck = 0xE3A24C00;

// A crash would end the test process. Intended crashes are in the tests of the whole product.
struct CrashControlTest : vesp::ScheduleTest {
    CrashControlTest() {
        Store("", "CrashOnceProbability", 0u);
        Register(kCrashControl);
    }
    void StartUp() {
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        Settle();
    }
};

TEST_F(CrashControlTest, StartsBothChecksAfterTheStoredDelay) {
    StartUp();
    EXPECT_EQ(DueIn(kDraw), 10min);
    EXPECT_EQ(DueIn(kMemoryCheck), 10min);

    for (const int delay : {0, -1, INT_MIN}) {
        Store("", "CrashOnceScheduleDelayInMinutes", delay);
        Restart();
        const int maps = machine.Calls("MapUserPhysicalPages");
        StartUp();
        EXPECT_EQ(machine.Calls("MapUserPhysicalPages") - maps, 4)
            << "maps and unmaps the block to fill and to check it";
        EXPECT_EQ(DueIn(kDraw), 1h);
        EXPECT_EQ(DueIn(kMemoryCheck), 15min);
    }

    Store("", "CrashOnceScheduleDelayInMinutes", INT_MAX);
    Restart();
    StartUp();
    EXPECT_EQ(DueIn(kDraw), 876'000h);
}

TEST_F(CrashControlTest, ReleasesThePagesIfAllocatingTheBlockFails) {
    machine.memory().SetFreePages(31);
    StartUp();
    machine.memory().SetFreePages(32);
    for (const char* call : {"AdjustTokenPrivileges", "VirtualAlloc", "MapUserPhysicalPages"}) {
        machine.Fail(call, {.error = 8});
        StartUp();
    }
    EXPECT_TRUE(DueIn(kDraw));
    EXPECT_FALSE(DueIn(kMemoryCheck));

    StartUp();
    EXPECT_TRUE(DueIn(kMemoryCheck)) << "the failed attempts must free all pages";
}

TEST_F(CrashControlTest, SkipsTheCheckIfMappingThePagesFails) {
    StartUp();
    machine.memory().Damage(0, 0);
    machine.Fail("MapUserPhysicalPages", {.error = 8});
    Advance(10min);
    EXPECT_EQ(DueIn(kMemoryCheck), 15min);
    EXPECT_EQ(machine.Calls("RaiseException"), 0);
}

}  // namespace
}  // namespace bl::system
