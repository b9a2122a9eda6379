#include "host/updatable_ui/product_modules_locks.h"

#include "bl/core/product_info.h"
#include "tuva/exception.h"

namespace host {

using tuva::result_t;

class ProductModulesLocks::Lock final : public tuva::Implements<tuva::IProductModulesLock> {
public:
    Lock(std::shared_ptr<Holds> holds, std::u16string_view product)
        : holds_(std::move(holds)), product_(product) {}
    ~Lock() override { std::ignore = ReleaseHold(); }

    result_t TryAcquire(std::uint32_t) override {
        std::scoped_lock lock(holds_->mutex);
        return Take() ? tuva::sOk : tuva::sFalse;
    }
    result_t Acquire() override {
        std::unique_lock lock(holds_->mutex);
        holds_->changed.wait(lock, [&] { return holds_->closed || Take(); });
        return isHeld_ ? tuva::sOk : tuva::eOperationCancelled;
    }
    result_t ReleaseHold() override {
        std::scoped_lock lock(holds_->mutex);
        if (!std::exchange(isHeld_, false)) return tuva::eInvalidState;
        holds_->products.erase(product_);
        holds_->changed.notify_all();
        return tuva::sOk;
    }

private:
    bool Take() { return holds_->products.insert(product_).second && (isHeld_ = true); }

    const std::shared_ptr<Holds> holds_;
    const tuva::string16_t product_;
    bool isHeld_ = false;  // guarded by `holds_->mutex`
};

result_t ProductModulesLocks::GetLock(std::u16string_view productId,
                                      tuva::InterfacePtr<tuva::IProductModulesLock>& lock) {
    lock = tuva::Make<Lock>(holds_, productId);
    return tuva::sOk;
}

tuva::InterfacePtr<tuva::IProductModulesLock> ProductModulesLocks::Hold() {
    auto lock = tuva::Make<Lock>(holds_, product_info::ProductVersionInfo().updateProductId);
    tuva::Check(lock->Acquire());
    return lock;
}

void ProductModulesLocks::Close() {
    std::scoped_lock lock(holds_->mutex);
    holds_->closed = true;
    holds_->changed.notify_all();
}

}  // namespace host
