#include "tuva/windows/thread_priority.h"

#include <algorithm>

#include "winapi/sync.h"

namespace tuva::windows {

using namespace winapi;

int GetNormalizedThreadPriority() {
    const int priority = GetThreadPriority(GetCurrentThread());
    if (priority <= THREAD_PRIORITY_IDLE) return THREAD_PRIORITY_IDLE;
    if (priority >= THREAD_PRIORITY_TIME_CRITICAL) return THREAD_PRIORITY_TIME_CRITICAL;
    return std::clamp(priority, THREAD_PRIORITY_LOWEST, THREAD_PRIORITY_HIGHEST);
}

ThreadPriorityScope::ThreadPriorityScope(int priority) : before_(GetNormalizedThreadPriority()) {
    SetThreadPriority(GetCurrentThread(), priority);
}

ThreadPriorityScope::~ThreadPriorityScope() {
    SetThreadPriority(GetCurrentThread(), before_);
}

}  // namespace tuva::windows
