// Thread pools and timers of the host.
#pragma once

#include "tuva/object.h"

namespace tuva {

struct IRunnable : IObject {
    static constexpr InterfaceId kIid{0xE8305A5D};
    virtual int Run() = 0;
};

struct IThreadPool : IObject {
    // Tasks start in the order in which they came.
    virtual result_t AddTask(IRunnable* task) = 0;
    virtual result_t WaitForAllTasks() = 0;
    // Drops what has not started.
    virtual result_t CancelQueuedTasks() = 0;
};

struct ThreadPoolParameters {
    std::uint32_t minimumThreads = 0;
    std::uint32_t maximumThreads = 1;
    std::uint32_t idleTimeout = 0;
    std::uint32_t stackSize = 0;
    bool waitAtEnd = true;
};

struct IThreadPoolFactory : IObject {
    static constexpr InterfaceId kIid{0xFE5341D4};
    virtual result_t CreateThreadPool(const ThreadPoolParameters& parameters,
                                      InterfacePtr<IThreadPool>& pool) = 0;
};

// One entry per runnable: setting it again replaces the old time. Runs on threads of the timer, never twice
// at once for one runnable.
struct ITimer : IObject {
    static constexpr InterfaceId kIid{0xCCD50778};
    virtual result_t Set(IRunnable* callback, std::uint32_t milliseconds) = 0;
    virtual result_t SetRepeated(IRunnable* callback, std::uint32_t milliseconds) = 0;
    virtual result_t Cancel(IRunnable* callback) = 0;
    // Also waits for a running call, unless it is called from that very call.
    virtual result_t CancelAndWait(IRunnable* callback) = 0;
};

}  // namespace tuva
