// Lets callers wait for a state.
#pragma once

#include <memory>

#include "tuva/exception.h"
#include "tuva/windows/sync.h"

namespace bl::vpn {

// A manual-reset event that callers can't miss. If they call `Watch` under the owner's lock and wait after
// releasing it, the next `Set` wakes them even if `Reset` follows immediately. All functions require that
// lock.
class Milestone {
public:
    using Watched = std::shared_ptr<const tuva::windows::Event>;

    Watched Watch() const { return event_; }

    void Set() {
        tuva::Check(event_->Set());
        isSet_ = true;
    }
    void Reset() {
        if (!isSet_ || isFinal_) return;
        event_ = NewEvent();
        isSet_ = false;
    }
    // Ends current and future waits.
    void SetForGood() {
        Set();
        isFinal_ = true;
    }

private:
    static Watched NewEvent() {
        auto event = std::make_shared<tuva::windows::Event>();
        tuva::Check(event->Create(/*autoReset=*/false));
        return event;
    }

    Watched event_ = NewEvent();
    bool isSet_ = false;
    bool isFinal_ = false;
};

}  // namespace bl::vpn
