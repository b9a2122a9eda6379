// A fake of the product's states and settings, which the test sets and reads. It sends no events.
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
