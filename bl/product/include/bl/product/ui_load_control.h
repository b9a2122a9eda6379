// When the user interfaces count as loaded: not before the system has settled after a boot or a logon.
#pragma once

#include "tuva/events.h"

namespace product_platform {

struct IUiLoadControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA4AC81C8};
    virtual bool IsGuiEventsPostponed() = 0;
};
struct IUiLoadControlSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF1CE2858};
    virtual std::uint32_t SetGuiWaitTimeout(std::uint32_t seconds) = 0;  // answers them
};

// At the end of each wait, before the user interfaces that connected meanwhile are announced.
struct IReadyBootCompletedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xADBE3BAF}, kSubscriptionIid = kIid;
    virtual tuva::result_t OnReadyBootCompleted() = 0;
};
using IReadyBootCompletedEventsSubscription = tuva::ISubscriptionTo<IReadyBootCompletedEvent>;

struct IGuiReadyEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x2414FBAA};
    virtual tuva::result_t OnGuiReady(std::uint32_t pid) = 0;
};
// Also of one that was never announced as ready.
struct IGuiDisconnectedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCB21F294};
    virtual tuva::result_t OnGuiDisconnected(std::uint32_t pid) = 0;
};

}  // namespace product_platform
