/*
 * Runs real threads against the simulated events, clock and thread functions. The first test hands
 * tasks to four competing workers and counts the wakeups; the second lets eight threads sleep on
 * the machine's clock and moves it once to wake them all.
 */
#include <gtest/gtest.h>

#include <thread>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/registry.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

TEST(SyncThreads, WakesExactlyOneWorkerForEachTask) {
    Machine machine;
    // Starts signaled and resets itself, so it works as a lock: the worker whose wait takes it
    // owns `counter` until it sets it again.
    const HANDLE guard = CreateEventW(nullptr, FALSE, TRUE, nullptr);
    const HANDLE task = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    const HANDLE taken = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    constexpr int kTasks = 200;
    int counter = 0;
    std::vector<std::thread> workers;
    for (int i = 0; i < 4; ++i) {
        workers.emplace_back([&] {
            const HANDLE both[] = {guard, task};
            // Takes both events together or neither, so a worker never holds the guard while it
            // waits for a task.
            while (WaitForMultipleObjects(2, both, TRUE, INFINITE) == WAIT_OBJECT_0) {
                // Wakeups 1 to 200 are tasks. Each later one ends a worker and passes the signal
                // on, so four workers bring the counter to 204.
                const bool last = ++counter > kTasks;
                machine.registry().SetNumber(u"HKLM\\Counter", u"value", counter);
                SetEvent(guard);
                SetEvent(last ? task : taken);
                if (last) return;
            }
        });
    }
    for (int i = 0; i < kTasks; ++i) {
        SetEvent(task);
        // Setting an event that is already set has no effect, so the next task must wait until
        // this one is taken.
        WaitForSingleObject(taken, INFINITE);
    }
    SetEvent(task);  // each ending worker wakes the next
    for (auto& worker : workers) worker.join();
    EXPECT_EQ(counter, kTasks + 4);
    for (const HANDLE handle : {guard, task, taken}) CloseHandle(handle);
}

TEST(SyncThreads, RunsStartedThreadsToCompletion) {
    std::atomic<int> ended = 0;
    {
        Machine machine;
        std::vector<HANDLE> threads;
        for (int i = 0; i < 8; ++i) {
            const auto routine = [](void* counter) -> unsigned {
                Sleep(100);
                return static_cast<unsigned>(++*static_cast<std::atomic<int>*>(counter));
            };
            threads.push_back(static_cast<HANDLE>(_beginthreadex(nullptr, 0, routine, &ended, 0, nullptr)));
        }
        // A thread that fell asleep after the clock moved would wait for time that never comes, so
        // all eight must be asleep first.
        machine.clock().AwaitSleepers(8);
        machine.clock().Advance(std::chrono::milliseconds(100));
        EXPECT_EQ(WaitForMultipleObjects(8, threads.data(), TRUE, INFINITE), WAIT_OBJECT_0);
        for (const HANDLE thread : threads) CloseHandle(thread);
    }
    EXPECT_EQ(ended, 8);
}

}  // namespace
}  // namespace winapi
