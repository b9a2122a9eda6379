#include "host/framework/timer.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <latch>

#include "host/framework/system_services.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/registry.h"

namespace host {
namespace {

using namespace std::chrono_literals;

struct Callback final : tuva::Implements<tuva::IRunnable> {
    explicit Callback(std::function<void()> run = {}) : action(std::move(run)) {}
    int Run() override {
        ++calls;
        if (action) action();
        return 0;
    }
    const std::function<void()> action;
    std::atomic<int> calls = 0;
};

TEST(TimerTest, FollowsTheMachinesClock) {
    winapi::Machine machine;
    const auto timer = tuva::Make<Timer>();
    const auto once = tuva::Make<Callback>(), often = tuva::Make<Callback>(), never = tuva::Make<Callback>();
    std::ignore = timer->Set(once.get(), 1000);
    std::ignore = timer->SetRepeated(often.get(), 300);
    std::ignore = timer->Set(never.get(), 500);
    EXPECT_EQ(timer->Cancel(never.get()), tuva::sOk);
    for (int i = 0; i < 20; ++i) {
        machine.clock().Advance(100ms);
        timer->AwaitDue();
    }
    EXPECT_EQ(once->calls, 1);
    EXPECT_EQ(often->calls, 6);
    EXPECT_EQ(never->calls, 0);
    EXPECT_EQ(timer->CancelAndWait(often.get()), tuva::sOk);
}

TEST(AlarmTest, PausesAfterAnActionThrows) {
    winapi::Machine machine;
    std::atomic<int> calls = 0;
    Alarm alarm;
    alarm.Start([&]() -> Alarm::Delay {
        ++calls;
        throw std::runtime_error("not now");
    });
    machine.clock().AwaitSleepers(1);
    EXPECT_EQ(calls, 1);
}

TEST(TimerTest, LetsACallbackCancelItself) {
    winapi::Machine machine;
    const auto timer = tuva::Make<Timer>();
    tuva::InterfacePtr<Callback> self;
    self = tuva::Make<Callback>([&] { std::ignore = timer->CancelAndWait(self.get()); });
    std::ignore = timer->SetRepeated(self.get(), 10);
    for (int i = 0; i < 3; ++i) {
        machine.clock().Advance(10ms);
        timer->AwaitDue();
    }
    EXPECT_EQ(self->calls, 1);
}

TEST(TimerTest, WaitsForACanceledCallbackThatThisThreadRanBefore) {
    winapi::Machine machine;
    const auto pools = tuva::Make<ThreadPoolFactory>();
    const auto timer = tuva::Make<Timer>(pools, 2);
    std::latch blocked(1), cancelling(1), queued(1);
    std::promise<void> cancelled;
    int callsAtCancel = 0;

    // Occupies one thread, so that the other one runs the repeated callback and also cancels it.
    const auto blocker = tuva::Make<Callback>([&] {
        blocked.count_down();
        queued.wait();
        cancelled.get_future().wait_for(20ms);  // times out, unless CancelAndWait returns too early
    });
    std::atomic<bool> ran = false;
    const auto often = tuva::Make<Callback>([&] {
        ran = true;
        ran.notify_all();
    });
    const auto canceller = tuva::Make<Callback>([&] {
        cancelling.count_down();
        queued.wait();
        std::ignore = timer->CancelAndWait(often.get());
        callsAtCancel = often->calls;
        cancelled.set_value();
    });

    std::ignore = timer->Set(blocker.get(), 0);
    blocked.wait();
    std::ignore = timer->SetRepeated(often.get(), 10);
    machine.clock().Advance(10ms);
    ran.wait(false);
    std::ignore = timer->Set(canceller.get(), 0);
    cancelling.wait();
    machine.clock().Advance(10ms);
    while (pools->tasksAdded() < 4) std::this_thread::yield();
    queued.count_down();
    timer->AwaitDue();
    EXPECT_EQ(often->calls, callsAtCancel);
}

TEST(RegistryNotifierTest, CallsBackUntilTheWatchEnds) {
    winapi::Machine machine;
    machine.registry().Create(u"HKLM\\Watched");
    const auto notifier = tuva::Make<RegistryChangeNotifier>();
    winapi::HKEY key;
    ASSERT_EQ(winapi::RegOpenKeyExW(winapi::HKEY_LOCAL_MACHINE, u"Watched", 0, winapi::KEY_READ, &key), 0);
    std::mutex mutex;
    std::condition_variable called;
    int calls = 0;
    tuva::InterfacePtr<tuva::IRegistryWatch> watch;
    const auto count = [&] {
        std::scoped_lock lock(mutex);
        ++calls;
        called.notify_all();
    };
    EXPECT_EQ(notifier->Watch(watch, key, true, winapi::REG_NOTIFY_CHANGE_LAST_SET, count), tuva::sOk);
    for (int i = 1; i <= 3; ++i) {
        machine.registry().SetNumber(u"HKLM\\Watched\\Below", u"value", i);
        std::unique_lock lock(mutex);
        called.wait(lock, [&] { return calls == i; });
    }
    EXPECT_EQ(notifier->Unwatch(watch.get()), tuva::sOk);
    machine.registry().SetNumber(u"HKLM\\Watched\\Below", u"value", 9);
    winapi::RegCloseKey(key);
    EXPECT_EQ(calls, 3);
}

}  // namespace
}  // namespace host
