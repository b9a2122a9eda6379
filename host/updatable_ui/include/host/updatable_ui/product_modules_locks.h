// Lets only one caller at a time replace the files of a product.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>

#include "tuva/host/product_modules_lock.h"
#include "tuva/string.h"

namespace host {

class Host;

class ProductModulesLocks final : public tuva::Implements<tuva::IProductModulesLockProvider> {
public:
    explicit ProductModulesLocks(Host&) {}

    tuva::result_t GetLock(std::u16string_view productId,
                           tuva::InterfacePtr<tuva::IProductModulesLock>& lock) override;
    // Locks this product until the result is released. Throws 0x80000051 when the host stops.
    tuva::InterfacePtr<tuva::IProductModulesLock> Hold();
    void Close();  // cancels all calls of Acquire, also later ones

private:
    class Lock;
    struct Holds {
        std::mutex mutex;
        std::condition_variable changed;
        std::set<tuva::string16_t> products;  // currently locked
        bool closed = false;
    };
    const std::shared_ptr<Holds> holds_ = std::make_shared<Holds>();
};

}  // namespace host
