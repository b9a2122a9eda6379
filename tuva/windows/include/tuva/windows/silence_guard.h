// Detects a server that goes silent during a transfer. The transfer itself has no time limit.
#pragma once

#include <atomic>

#include "tuva/windows/sync.h"

namespace tuva::windows {

class SilenceGuard {
public:
    SilenceGuard();

    // Call Hear when data arrives, and End after the transfer.
    void Hear() { heard_ = true; }
    result_t End() const { return ended_.Set(); }

    // Returns false after five minutes of silence. Counts one-minute waits, so that the server can still
    // answer after standby.
    bool AwaitEnd();

private:
    Event ended_;
    std::atomic<bool> heard_ = false;
};

}  // namespace tuva::windows
