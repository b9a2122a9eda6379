// Delays IGuiReadyEvent until the system has settled after a boot or logon.
#pragma once

#include "tuva/events.h"

namespace product_platform {

struct IUiLoadControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA4AC81C8};
    virtual bool IsGuiEventsPostponed() = 0;
};
struct IUiLoadControlSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF1CE2858};
    virtual std::uint32_t SetGuiWaitTimeout(std::uint32_t seconds) = 0;  // returns `seconds`
};

// Sent at the end of a wait, before the events for user interfaces that connected meanwhile, and at the start
// if there is nothing to wait for. In the init mode, a connecting user interface ends the wait without this
// event.
struct IReadyBootCompletedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xADBE3BAF}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnReadyBootCompleted() = 0;
};
using IReadyBootCompletedEventsSubscription = tuva::ISubscriptionTo<IReadyBootCompletedEvent>;

struct IGuiReadyEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2414FBAA};
    virtual tuva::result_t OnGuiReady(std::uint32_t pid) = 0;
};
// Also sent for user interfaces that were never ready.
struct IGuiDisconnectedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCB21F294};
    virtual tuva::result_t OnGuiDisconnected(std::uint32_t pid) = 0;
};

}  // namespace product_platform
