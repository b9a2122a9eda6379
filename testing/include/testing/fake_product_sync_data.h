// The product's states and settings, which a test sets and reads itself. It tells nobody of changes.
#pragma once

#include <mutex>

#include "bl/core/product_sync_data.h"

namespace vesp {

struct FakeProductSyncData final : tuva::Implements<product_platform::IProductSyncData> {
    tuva::result_t Lock(bool) override {
        mutex.lock();
        return tuva::sOk;
    }
    void Unlock() override { mutex.unlock(); }
    void NeedSendStateChanged() override { state.stateChanged = true; }
    product_platform::ProductStateData* GetState() override { return &state; }

    std::recursive_mutex mutex;
    product_platform::ProductStateData state;
};

}  // namespace vesp
