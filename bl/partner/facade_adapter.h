#pragma once

#include "bl/partner/hux_suite.h"

namespace vesp {

// Returns the facade for the logics. Its IShutdown waits for running calls before it releases the suite.
tuva::InterfacePtr<IHuxFacade> MakeHuxFacadeAdapter(tuva::IServiceLocator& locator, IHuxPartnerFacade* facade,
                                                    tuva::IObject* registration);

}  // namespace vesp
