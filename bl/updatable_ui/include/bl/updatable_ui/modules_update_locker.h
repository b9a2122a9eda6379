// The right to replace files of the product. Two who did it at once would leave a mixture.
#pragma once

#include "tuva/object.h"

namespace product_platform {

// Holds the lock until Unlock or its last reference.
struct IProductModulesUpdateLock : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFC3D01F6};
    virtual bool IsNotAcquired() = 0;
    virtual tuva::result_t Unlock() = 0;
};

struct IProductModulesUpdateLocker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x76DD9B77};
    virtual tuva::result_t Lock(tuva::InterfacePtr<IProductModulesUpdateLock>& lock) = 0;     // waits
    virtual tuva::result_t TryLock(tuva::InterfacePtr<IProductModulesUpdateLock>& lock) = 0;  // 1: it is held
};

}  // namespace product_platform
