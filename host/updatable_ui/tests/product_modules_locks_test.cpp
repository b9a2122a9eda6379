#include "host/updatable_ui/product_modules_locks.h"

#include <thread>

#include "testing/product/product_test.h"

namespace host {
namespace {

using tuva::sFalse;
using tuva::sOk;

struct ProductModulesLocksTest : ProductTest {
    tuva::InterfacePtr<tuva::IProductModulesLock> Open(std::u16string_view product = u"VESP") {
        tuva::InterfacePtr<tuva::IProductModulesLock> lock;
        tuva::Check(Get<tuva::IProductModulesLockProvider>()->GetLock(product, lock));
        return lock;
    }
};

TEST_F(ProductModulesLocksTest, LocksEachProductForOneHolder) {
    auto first = Open();
    const auto second = Open();
    EXPECT_EQ(first->ReleaseHold(), tuva::eInvalidState);
    EXPECT_EQ(first->TryAcquire(1), sOk);
    EXPECT_EQ(second->TryAcquire(1), sFalse);
    EXPECT_EQ(Open(u"Hux")->TryAcquire(1), sOk);
    std::thread waiting([&] { EXPECT_EQ(second->Acquire(), sOk); });
    first.reset();
    waiting.join();
    EXPECT_EQ(Open()->TryAcquire(1), sFalse);
}

TEST_F(ProductModulesLocksTest, CancelsWaitingWhenTheHostStops) {
    const auto first = Open(), second = Open();
    EXPECT_EQ(first->Acquire(), sOk);
    std::thread waiting([&] { EXPECT_EQ(second->Acquire(), tuva::eOperationCancelled); });
    host().Get<ProductModulesLocks>().Close();
    waiting.join();
    EXPECT_EQ(second->ReleaseHold(), tuva::eInvalidState);
}

}  // namespace
}  // namespace host
