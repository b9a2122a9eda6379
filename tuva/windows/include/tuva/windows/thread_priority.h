// The priority of the calling thread.
#pragma once

namespace tuva::windows {

// Returns the nearest priority that can be set.
int GetNormalizedThreadPriority();

class ThreadPriorityScope {
public:
    explicit ThreadPriorityScope(int priority);
    ~ThreadPriorityScope();
    ThreadPriorityScope(const ThreadPriorityScope&) = delete;
    ThreadPriorityScope& operator=(const ThreadPriorityScope&) = delete;

private:
    const int before_;
};

}  // namespace tuva::windows
