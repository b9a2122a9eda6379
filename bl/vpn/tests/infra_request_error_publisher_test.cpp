/*
 * Publishes request errors to two subscribers and checks what they and the trace receive. Both
 * listeners record the error and then throw, so the publisher has to contain one subscriber's
 * exception before it can go on to the next. The second half sets stopping and checks that nothing
 * more is delivered. Each look at what was heard comes after Settle().
 */
#include "bl/vpn/infra_errors.h"
#include "testing/logic_test.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kInfraRequestErrorPublisher;

namespace {

using testing::HasSubstr;

class Listener final : public tuva::Implements<vesp::IInfraRequestErrorPublisherEvents> {
public:
    tuva::result_t OnInfraRequestError(const vesp::ErrorInfo& error) override {
        heard.push_back(error);
        // Thrown after the error is recorded, so a listener that failed can be told from one that
        // was skipped.
        throw std::runtime_error("no reason to keep it from others");
    }
    std::vector<vesp::ErrorInfo> heard;
};

struct InfraRequestErrorPublisherTest : vesp::LogicTest {
    InfraRequestErrorPublisherTest() { Register(kInfraRequestErrorPublisher); }
};

TEST_F(InfraRequestErrorPublisherTest, NotifiesAllSubscribersUntilTheProductStops) {
    const auto first = tuva::Make<Listener>(), second = tuva::Make<Listener>();
    Subscribe<vesp::IInfraRequestErrorPublisherEvents>(first.get());
    Subscribe<vesp::IInfraRequestErrorPublisherEvents>(second.get());
    const auto publisher = Get<vesp::IInfraRequestErrorPublisher>();

    EXPECT_EQ(publisher->PublishError({vpn_client_facade::RequestKind::VpnConnection, 6, false, "xx_City"}),
              tuva::sOk);
    Settle();
    for (const auto& listener : {first, second}) {
        ASSERT_EQ(listener->heard.size(), 1u);
        EXPECT_EQ(listener->heard[0].param, "xx_City");
    }
    EXPECT_THAT(Traces(), HasSubstr("ErrorInfo:\n\t\tRequest: 9\n\t\tError: 0x00000006\n\t\t"
                                    "RetryScheduled: no\n\t\tParam: xx_City"));

    stopping = true;
    // The caller still gets sOk while the product stops, although the error is no longer
    // delivered.
    EXPECT_EQ(publisher->PublishError({}), tuva::sOk);
    Settle();
    EXPECT_EQ(first->heard.size(), 1u);
}

}  // namespace
}  // namespace bl::vpn
