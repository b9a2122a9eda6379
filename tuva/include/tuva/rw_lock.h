// A lock for std::shared_lock and std::unique_lock on which writers come first: while one waits, no new
// reader gets in. Who releases the lock hands it over, to one writer or else to all readers that wait.
#pragma once

#include <condition_variable>
#include <mutex>

namespace tuva {

class RWLock {  // not recursive, in either form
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
    int admittedReaders_ = 0, admittedWriters_ = 0;  // have the lock, and still have to wake up
    int holders_ = 0;                                // readers, or -1 for a writer
};

}  // namespace tuva
