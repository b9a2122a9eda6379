// Types that the catalog and the offers share.
#pragma once

#include "tuva/host/portal_client.h"

namespace product_platform {

// For each accepted request, one function is called once: before the request returns if the answer is cached,
// else on a thread of the host. Both may start the next request. Neither is called after the logic is
// destroyed.
template <class Payload>
struct IRequestCallback : tuva::IObject {
    virtual tuva::result_t OnResult(const Payload& payload) = 0;
    virtual tuva::result_t OnError(tuva::result_t error) = 0;
};

// Controls the call to the server; null if the answer was cached.
using RequestHandle = tuva::InterfacePtr<tolk::IOperationController>;

enum class TermType : std::uint32_t { Z = 0, Y = 1, M = 2, D = 3 };

}  // namespace product_platform
