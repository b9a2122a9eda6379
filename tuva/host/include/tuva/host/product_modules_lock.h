// Hold a product's lock while you replace its files.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

// One holder's access to a product's lock. It isn't recursive. Destroying the object releases the lock.
struct IProductModulesLock : IObject {
    static constexpr std::uint32_t kAtOnce = 1;
    virtual result_t TryAcquire(std::uint32_t mode) = 0;  // 1: already locked
    virtual result_t Acquire() = 0;                       // waits; 0x80000051 if the host stops
    virtual result_t ReleaseHold() = 0;                   // 0x8000006A if not held
};

struct IProductModulesLockProvider : IObject {
    static constexpr InterfaceId kIid{0x4ECB4CA0};
    virtual result_t GetLock(std::u16string_view productId, InterfacePtr<IProductModulesLock>& lock) = 0;
};

}  // namespace tuva
