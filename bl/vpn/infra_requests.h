// The facade's requests to the VPN's servers, as far as the rest of the facade deals with them.
#pragma once

#include <span>

#include "bl/vpn/facade.h"

namespace bl::vpn {

// Each operation visits the requests kind by kind. The facade holds none of its locks when it calls:
// cancelling waits for a retry that is running, and that one needs the facade.
class InfraRequests {
public:
    using Kinds = std::span<const vpn_client_facade::RequestKind>;

    virtual ~InfraRequests() = default;

    virtual void Cancel(Kinds kinds) = 0;
    // Also lets an answer that is being delivered reach its subscribers first.
    virtual void CancelForStop(Kinds kinds) = 0;
    // Those that wait for a retry don't wait any longer.
    virtual void RetryNow(Kinds kinds) = 0;
};

}  // namespace bl::vpn
