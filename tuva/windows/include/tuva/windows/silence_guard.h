// For whoever waits for a server: a transfer may take any time, but not be silent for long.
#pragma once

#include <atomic>

#include "tuva/windows/sync.h"

namespace tuva::windows {

class SilenceGuard {
public:
    SilenceGuard();

    // The transfer goes on, and has ended.
    void Hear() { heard_ = true; }
    result_t End() const { return ended_.Set(); }

    // False when the server has been silent for five minutes. The waits are counted, so that it still has its
    // chance after the machine has slept.
    bool AwaitEnd();

private:
    Event ended_;
    std::atomic<bool> heard_ = false;
};

}  // namespace tuva::windows
