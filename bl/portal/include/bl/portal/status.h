// Tells whether the product offers the customer portal to the user.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

enum class PortalStatus : std::uint32_t { NotOffered = 0, Offered = 1, Connected = 2 };

struct ITolkStatus : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD613266};
    // Until the delayed start, this is the status of the last run.
    virtual tuva::result_t GetTolkStatus(PortalStatus& status) = 0;
};

struct ITolkStatusEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1F7BA8F8};
    static constexpr tuva::InterfaceId kSubscriptionIid{0xCF188F03};
    virtual tuva::result_t OnTolkStatusChanged(PortalStatus status) = 0;
};
using ITolkStatusEventsSubscription = tuva::ISubscriptionTo<ITolkStatusEvents>;

// The vendor's decision, as content of the in-product messages.
struct PortalAvailabilityContent {
    tuva::string8_t contentId;
    bool disableShow = false;
    bool isTolkEnabled = false;
    TUVA_RECORD(PortalAvailabilityContent, 0x895F5115, contentId, disableShow, isTolkEnabled)
};

}  // namespace product_platform
