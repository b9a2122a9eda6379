// A state that callers wait for.
#pragma once

#include <memory>

#include "tuva/exception.h"
#include "tuva/windows/sync.h"

namespace bl::vpn {

// An event with manual reset that nobody can miss: who watches it while holding the owner's lock, and waits
// after giving that up, learns of the next Set even when a Reset follows at once. All operations need that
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
    // Nobody waits from now on.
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
