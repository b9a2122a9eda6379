// Gives commands access to the running product.
#pragma once

#include "host/process/host.h"
#include "host/process/require.h"

namespace host {

inline void RequireRunning(const Host& host) {
    Require(host.isRunning(), "the product isn't running");
}

template <class I>
tuva::InterfacePtr<I> OfProduct(Host& host) {
    RequireRunning(host);
    return tuva::Get<I>(*host.locator);
}

}  // namespace host
