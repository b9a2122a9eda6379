#include "bl/core/package.h"

#include "classes.h"

namespace bl::bridge {

constexpr product_platform::ServiceObject kObjects[] = {{tuva::ClassId{0xBDD5F0E1}, &CreateClientFactory}};

constexpr ost::ClassRegistration kClasses[] = {
    {ost::kProductLogicClass, &CreateProductLogic},
    {ost::kNetDetectBridgeClass, &CreateNetDetectBridge},
    {ost::kUiReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
    {ost::kReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
};

extern const product_platform::Package kPackage{.objects = kObjects, .classes = kClasses};

}  // namespace bl::bridge
