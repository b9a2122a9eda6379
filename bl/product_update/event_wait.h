// Lets a caller wait until its event has been processed or dropped.
//
//   EventWait wait;
//   machine.Post(Press{wait.Ticket()});
//   wait.Wait();
#pragma once

#include <memory>

#include "tuva/exception.h"
#include "tuva/windows/sync.h"

namespace bl::product_update {

class EventWait {
public:
    // A member of the event. The wait ends when the last copy of the event is destroyed.
    using Pass = std::shared_ptr<const void>;

    EventWait() { tuva::Check(over_->Create(false)); }

    Pass Ticket() const {
        return {over_.get(), [over = over_](const void*) { std::ignore = over->Set(); }};
    }
    // Also returns when `orUntil` is signaled.
    void Wait(winapi::HANDLE orUntil = {}) const {
        const winapi::HANDLE events[] = {over_->get(), orUntil};
        winapi::WaitForMultipleObjects(orUntil == winapi::HANDLE() ? 1 : 2, events, winapi::FALSE,
                                       winapi::INFINITE);
    }

private:
    const std::shared_ptr<tuva::windows::Event> over_ = std::make_shared<tuva::windows::Event>();
};

}  // namespace bl::product_update
