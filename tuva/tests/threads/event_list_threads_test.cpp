/*
 * Sinks are added to and removed from an event list while other threads fire events through it.
 * The promise under test is that once RemoveAndWait returns, no call is running in the sink and
 * none will follow, so its owner can dispose of it. Plain Remove does not wait and tells the
 * caller that a call is still active.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>

#include "tuva/event_list.h"

namespace tuva {
namespace {

struct ITickEvents : IObject {
    virtual result_t OnTick() = 0;
};

class Listener final : public Implements<ITickEvents> {
public:
    result_t OnTick() override {
        if (gone) ++late;
        ++ticks;
        return sOk;
    }

    std::atomic<bool> gone = false;
    std::atomic<int> ticks = 0;
    // Shared by all listeners, so a late call is still counted after its listener is gone.
    static inline std::atomic<int> late = 0;
};

TEST(EventListThreads, AddsAndRemovesSinksWhileEventsAreFired) {
    EventList<ITickEvents> list;
    // Stays subscribed throughout, so its ticks must equal the number of events fired.
    const auto constant = Make<Listener>();
    ASSERT_EQ(list.Subscribe(constant.get()), sOk);
    std::atomic<int> subscribing = 4;
    std::atomic<int> fired = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 300; ++round) {
                const auto listener = Make<Listener>();
                // In every tenth round the thread waits for a tick before removing, which ensures
                // that some listeners really receive events.
                EXPECT_EQ(list.Subscribe(listener.get()), sOk);
                while (round % 10 == 0 && listener->ticks == 0) std::this_thread::yield();
                EXPECT_EQ(list.RemoveAndWait(listener.get()), sOk);
                listener->gone = true;
            }
            --subscribing;
        });
    }
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&] {
            for (; subscribing > 0; ++fired) list.Fire(&ITickEvents::OnTick);
        });
    }
    // Destroying the jthreads joins them, which must happen before the counters are compared.
    threads.clear();
    EXPECT_EQ(Listener::late, 0);
    EXPECT_EQ(constant->ticks, fired);
}

TEST(EventListThreads, WakesAllWaitersAfterTheCall) {
    struct Slow final : Implements<ITickEvents> {
        result_t OnTick() override {
            entered.count_down();
            for (; !leave; std::this_thread::yield());
            left = true;
            return sOk;
        }
        std::latch entered{1};
        std::atomic<bool> leave = false, left = false;
    };
    EventList<ITickEvents> list;
    const auto slow = Make<Slow>();
    ASSERT_EQ(list.Subscribe(slow.get()), sOk);
    std::jthread firing([&] { list.Fire(&ITickEvents::OnTick); });
    slow->entered.wait();
    // The latch guarantees that OnTick is running here and cannot end until leave is set.
    EXPECT_EQ(list.Remove(slow.get()), sFalse);
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 3; ++i) {
        waiters.emplace_back([&] {
            // Returns eNotFound if the call has already returned.
            EXPECT_NE(list.RemoveAndWait(slow.get()), sFalse);
            EXPECT_TRUE(slow->left);
        });
    }
    // At scope exit the waiters are joined before the firing thread, while the sink and list still
    // exist.
    slow->leave = true;
}

}  // namespace
}  // namespace tuva
