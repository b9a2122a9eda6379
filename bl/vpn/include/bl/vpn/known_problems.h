// Problems that the VPN's servers know about.
#pragma once

#include "tuva/events.h"
#include "tuva/host/vpn_service.h"

namespace vesp {

using vpn_client_facade::InfraProblem;

struct IKnownInfraProblemsProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x43DBBF6E};
    virtual tuva::result_t GetProblem(InfraProblem& problem) = 0;  // 1: no known problem
};

// Reports every change in order. A problem can replace another one without a revocation.
struct IKnownInfraProblemsProviderEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x29409E2C};
    static constexpr tuva::InterfaceId kSubscriptionIid{0x9D45C058};
    virtual tuva::result_t OnInfraProblem(InfraProblem problem) = 0;
    virtual tuva::result_t OnInfraProblemRevoked() = 0;
};

}  // namespace vesp
