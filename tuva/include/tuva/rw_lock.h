// A lock for std::shared_lock and std::unique_lock that prefers writers: while one waits, new readers wait,
// too. When released, it passes to one waiting writer, or else to all waiting readers.
#pragma once

#include <condition_variable>
#include <mutex>

namespace tuva {

class RWLock {  // not recursive, even for readers
public:
    void lock();
    void unlock() { Release(); }
    void lock_shared();
    void unlock_shared() { Release(); }

private:
    void Release();

    std::mutex guard_;
    std::condition_variable readers_, writers_;
    int waitingReaders_ = 0, waitingWriters_ = 0;
    int admittedReaders_ = 0, admittedWriters_ = 0;  // own the lock, but haven't woken up yet
    int holders_ = 0;                                // number of readers, or -1 for a writer
};

}  // namespace tuva
