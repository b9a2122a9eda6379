// A LogicTest with the real scheduler and the host's task manager. Settle and Advance fire due schedules,
// even without the startup event. Schedules survive Restart.
//
//   struct CleanUpTest : vesp::ScheduleTest { ... };
//
//   EXPECT_EQ(DueIn(kCleanUp), 1min);
//   Advance(1min);                          // fires the event, and waits for the logic's tasks
#pragma once

#include <optional>

#include "bl/core/scheduler.h"
#include "host/ostrel/ostrel.h"
#include "testing/logic_test.h"

namespace vesp {

class ScheduleTest : public LogicTest {
protected:
    ScheduleTest();
    ~ScheduleTest() override;

    void Settle() override;
    void Restart() override;

    // Returns the time until the next run in whole seconds, or `std::nullopt` for unknown schedules.
    std::optional<std::chrono::seconds> DueIn(std::uint32_t id);

    std::optional<host::OstrelFramework> framework;

private:
    void StartFramework();
    void Connect();
    void Disconnect();

    std::atomic<int> fired_ = 0;
    std::shared_ptr<void> counting_;
};

}  // namespace vesp
