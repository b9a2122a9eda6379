#include "bl/core/package.h"

#include "classes.h"

namespace bl::bridge {

constexpr ost::ClassRegistration kClasses[] = {
    {ost::kProductLogicClass, &CreateProductLogic},
    {ost::kNetDetectBridgeClass, &CreateNetDetectBridge},
    {ost::kUiReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
    {ost::kReceiverClass, &ost::CreateImplementation<ost::ReceiverObject, 9>},
};

extern const product_platform::Package kPackage{{}, {}, kClasses};

}  // namespace bl::bridge
