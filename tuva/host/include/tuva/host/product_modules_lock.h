// Whoever replaces files of an installed product holds its lock meanwhile.
#pragma once

#include <string_view>

#include "tuva/object.h"

namespace tuva {

// One holder's access to the lock of one product. It isn't recursive. When the object goes, so does its hold.
struct IProductModulesLock : IObject {
    static constexpr std::uint32_t kAtOnce = 1;
    virtual result_t TryAcquire(std::uint32_t mode) = 0;  // 1: somebody has it
    virtual result_t Acquire() = 0;                       // waits; 0x80000051 when the host stops
    virtual result_t ReleaseHold() = 0;                   // 0x8000006A without one
};

struct IProductModulesLockProvider : IObject {
    static constexpr InterfaceId kIid{0x4ECB4CA0};
    virtual result_t GetLock(std::u16string_view productId, InterfacePtr<IProductModulesLock>& lock) = 0;
};

}  // namespace tuva
