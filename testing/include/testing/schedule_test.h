// A LogicTest with the real scheduler and the host's task manager behind it. Schedules fire when Settle or
// Advance finds them due, without the startup event, and survive Restart.
//
//   struct CleanUpTest : vesp::ScheduleTest { ... };
//
//   EXPECT_EQ(DueIn(kCleanUp), 1min);
//   Advance(1min);                          // the logic has had its event, and its tasks have run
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

    // The time until its next run, in whole seconds; empty when there is no such schedule.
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
