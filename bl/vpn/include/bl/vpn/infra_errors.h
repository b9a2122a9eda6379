// Failed requests to the VPN's servers, announced to whoever reacts to them.
#pragma once

#include "bl/vpn/facade.h"

namespace vesp {

struct ErrorInfo {
    vpn_client_facade::RequestKind request{};
    std::uint32_t error = 0;      // a result code; for VpnConnection a ConnectionStateReason
    bool retryScheduled = false;  // the same request will be made again
    tuva::string8_t param;        // for VpnConnection the location
};

struct IInfraRequestErrorPublisher : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A714798};
    virtual tuva::result_t PublishError(const ErrorInfo& error) = 0;  // never waits for a subscriber
};

// Two errors may come in either order, and at the same time.
struct IInfraRequestErrorPublisherEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x32CEBA24};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7B55AFED};
    virtual tuva::result_t OnInfraRequestError(const ErrorInfo& error) = 0;
};

}  // namespace vesp
