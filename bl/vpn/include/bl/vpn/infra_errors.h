// Events for failed requests to the VPN's servers, and for connections refused because of their location.
#pragma once

#include "bl/vpn/facade.h"

namespace vesp {

struct ErrorInfo {
    vpn_client_facade::RequestKind request{};
    std::uint32_t error = 0;  // a result code, or a ConnectionStateReason for VpnConnection
    bool retryScheduled = false;
    tuva::string8_t param;  // the location, for VpnConnection
};

struct IInfraRequestErrorPublisher : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A714798};
    virtual tuva::result_t PublishError(const ErrorInfo& error) = 0;  // doesn't wait for subscribers
};

// Errors can arrive in any order, and concurrently.
struct IInfraRequestErrorPublisherEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x32CEBA24};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x7B55AFED};
    virtual tuva::result_t OnInfraRequestError(const ErrorInfo& error) = 0;
};

}  // namespace vesp
