#pragma once

#include "tuva/object.h"

namespace tuva {

struct IRunnable : IObject {
    static constexpr InterfaceId kIid{0xE8305A5D};
    virtual int Run() = 0;
};

struct IThreadPool : IObject {
    // Tasks start in the order in which they were added.
    virtual result_t AddTask(IRunnable* task) = 0;
    virtual result_t WaitForAllTasks() = 0;
    // Drops tasks that haven't started.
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

// Has one entry for each runnable: setting it again replaces the old time. Runs callbacks on its own threads,
// and never the same one twice at once.
struct ITimer : IObject {
    static constexpr InterfaceId kIid{0xCCD50778};
    virtual result_t Set(IRunnable* callback, std::uint32_t milliseconds) = 0;
    virtual result_t SetRepeated(IRunnable* callback, std::uint32_t milliseconds) = 0;
    virtual result_t Cancel(IRunnable* callback) = 0;
    // Also waits for a running call, unless called from it.
    virtual result_t CancelAndWait(IRunnable* callback) = 0;
};

}  // namespace tuva
