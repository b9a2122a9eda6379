/*
 * Checks which handlers a dispatcher calls for a message, in which order, and how it combines
 * their answers. Handlers leave one letter each in `heard`, so a text such as "ab" shows who was
 * called and when. A handler lasts as long as its connection, but the end of its optional owner
 * can silence it sooner, and after Stop handlers are no longer called.
 */
#include "bl/core/message_dispatcher.h"

#include <gmock/gmock.h>

#include <future>

#include "framework.h"

namespace product_platform {
namespace {

using Mode = MessageDispatcher::Mode;
using Target = MessageDispatcher::Target;
constexpr ost::MessageClass kClass = ost::MessageClass::Network;

struct MessageDispatcherTest : testing::Test, WithFramework {
    // The handler records its name and returns `answer`, or throws for eUnexpected.
    MessageDispatcher::Connection Add(char name, Mode mode, ost::error_t answer = ost::sOk,
                                      Target where = Target::Object,
                                      const MessageDispatcher::Owner& owner = {}) {
        return dispatcher.RegisterHandler(
            mode, where, kClass,
            [=, this](const ost::Message&) {
                heard += name;
                // In Deciding mode the exception comes back as an error code: bad_alloc gives
                // eOutOfMemory in the table below.
                if (answer == ost::eUnexpected) throw std::bad_alloc();
                return answer;
            },
            owner);
    }
    ost::error_t Send(ost::Object& on) {
        // Starts afresh, so `heard` covers this one message.
        heard.clear();
        return on.SendMessage(kClass, ost::MessageId{1});
    }

    MessageDispatcher dispatcher{root, framework.taskManager()};
    std::string heard;
};

TEST_F(MessageDispatcherTest, HandlesResultsAccordingToTheMode) {
    // Deciding handlers are asked until one decides or fails, and its answer becomes the result.
    // Listening handlers can't end the round: the second is still called and the result is sOk,
    // whatever the first answers or throws.
    const struct {
        Mode mode;
        ost::error_t answer, result;
        const char* heard;
    } cases[] = {
        {Mode::Deciding, ost::sOk, ost::sOk, "ab"},
        {Mode::Deciding, ost::sDecided, ost::sDecided, "a"},
        {Mode::Deciding, ost::eNotReady, ost::eNotReady, "a"},
        {Mode::Deciding, ost::eUnexpected, ost::error_t{Code(tuva::eOutOfMemory)}, "a"},
        {Mode::Listening, ost::sDecided, ost::sOk, "ab"},
        {Mode::Listening, ost::eUnexpected, ost::sOk, "ab"},
    };
    for (const auto& each : cases) {
        // Both connections end with the loop body, so each case starts without the handlers of the
        // previous one.
        const auto first = Add('a', each.mode, each.answer), second = Add('b', each.mode);
        EXPECT_EQ(Send(root), each.result);
        EXPECT_EQ(heard, each.heard);
    }
}

TEST_F(MessageDispatcherTest, CallsHandlersOnlyForTheirTarget) {
    const auto onRoot = Add('r', Mode::Listening),
               onTasks = Add('t', Mode::Listening, ost::sOk, Target::TaskManager),
               onBoth = Add('b', Mode::Listening, ost::sOk, Target::Both);
    std::ignore = Send(root);
    EXPECT_EQ(heard, "rb");
    std::ignore = Send(framework.taskManager());  // also delivered to its parent
    // Two rounds: "tb" for the task manager, then "rb" for the root, so the handler for both
    // targets is called twice.
    EXPECT_EQ(heard, "tbrb");
    EXPECT_THROW(Add('x', Mode::Listening, ost::sOk, Target{3}), tuva::Exception);
}

TEST_F(MessageDispatcherTest, RemovesHandlersWithTheirOwnerOrConnection) {
    auto owner = std::make_shared<int>();
    const auto owned = Add('o', Mode::Listening, ost::sOk, Target::Object, owner);
    // The connection is still held, so the end of the owner alone silences 'o'.
    owner.reset();
    auto first = Add('a', Mode::Listening), second = Add('b', Mode::Listening);
    first.reset();
    std::ignore = Send(root);
    EXPECT_EQ(heard, "b");
    second.reset();
    EXPECT_EQ(Send(root), ost::sOk);
    EXPECT_EQ(heard, "");
}

TEST_F(MessageDispatcherTest, WaitsForRunningDeliveriesWhenStopping) {
    std::promise<void> entered, leave;
    const auto slow =
        dispatcher.RegisterHandler(Mode::Listening, Target::Object, kClass, [&](const ost::Message&) {
            entered.set_value();
            leave.get_future().wait();
            return ost::sOk;
        });
    // The launch policy forces a separate thread. A deferred call would start only when waited
    // for, and the test would hang on `entered`.
    const auto sending = std::async(std::launch::async, [&] { return Send(root); });
    entered.get_future().wait();
    const auto stopping = std::async(std::launch::async, [&] { dispatcher.Stop(); });
    EXPECT_EQ(stopping.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    // Has to come before the waits: Stop returns only after the handler, and the handler waits for
    // this promise.
    leave.set_value();
    stopping.wait();
    sending.wait();

    const auto late = Add('a', Mode::Deciding, ost::sDecided);
    EXPECT_EQ(Send(root), ost::sOk);
    EXPECT_EQ(heard, "");
}

}  // namespace
}  // namespace product_platform
