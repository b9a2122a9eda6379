/*
 * Checks that suspensions are counted and that the client is told only when the first one begins
 * and the last one ends. Client records the flags it gets, where false stands for suspended.
 */
#include "bl/notifications/task_saving.h"
#include "testing/logic_test.h"
#include "tuva/host/reputation_network.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kZephExecutionMode;

namespace {

using product_platform::IZephExecutionMode;

struct Client final : tuva::Implements<tuva::IZephStatusProvider> {
    tuva::result_t Subscribe(tuva::IObject*) override { return tuva::eNotImplemented; }
    tuva::result_t Unsubscribe(tuva::IObject*) override { return tuva::eNotImplemented; }
    tuva::result_t SetBackgroundActivity(bool allowed) override {
        calls.push_back(allowed);
        return tuva::sOk;
    }
    std::vector<bool> calls;
};

struct ZephExecutionModeTest : vesp::LogicTest {
    ZephExecutionModeTest() { Register(kZephExecutionMode); }
};

TEST_F(ZephExecutionModeTest, SuspendsTheClientUntilEveryCallerResumes) {
    const auto client = tuva::Make<Client>();
    Put<tuva::IZephStatusProvider>(client);
    const auto mode = Get<IZephExecutionMode>();

    // A resume with nothing suspended succeeds but doesn't reach the client, as the calls checked
    // below show.
    EXPECT_EQ(mode->Resume(), tuva::sOk);  // not suspended yet
    EXPECT_EQ(mode->Suspend(), tuva::sOk);
    EXPECT_EQ(mode->Suspend(), tuva::sOk);
    EXPECT_EQ(mode->Resume(), tuva::sOk);
    // Two suspensions and one resume leave one open, so the client has got just the first call.
    EXPECT_EQ(client->calls, std::vector{false});
    EXPECT_EQ(mode->Resume(), tuva::sOk);
    EXPECT_EQ(client->calls, (std::vector{false, true}));
}

TEST_F(ZephExecutionModeTest, CountsSuspensionsEvenWithoutAClient) {
    const auto mode = Get<IZephExecutionMode>();
    // The call reports the missing client but still counts: the resume below then passes true on
    // to the new client.
    EXPECT_EQ(mode->Suspend(), tuva::eInterfaceNotSupported);
    const auto client = tuva::Make<Client>();
    Put<tuva::IZephStatusProvider>(client);
    EXPECT_EQ(mode->Resume(), tuva::sOk);
    EXPECT_EQ(client->calls, std::vector{true});
}

}  // namespace
}  // namespace bl::notifications
