/*
 * Readers share and writers exclude, with holders_ counting the readers or standing at -1 for a
 * writer. Release gives ownership to a waiting writer first, else to all waiting readers. It sets
 * holders_ itself, so a woken thread only uses up its admission.
 */
#include "tuva/rw_lock.h"

#include <utility>

namespace tuva {

void RWLock::lock() {
    std::unique_lock lock(guard_);
    if (holders_ == 0) {
        holders_ = -1;
        return;
    }
    ++waitingWriters_;
    writers_.wait(lock, [&] { return admittedWriters_ > 0; });
    --admittedWriters_;
}

void RWLock::lock_shared() {
    std::unique_lock lock(guard_);
    // A waiting writer holds back new readers, so they can't starve it.
    if (holders_ >= 0 && waitingWriters_ == 0) {
        ++holders_;
        return;
    }
    ++waitingReaders_;
    readers_.wait(lock, [&] { return admittedReaders_ > 0; });
    --admittedReaders_;
}

void RWLock::Release() {
    std::scoped_lock lock(guard_);
    holders_ = holders_ < 0 ? 0 : holders_ - 1;
    if (holders_ > 0) return;
    if (waitingWriters_ > 0) {
        --waitingWriters_;
        ++admittedWriters_;
        holders_ = -1;
        writers_.notify_one();
    } else if (waitingReaders_ > 0) {
        holders_ = std::exchange(waitingReaders_, 0);
        admittedReaders_ += holders_;
        readers_.notify_all();
    }
}

}  // namespace tuva
