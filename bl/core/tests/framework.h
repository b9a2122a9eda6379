// The older framework with the receiver class that the module's plug-in entry registers.
#pragma once

#include "host/framework/service_locator.h"
#include "host/ostrel/ostrel.h"
#include "winapi/machine.h"

namespace product_platform {

struct WithFramework {
    WithFramework() {
        constexpr ost::ObjectClass kClass = ost::kReceiverClass;
        std::ignore =
            root.RegisterClass({kClass, &ost::CreateImplementation<ost::ReceiverObject, kClass.interfaceId>});
    }

    winapi::Machine machine;
    const tuva::InterfacePtr<host::ServiceLocator> locator = tuva::Make<host::ServiceLocator>();
    host::OstrelFramework framework{{.locator = locator.get()}};
    ost::Root& root = framework.root();
};

}  // namespace product_platform
