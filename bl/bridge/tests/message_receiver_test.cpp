#include "bridge_fixture.h"
#include "ostrel/records/request.h"

namespace bl::bridge {
namespace {

using namespace ost;
using ost::error_t;
using testing::ElementsAre;

constexpr MessageClass kFirst{71}, kSecond{72};

class MessageReceiverTest : public BridgeTest {
protected:
    error_t Send(MessageClass messageClass, std::uint32_t id, MessageData data = {}) {
        return framework.taskManager().SendMessage(messageClass, MessageId{id}, nullptr, data);
    }

    const tuva::InterfacePtr<IOstrelTmFacade> client = Client();
    const tuva::InterfacePtr<FakeHandler> handler = tuva::Make<FakeHandler>(),
                                          other = tuva::Make<FakeHandler>();
};

TEST_F(MessageReceiverTest, LetsHandlersDecideAndChangeTheRecord) {
    cProfile sent, changed;
    changed.name = u"changed";
    handler->answer = ToBlob(changed);
    handler->decides = true;
    EXPECT_EQ(client->RegisterTmMessageHandler(false, kFirst, handler.get()), tuva::sOk);
    EXPECT_EQ(client->RegisterTmMessageHandler(true, kSecond, handler.get()), tuva::sOk);
    EXPECT_EQ(Send(kFirst, 1, &sent), sDecided);
    EXPECT_EQ(sent.name, u"changed");
    EXPECT_EQ(Send(kSecond, 2), sOk) << "registered with processOnly, so it can't decide";

    for (const Blob& useless : {Blob(5, 0xFF), ToBlob(cCfg())}) {
        handler->answer = useless;
        EXPECT_EQ(Send(kFirst, 3, &sent), sDecided);
        EXPECT_EQ(sent.name, u"changed");
    }
    handler->result = tuva::eAlreadyExists;
    EXPECT_EQ(Send(kFirst, 4), eAlreadyExists);
    EXPECT_THAT(handler->heard, ElementsAre(1, 2, 3, 3, 4));
}

TEST_F(MessageReceiverTest, AllowsOneHandlerForEachClass) {
    const TmMessageSubscription kBoth[] = {{false, kSecond}, {false, kFirst}};
    EXPECT_EQ(client->RegisterTmMessageHandler(false, kFirst, handler.get()), tuva::sOk);
    EXPECT_EQ(client->RegisterTmMessageHandler(false, kFirst, other.get()), tuva::eAlreadyExists);
    EXPECT_EQ(client->RegisterTmMessageHandlers(kBoth, other.get()), tuva::eAlreadyExists);
    EXPECT_EQ(Send(kSecond, 1), sOk);
    EXPECT_EQ(client->UnregisterMessageHandler(kFirst, other.get()), tuva::eNotFound);
    EXPECT_EQ(client->UnregisterTmMessageHandlers(kBoth, handler.get()), tuva::eNotFound);
    EXPECT_EQ(Send(kFirst, 2), sOk);
    EXPECT_EQ(client->UnregisterMessageHandler(kFirst, handler.get()), tuva::sOk);
    EXPECT_EQ(client->RegisterTmMessageHandlers(kBoth, other.get()), tuva::sOk);
    EXPECT_EQ(Send(kFirst, 3), sOk);
    EXPECT_EQ(client->UnregisterTmMessageHandlers(kBoth, other.get()), tuva::sOk);
    EXPECT_EQ(Send(kFirst, 4), sOk);
    EXPECT_THAT(handler->heard, ElementsAre(2));
    EXPECT_THAT(other->heard, ElementsAre(3));
}

TEST_F(MessageReceiverTest, RejectsUnknownObjectsAndNullHandlers) {
    int anything = 0;
    auto* const object = reinterpret_cast<Object*>(&anything);
    std::uint32_t value;
    EXPECT_EQ(client->RegisterMessageHandlerFor(false, kFirst, object, 0, handler.get()),
              tuva::eInvalidArgument);
    EXPECT_EQ(client->RegisterTmMessageHandler(false, kFirst, nullptr), tuva::eInvalidArgument);
    EXPECT_EQ(client->GetObjectProperty(object, 0, value), tuva::eInvalidArgument);
    EXPECT_EQ(client->GetObjectProperty(nullptr, 0, value), tuva::eInvalidArgument);

    ObjectPtr source;
    EXPECT_EQ(framework.root().CreateObject(kPlainReceiverClass, source), sOk);
    EXPECT_EQ(source->CompleteCreation(), sOk);
    EXPECT_EQ(client->RegisterMessageHandlerFor(false, kFirst, source.get(), 0, handler.get()), tuva::sOk);
    EXPECT_EQ(source->SendMessage(kFirst, MessageId{5}), sOk);
    EXPECT_THAT(handler->heard, ElementsAre(5));
    EXPECT_EQ(client->GetObjectProperty(source.get(), 0, value), tuva::sOk);
    EXPECT_NE(value, 0);
}

TEST_F(MessageReceiverTest, DeliversNoMessagesAfterTheReleaseMessage) {
    EXPECT_EQ(client->RegisterTmMessageHandler(false, MessageClass::Core, handler.get()), tuva::sOk);
    EXPECT_EQ(client->RegisterTmMessageHandler(false, kFirst, handler.get()), tuva::sOk);
    const auto release = static_cast<std::uint32_t>(kRelease);
    EXPECT_EQ(Send(MessageClass::Core, 1), sOk);
    EXPECT_EQ(Send(MessageClass::Core, release), sOk);
    EXPECT_EQ(Send(MessageClass::Core, 2), sOk);
    EXPECT_EQ(Send(kFirst, 3), sOk);
    EXPECT_THAT(handler->heard, ElementsAre(1, release));
}

TEST_F(MessageReceiverTest, LetsHandlersReleaseTheirClient) {
    tuva::InterfacePtr<IOstrelMessageReceiver> receiver;
    const auto receivers = factory.As<IOstrelMessageReceiverFactory>();
    ASSERT_EQ(receivers->CreateMessageReceiver(receiver), tuva::sOk);
    EXPECT_EQ(receiver->RegisterTmMessageHandler(true, kFirst, handler.get()), tuva::sOk);
    handler->action = [&] { receiver.reset(); };
    EXPECT_EQ(Send(kFirst, 1), sOk);
    EXPECT_EQ(Send(kFirst, 2), sOk);
    EXPECT_THAT(handler->heard, ElementsAre(1));
}

}  // namespace
}  // namespace bl::bridge
