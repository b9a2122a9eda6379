// The facade that a client in another process gets. The service doesn't wait for ever for what that process
// does with a message.
#pragma once

#include "host/process/host.h"
#include "ostrel/tm_facade.h"

namespace host {

tuva::InterfacePtr<ost::IOstrelTmFacade> MakeClientTasks(Host& host,
                                                         tuva::InterfacePtr<ost::IOstrelTmFacade> facade);

}  // namespace host
