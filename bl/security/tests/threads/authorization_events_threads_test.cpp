/*
 * Exercises the relay that passes authorization events on to subscribed sinks. Events go in
 * through one interface of the relay and sinks are managed through another. The tests cover the
 * order of calls, a sink that unsubscribes during its own call, and an unsubscription that waits
 * for a running call.
 */
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "bl/core/package.h"
#include "bl/security/authorization_events.h"
#include "tuva/testing.h"

namespace bl::security {

extern const product_platform::ServiceObject kAuthorizationEventsRelay;

namespace {

using namespace huxwend_common;
using tuva::result_t;

struct Sink final : tuva::Implements<IAuthorizationEventSink> {
    result_t OnAuthorizationEvent(const AuthorizationEvent& event) override {
        // The error must not reach the reporter or keep the next sink from being called.
        return onEvent(event), tuva::eAccessDenied;
    }
    std::function<void(const AuthorizationEvent&)> onEvent;
};

struct AuthorizationEventsThreads : testing::Test {
    const tuva::InterfacePtr<IAuthorizationEventSink> relay =
        kAuthorizationEventsRelay.create(*tuva::Make<tuva::testing::Locator>()).As<IAuthorizationEventSink>();
    const tuva::InterfacePtr<IAuthorizationEventSubscription> subscription =
        relay.As<IAuthorizationEventSubscription>();
    const tuva::InterfacePtr<Sink> first = tuva::Make<Sink>(), second = tuva::Make<Sink>();
    const AuthorizationEvent event{u"User"};
};

TEST_F(AuthorizationEventsThreads, NotifiesSinksInOrderUntilTheyUnsubscribe) {
    std::string heard;
    first->onEvent = [&](auto&) {
        // Here the sink's own call is still running, so unsubscribing gives sFalse instead of sOk.
        // The first event adds "1" and "2", the second just "2", which makes "122".
        heard += subscription->Unsubscribe(first.get()) == tuva::sFalse ? "1" : "?";
    };
    // Comparing addresses shows that the sink gets the reporter's event itself and not a copy.
    second->onEvent = [&](auto& passed) { heard += &passed == &event ? "2" : "?"; };
    for (const auto& sink : {first, second}) EXPECT_EQ(subscription->Subscribe(sink.get()), tuva::sOk);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(relay->OnAuthorizationEvent(event), tuva::sOk);
    EXPECT_EQ(heard, "122");
    EXPECT_EQ(subscription->Unsubscribe(first.get()), tuva::eNotFound);
    EXPECT_EQ(subscription->Unsubscribe(second.get()), tuva::sOk);
}

TEST_F(AuthorizationEventsThreads, WaitsForTheCurrentCallWhenUnsubscribing) {
    std::latch inside(1);
    bool returned = false;
    first->onEvent = [&](auto&) {
        inside.count_down();
        // Yielding gives an unsubscription that fails to wait the time to return early, while
        // returned is still false.
        for (int i = 0; i < 100; ++i) std::this_thread::yield();
        returned = true;
    };
    EXPECT_EQ(subscription->Subscribe(first.get()), tuva::sOk);
    const std::jthread reporter([&] { std::ignore = relay->OnAuthorizationEvent(event); });
    // Without this the sink could be removed before its call has begun, and there would be nothing
    // to wait for.
    inside.wait();
    EXPECT_EQ(subscription->UnsubscribeAndWait(first.get()), tuva::sOk);
    EXPECT_TRUE(returned);
}

}  // namespace
}  // namespace bl::security
