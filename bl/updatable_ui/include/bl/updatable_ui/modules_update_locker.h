// Lock for replacing files of the product, so that two updates at once can't mix their files.
#pragma once

#include "tuva/object.h"

namespace product_platform {

// Holds the lock until Unlock is called or the last reference is released.
struct IProductModulesUpdateLock : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xFC3D01F6};
    virtual bool IsNotAcquired() = 0;
    virtual tuva::result_t Unlock() = 0;
};

struct IProductModulesUpdateLocker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x76DD9B77};
    // Lock waits for earlier holders. TryLock returns 1 if there is one.
    virtual tuva::result_t Lock(tuva::InterfacePtr<IProductModulesUpdateLock>& lock) = 0;
    virtual tuva::result_t TryLock(tuva::InterfacePtr<IProductModulesUpdateLock>& lock) = 0;
};

}  // namespace product_platform
