// The data of the product's states, and the lock around it.
#pragma once

#include "tuva/object.h"

namespace product_platform {

struct ProductStateData;

struct IProductSyncData : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE0ECE4ED};
    virtual tuva::result_t Lock(bool writer) = 0;
    virtual void Unlock() = 0;
    // Tells of a change even when the states end as they were. Only for who holds the lock as a writer.
    virtual void NeedSendStateChanged() = 0;
    virtual ProductStateData* GetState() = 0;  // only for who holds the lock
};

}  // namespace product_platform
