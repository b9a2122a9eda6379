#include "testing/product/product_test.h"

namespace host {
namespace {

using LifecycleTest = ProductTest;

TEST_F(LifecycleTest, CompletesTheDelayedStartupAtEachStart) {
    Start();
    EXPECT_THAT(Run("status"), HasSubstr("Product:  Norvane VPN 21.26.1.404 (vesp)\nState:    started\n"));
    Restart();
    Stop();

    const std::string traces = Traces();
    for (const char* step :
         {"Ready for delayed start", "Delayed startup started", "All delayed tasks have been started"}) {
        int count = 0;
        for (auto at = traces.find(step); at != traces.npos; at = traces.find(step, at + 1)) ++count;
        EXPECT_EQ(count, 2) << step;
    }
    EXPECT_THAT(traces, Not(HasSubstr("Failed to start delayed")));
}

}  // namespace
}  // namespace host
