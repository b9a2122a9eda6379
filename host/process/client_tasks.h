// The facade for clients in other processes. Limits how long the service waits for a client to handle a
// message, except a question.
#pragma once

#include "host/process/host.h"
#include "ostrel/tm_facade.h"

namespace host {

tuva::InterfacePtr<ost::IOstrelTmFacade> MakeClientTasks(Host& host,
                                                         tuva::InterfacePtr<ost::IOstrelTmFacade> facade);

}  // namespace host
