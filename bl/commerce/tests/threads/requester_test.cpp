/*
 * Checks that stopping the logics and delivering a response get along when they happen on
 * different threads. A server thread answers through the simulated client while the test thread
 * releases the provider and restarts.
 */
#include <thread>

#include "commerce_test.h"

namespace bl::commerce {
namespace {

struct RequesterTest : CommerceTest {
    void Ask() {
        // Gets a new provider, since each round has released the one before.
        provider = Get<IProductCatalogProvider>();
        ASSERT_EQ(provider->RequestCatalog(heard.get(), handle), tuva::sOk);
    }

    // Never served from the cache.
    const tolk::RestResponse response{200,
                                      {{"ETag", "v1"}, {"Cache-Control", "max-age=0"}},
                                      R"({"acquisition": {"saleitems_schedule": [{}]}})"};
    InterfacePtr<IProductCatalogProvider> provider;
    const InterfacePtr<Heard<ProductCatalog>> heard = tuva::Make<Heard<ProductCatalog>>();
};

TEST_F(RequesterTest, CallsNoCallbackAfterTheStop) {
    Ask();
    provider.reset();
    Restart();
    // The client still holds the callback of the stopped provider, so this late answer reaches an
    // object without a listener to call.
    rest.Answer(response);
    EXPECT_THAT(heard->results, testing::IsEmpty());

    // Repeated because the threads race. Either side may win, so up to one result is fine by the
    // time `Restart` returns; after that none may follow.
    for (int round = 0; round < 20; ++round) {
        Ask();
        std::jthread server([&] { rest.Answer(response); });
        provider.reset();
        Restart();
        EXPECT_LE(heard->Take().size(), 1u);
        // The last check counts only once the server thread has finished.
        server.join();
        EXPECT_THAT(heard->results, testing::IsEmpty());
    }
    // The pair leaves the count as it was and returns it: 1 means that no one but the test still
    // holds the listener.
    heard->AddRef();
    EXPECT_EQ(heard->Release(), 1u);
}

TEST_F(RequesterTest, AllowsACallbackToReleaseTheLogic) {
    Ask();
    // Stops the logic from within its own delivery. If the stop waited for that delivery to end,
    // it would wait for itself and the test would hang.
    heard->then = [&] { provider.reset(), Restart(); };
    std::jthread([&] { rest.Answer(response); }).join();
    EXPECT_THAT(heard->results, testing::ElementsAre(tuva::sOk));
}

}  // namespace
}  // namespace bl::commerce
