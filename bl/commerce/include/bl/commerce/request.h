// What the catalogue and the offers share.
#pragma once

#include "tuva/host/portal_client.h"

namespace product_platform {

// Exactly one of the two is called for a request that was accepted: from a cache before the request returns,
// else on a thread of the host. Either may start the next request. None is called once the logic has gone.
template <class Payload>
struct IRequestCallback : tuva::IObject {
    virtual tuva::result_t OnResult(const Payload& payload) = 0;
    virtual tuva::result_t OnError(tuva::result_t error) = 0;
};

// The hold on the call to the server; null when a cache has answered.
using RequestHandle = tuva::InterfacePtr<tolk::IOperationController>;

enum class TermType : std::uint32_t { Z = 0, Y = 1, M = 2, D = 3 };

}  // namespace product_platform
