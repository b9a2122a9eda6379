// Whether the Internet can be reached, for the logics that wait for it.
#pragma once

#include "tuva/events.h"

enum class InternetState : std::uint32_t { Available = 1, NotAvailable = 2 };

struct IInternetStateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDDB75E2C};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x0566E95E};
    virtual tuva::result_t OnInternetStateChanged(InternetState state) = 0;
};
