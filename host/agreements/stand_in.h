// What the user has agreed to, for a module that has no agreements service.
#pragma once

#include "host/framework/service_locator.h"

namespace host {

// Answers only where the module doesn't. On a new machine the licence agreement is accepted: nobody gets
// through the installation otherwise.
void AddAgreementsStandIn(ServiceLocator& locator, tuva::IStorage& storage);

}  // namespace host
