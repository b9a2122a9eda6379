#include "bl/core/lifecycle.h"

#include "testing/product/product_test.h"

namespace host {
namespace {

using LifecycleTest = ProductTest;

TEST_F(LifecycleTest, TheProductStartsWithItsDelayedPartAndSaysWhatItIs) {
    Start();
    EXPECT_THAT(Run("status"), HasSubstr("Product:  Norvane VPN 21.26.1.404 (vesp)\nState:    started\n"));

    EXPECT_EQ(Get<product_platform::IStartDelayedTasksEvent>()->OnStartDelayedTasks(), tuva::sOk);
    Settle();
    Stop();
    EXPECT_THAT(Traces(), HasSubstr("All delayed tasks have been started"));
    EXPECT_THAT(Traces(), Not(HasSubstr("Failed to start delayed")));
}

}  // namespace
}  // namespace host
