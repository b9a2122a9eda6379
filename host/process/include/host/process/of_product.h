// An interface of the running product, for commands.
#pragma once

#include "host/process/host.h"
#include "host/process/require.h"

namespace host {

template <class I>
tuva::InterfacePtr<I> OfProduct(Host& host) {
    Require(host.isRunning(), "the product doesn't run");
    return tuva::Get<I>(*host.locator);
}

}  // namespace host
