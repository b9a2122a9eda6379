#include "bl/core/package.h"

#include "classes.h"

namespace bl::bridge {

extern const product_platform::ServiceObject kRemoteClientFactory;
const product_platform::ServiceObject kObjects[] = {kRemoteClientFactory};

constexpr ost::ClassRegistration kClasses[] = {
    {ost::kProductLogicClass, &CreateProductLogic},
    {ost::kNetDetectBridgeClass, &CreateNetDetectBridge},
    {ost::kUiReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
    {ost::kReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
};

extern const product_platform::Package kPackage{.objects = kObjects, .classes = kClasses};

}  // namespace bl::bridge
