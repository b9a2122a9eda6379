#include <gtest/gtest.h>

#include "tuva/windows/com.h"
#include "tuva/windows/resumable_marker.h"
#include "tuva/windows/thread_priority.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"
#include "winapi/sync.h"

namespace tuva::windows {
namespace {

using namespace winapi;

TEST(ResumableMarkerTest, NotifiesMonitorsAndReturns) {
    Machine machine;
    std::vector<std::vector<std::uintptr_t>> seen;
    machine.processes().OnException([&](const RaisedException& raised) {
        if (raised.code == 0x42849FC0) seen.push_back(raised.arguments);
    });
    const char text[] = "look here";
    RaiseResumableMarker();
    RaiseResumableMarker(text);
    EXPECT_EQ(seen, (decltype(seen){{}, {reinterpret_cast<std::uintptr_t>(text)}}));
}

TEST(ThreadPriorityTest, RestoresThePriorityAfterTheScope) {
    Machine machine;
    SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_BELOW_NORMAL);
    {
        const ThreadPriorityScope scope(THREAD_PRIORITY_HIGHEST);
        EXPECT_EQ(GetNormalizedThreadPriority(), THREAD_PRIORITY_HIGHEST);
    }
    EXPECT_EQ(GetNormalizedThreadPriority(), THREAD_PRIORITY_BELOW_NORMAL);
    machine.Fail("GetThreadPriority", {.error = 5});
    EXPECT_EQ(GetNormalizedThreadPriority(), THREAD_PRIORITY_TIME_CRITICAL);
}

TEST(ComInitializeTest, UninitializesComOnlyWhenItInitializedIt) {
    Machine machine;
    {
        const ComInitializeGuard outer, inner;
        EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), RPC_E_CHANGED_MODE);
    }
    ASSERT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
    {
        const ComInitializeGuard guard;
    }
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_FALSE);
    machine.Fail("CoInitializeEx", {.error = 0x8007000E});
    EXPECT_THROW(ComInitializeGuard(), SystemException);
}

}  // namespace
}  // namespace tuva::windows
