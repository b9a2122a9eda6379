// Who replaces files of a product waits here for who does so already.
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
    // For this product; the hold ends with the answer. Throws 0x80000051 when the host stops.
    tuva::InterfacePtr<tuva::IProductModulesLock> Hold();
    void Close();  // ends the waits; nobody waits any more

private:
    class Lock;
    struct Holds {
        std::mutex mutex;
        std::condition_variable changed;
        std::set<tuva::string16_t> products;  // that somebody holds
        bool closed = false;
    };
    const std::shared_ptr<Holds> holds_ = std::make_shared<Holds>();
};

}  // namespace host
