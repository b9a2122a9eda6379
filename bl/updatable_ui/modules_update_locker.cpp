/*
 * Lets callers hold the system-wide lock of the product's modules as an object. The locker creates
 * a ProductModulesUpdateLock, whose constructor takes the lock, either waiting for it or trying
 * once. The hold ends with Unlock or, at the latest, with the destruction of the object, and
 * `acquired_` makes sure that the destructor doesn't release it a second time.
 */
#include "bl/updatable_ui/modules_update_locker.h"

#include "bl/core/logic.h"
#include "bl/core/product_info.h"
#include "tuva/host/product_modules_lock.h"

namespace bl::updatable_ui {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

class ProductModulesUpdateLock final : public tuva::Implements<IProductModulesUpdateLock> {
public:
    enum class Mode { Wait, Try };

    ProductModulesUpdateLock(tuva::IServiceLocator& locator, InterfacePtr<tuva::ITracer> tracer, Mode mode)
        : tracer_(std::move(tracer)) {
        tuva::Check(tuva::Get<tuva::IProductModulesLockProvider>(locator)->GetLock(
            product_info::GetProductInfo().updateProductId, lock_));
        TUVA_TRACE(tracer_.get(), 700) << "Getting ProductModulesUpdateLock" << this;
        if (mode == Mode::Try) {
            // Any result but sOk, even an error, counts as not acquired here, whereas a failed
            // Acquire throws.
            acquired_ = lock_->TryAcquire(tuva::IProductModulesLock::kAtOnce) == tuva::sOk;
        } else {
            tuva::Check(lock_->Acquire());
            acquired_ = true;
        }
        TUVA_TRACE(tracer_.get(), 700)
            << "Got ProductModulesUpdateLock: " << (acquired_ ? "yes" : "no") << ", " << this;
    }
    ~ProductModulesUpdateLock() override {
        // After an explicit Unlock or a failed try there is nothing to release, and an extra
        // ReleaseHold would upset the lock's count.
        if (acquired_) std::ignore = Unlock();
    }

    bool IsNotAcquired() override { return !acquired_; }
    result_t Unlock() override {
        const result_t result = lock_->ReleaseHold();
        TUVA_TRACE(tracer_.get(), 700) << "Released ProductModulesUpdateLock" << this;
        acquired_ = false;
        return result;
    }

private:
    const InterfacePtr<tuva::ITracer> tracer_;
    InterfacePtr<tuva::IProductModulesLock> lock_;
    std::atomic<bool> acquired_ = false;
};

class ProductModulesUpdateLocker final
    : public Logic<ProductModulesUpdateLocker, Serves<IProductModulesUpdateLocker>> {
public:
    static constexpr tuva::ClassId kClassId{0xAFC5B93F};
    static constexpr char kName[] = "ProductModulesUpdateLocker";
    using Logic::Logic;

    result_t Lock(InterfacePtr<IProductModulesUpdateLock>& lock) override {
        // If waiting fails, the constructor throws before the assignment, so `lock` keeps its
        // former value.
        return Guarded([&] { lock = Make(ProductModulesUpdateLock::Mode::Wait); });
    }
    result_t TryLock(InterfacePtr<IProductModulesUpdateLock>& lock) override {
        return Guarded([&] {
            auto tried = Make(ProductModulesUpdateLock::Mode::Try);
            // `tried` is destroyed here without releasing anything, and the caller's `lock` stays
            // untouched.
            if (tried->IsNotAcquired()) return tuva::sFalse;
            lock = std::move(tried);
            return tuva::sOk;
        });
    }

private:
    InterfacePtr<IProductModulesUpdateLock> Make(ProductModulesUpdateLock::Mode mode) {
        return tuva::Make<ProductModulesUpdateLock>(*context().locator, InterfacePtr(tracer()), mode);
    }
};

}  // namespace

// A const object at namespace scope has internal linkage by default; extern makes it visible to
// the package's list of logics.
extern const LogicRegistryRecord kProductModulesUpdateLocker =
    LogicRegistryRecord::Of<ProductModulesUpdateLocker>();

}  // namespace bl::updatable_ui
