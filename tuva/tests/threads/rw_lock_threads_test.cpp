/*
 * Puts a reader-writer lock and event proxies under load from several threads. A proxy stands
 * between an event source and a listener and forwards calls until it is detached. Detaching has to
 * wait for calls on other threads, but not for the call it is made from, and must not block events
 * nested in a running call. A broken rule shows up as a failed check or as a test that never ends.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "tuva/event_list.h"
#include "tuva/event_proxy.h"
#include "tuva/rw_lock.h"

namespace tuva {
namespace {

TEST(RWLockThreads, AdmitsWritersDespiteConstantReaders) {
    RWLock lock;
    int value = 0;
    // Readers keep running until both writers are done, so writers that were never admitted would
    // hang the test.
    std::atomic<int> writing = 2;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                std::scoped_lock exclusive(lock);
                // The value passes through a temporary peak: from 10 it goes to 13 and then to 11.
                // A reader let in between would see it fall later. Two writers with 500 rounds
                // each end at 1000.
                value += 3;
                value -= 2;
            }
            --writing;
        });
    }
    for (int i = 0; i < 6; ++i) {
        threads.emplace_back([&] {
            for (int last = 0; writing > 0;) {
                std::shared_lock shared(lock);
                // The exchange stores the current value and returns the previous one, so each
                // reader checks that the value never decreases.
                EXPECT_GE(value, std::exchange(last, value));
            }
        });
    }
    threads.clear();
    EXPECT_EQ(value, 1000);
}

struct ITickEvents : IObject {
    virtual result_t OnTick(int number) = 0;
};
using ITickSubscription = ISubscription<ITickEvents, InterfaceId{0x1001}>;

struct TickProxy final : EventProxy<ITickEvents> {
    using EventProxy::EventProxy;
    result_t OnTick(int number) override { return Forward(&ITickEvents::OnTick, number); }
};

class Ticker final : public Implements<EventSource<ITickSubscription>, IServiceLocator> {
public:
    void Tick() { Fire(&ITickEvents::OnTick, 1); }
    // The ticker answers with its own interfaces, which lets Subscribe take it directly as the
    // service locator.
    result_t GetInterface(InterfaceId iid, std::uint32_t, void** out) override {
        return QueryInterface(iid, out);
    }
};

TEST(EventProxyThreads, DetachesAnObjectWhileEventsAreFired) {
    struct Listener final : Implements<ITickEvents> {
        result_t OnTick(int number) override { return ticks += number, sOk; }
        std::atomic<int> ticks = 0;
    };
    const auto ticker = Make<Ticker>();
    std::jthread firing([&](std::stop_token stop) {
        while (!stop.stop_requested()) ticker->Tick();
    });
    for (int round = 0; round < 200; ++round) {
        const auto listener = Make<Listener>();
        // Declared after the listener, so it is destroyed first, while the listener still exists
        // and the other thread is firing.
        ProxiedSubscription<ITickSubscription, TickProxy> ticks;
        ASSERT_EQ(ticks.Subscribe(*ticker, listener.get()), sOk);
        while (listener->ticks == 0) std::this_thread::yield();
    }
}

TEST(EventProxyThreads, WaitsForOtherThreadsWhenDetachedFromACall) {
    struct Listener final : Implements<ITickEvents> {
        result_t OnTick(int number) override {
            // Number 0 detaches from within its own call. If the call with number 1 is still
            // inside afterwards, Detach returned too early.
            if (number == 0) return proxy->Detach(), inside ? eUnexpected : sOk;
            inside = true;
            while (!detaching) std::this_thread::yield();
            // Keeps the call running for a while after the signal, so that the detach has a chance
            // to meet it.
            for (int i = 0; i < 1000; ++i) std::this_thread::yield();
            return inside = false, sOk;
        }
        InterfacePtr<TickProxy> proxy = Make<TickProxy>(this);
        std::atomic<bool> inside = false, detaching = false;
    };
    const auto listener = Make<Listener>();
    const std::jthread other([&] { std::ignore = listener->proxy->OnTick(1); });
    while (!listener->inside) std::this_thread::yield();
    listener->detaching = true;
    EXPECT_EQ(listener->proxy->OnTick(0), sOk);
}

TEST(EventProxyThreads, ForwardsNestedEventsWithoutWaitingForADetach) {
    struct Listener final : Implements<ITickEvents> {
        result_t OnTick(int) override {
            inside = true;
            while (!detaching) std::this_thread::yield();
            for (int i = 0; i < 1000; ++i) std::this_thread::yield();
            // The main thread may be waiting in Detach for this very call. If the nested event
            // waited for the detach in turn, neither could continue. Each forwarded event
            // re-enters this method, so the chain ends once the proxy stops forwarding.
            return proxy->OnTick(2);
        }
        InterfacePtr<TickProxy> proxy = Make<TickProxy>(this);
        std::atomic<bool> inside = false, detaching = false;
    };
    const auto listener = Make<Listener>();
    const std::jthread other([&] { EXPECT_EQ(listener->proxy->OnTick(1), sOk); });
    while (!listener->inside) std::this_thread::yield();
    listener->detaching = true;
    listener->proxy->Detach();
}

}  // namespace
}  // namespace tuva
