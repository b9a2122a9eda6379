#include "bl/portal/xmpp.h"

#include <thread>

#include "bl/portal/messages.h"
#include "portal_fixture.h"
#include "winapi/machine/system.h"

namespace bl::portal {

extern const LogicRegistryRecord kXmppClient;

namespace {

using enum ConnectionStatus;
using enum XmppWaitStrategy;
using tuva::any_struct_t;
using Events = IXmppTransportEvents;

constexpr char kBot[] = "bot@portal.example";

any_struct_t Numbered(std::uint64_t number) {
    return any_struct_t(NewDeviceMessage{.deviceId = number});
}

struct Transport final : tuva::Implements<IXmppTransport, tolk::facade::IDeviceInfoProvider> {
    struct Sent {
        std::uint64_t number() const { return tuva::Cast<NewDeviceMessage>(message).deviceId; }
        any_struct_t message;
        XmppChannelOptions options;
        std::string id;
    };
    result_t Send(tuva::anydescrptr_t message, const XmppChannelOptions& options,
                  std::string_view id) override {
        std::scoped_lock lock(mutex);
        sent.push_back({any_struct_t(message), options, std::string(id)});
        return result;
    }
    result_t Cancel(std::string_view id) override { return cancelled.emplace_back(id), tuva::sOk; }
    result_t GetDeviceInfo(tolk::facade::DeviceInfo& info) override { return info = device, deviceResult; }

    std::mutex mutex;
    std::vector<Sent> sent;
    std::vector<std::string> cancelled;
    result_t result = tuva::sOk, deviceResult = tuva::sOk;
    tolk::facade::DeviceInfo device{.deviceType = 5, .osKind = 13};
};

struct Waiter final : tuva::Implements<IXmppAckHandler, IXmppReplyHandler> {
    IXmppResultHandler* ForResult() { return static_cast<IXmppAckHandler*>(this); }
    result_t OnResult(result_t result) override { return Note(tuva::GetResultCodeText(result)); }
    result_t OnAck() override { return Note("ack"); }
    result_t OnReply(const any_struct_t& reply) override {
        return Note("reply " + std::to_string(tuva::Cast<NewDeviceMessage>(reply).deviceId));
    }
    result_t Note(std::string_view event) {
        heard += event;
        if (then) then();
        return tuva::sOk;
    }
    std::string heard;
    std::function<void()> then;
};

struct Handler final : tuva::Implements<IXmppMessageHandler> {
    result_t OnXmppMessage(const any_struct_t&, IXmppResponder* given) override {
        ++calls;
        return action ? action(*given) : (responder = InterfacePtr(given), tuva::sFalse);
    }
    std::function<result_t(IXmppResponder&)> action;
    InterfacePtr<IXmppResponder> responder;
    std::atomic<int> calls = 0;
};

// There is no transport before Begin.
struct XmppTest : PortalTest {
    XmppTest() {
        environment->Set(u"ProductVersion", u"21.26");
        Put<tolk::facade::IDeviceInfoProvider>(transport);
        PutEvents<Events>();
        Register(kXmppClient);
    }
    ~XmppTest() override { handler->responder.reset(); }

    void Begin() {
        Put<IXmppTransport>(transport);
        client->status = Connected;
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
    }
    InterfacePtr<IXmppChannel> Channel() {
        InterfacePtr<IXmppChannel> channel;
        tuva::Check(Get<IXmppChannelFactory>()->CreateChannel({.jid = kBot, .number = 7}, channel));
        return channel;
    }
    const std::vector<Transport::Sent>& Sent() { return Settle(), transport->sent; }
    any_struct_t Stamped(const auto& message) {
        tuva::Check(Channel()->Send(any_struct_t(message), nullptr));
        return Sent().back().message;
    }
    // Returns the logic's answer to the transport.
    result_t Request(const any_struct_t& message = Numbered(1)) {
        return dynamic_cast<Events&>(*Get<IXmppClient>()).OnMessage("request", kBot, message);
    }
    void Handle() { tuva::Check(Get<IXmppClient>()->RegisterMessageHandler(kType, handler.get())); }

    static constexpr tuva::SerId kType = NewDeviceMessage::kSerId;
    const InterfacePtr<Transport> transport = Make<Transport>();
    const InterfacePtr<Handler> handler = Make<Handler>();
    const InterfacePtr<Waiter> result = Make<Waiter>(), ack = Make<Waiter>(), reply = Make<Waiter>();
};

// --- Channels -----------------------------------------------------------------------------------------

TEST_F(XmppTest, SendsMessagesInOrderWhenConnected) {
    const auto channel = Channel();
    Become(Connected);
    for (int i = 0; i < 10'000; ++i) tuva::Check(channel->Send(Numbered(i), result->ForResult()));
    EXPECT_THAT(Sent(), IsEmpty());
    Begin();

    ASSERT_EQ(Sent().size(), 10'000);
    for (std::uint64_t i = 0; const auto& sent : Sent()) {
        ASSERT_EQ(sent.number(), i++);
        Fire(&Events::OnResult, sent.id, tuva::sOk);
    }
    EXPECT_THAT(Sent()[0].id, MatchesRegex("NewDeviceMessage_[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"));
    EXPECT_EQ((result->AddRef(), result->Release()), 1);
}

TEST_F(XmppTest, AcceptsOnlyTheFirstAnswerToAMessage) {
    Begin();
    const auto channel = Channel();
    EXPECT_EQ(channel->Send({}, nullptr), tuva::eInvalidArgument);
    tuva::Check(channel->Send(Numbered(0), result->ForResult()));
    tuva::Check(channel->SendAndWaitAck(Numbered(1), ack.get(), nullptr));
    tuva::Check(channel->SendAndWaitReply(Numbered(2), reply.get(), nullptr));
    tuva::Check(channel->SendAndWaitReply(Numbered(3), reply.get(), nullptr));
    const auto sent = Sent();
    EXPECT_EQ(sent[1].options, (XmppChannelOptions{.jid = kBot, .waitStrategy = WaitAck, .number = 7}));

    Fire(&Events::OnResult, sent[0].id, tuva::eNotFound);
    Fire(&Events::OnAck, sent[1].id);
    Fire(&Events::OnMessage, sent[2].id, "eve@portal.example", Numbered(666));
    Fire(&Events::OnMessage, sent[2].id, kBot, Numbered(20));
    Fire(&Events::OnAck, sent[3].id);
    for (const auto& late : sent) {
        Fire(&Events::OnMessage, late.id, kBot, Numbered(30));
        Fire(&Events::OnResult, late.id, tuva::sOk);
    }
    EXPECT_EQ(std::tie(result->heard, ack->heard, reply->heard), std::tuple("Not found", "ack", "reply 20"));
}

TEST_F(XmppTest, CancelsQueuedAndPendingMessages) {
    Begin();
    InterfacePtr<ICancelHandle> pending, queued;
    const auto channel = Channel();
    tuva::Check(channel->SendAndWaitAck(Numbered(1), ack.get(), &pending));
    Settle();
    Become(Registered);
    tuva::Check(channel->SendAndWaitReply(Numbered(2), reply.get(), &queued));
    for (const auto& handle : {pending, queued, queued}) EXPECT_EQ(handle->Cancel(), tuva::sOk);
    Become(Connected);

    ASSERT_EQ(Sent().size(), 1);
    EXPECT_THAT(transport->cancelled, ElementsAre(Sent()[0].id));
    EXPECT_EQ(std::tie(ack->heard, reply->heard), std::tuple("", "Operation cancelled"));
}

TEST_F(XmppTest, FailsMessagesUntilThereIsATransport) {
    const auto channel = Channel();
    tuva::Check(channel->Send(Numbered(1), result->ForResult()));
    Fire(&IStartupDelayedEvent::OnStartupDelayed);
    Become(Connected);
    Settle();
    EXPECT_EQ(std::exchange(result->heard, ""), "Interface not supported");
    Handle();
    EXPECT_EQ(Request(), tuva::eInterfaceNotSupported);
    EXPECT_EQ(handler->calls, 0);

    Put<IXmppTransport>(transport);
    transport->result = tuva::eNotReady;
    Become(Registered);
    Become(Connected);
    tuva::Check(channel->Send(Numbered(2), result->ForResult()));
    Fire(&Events::OnResult, Sent().at(0).id, tuva::sOk);
    EXPECT_EQ(result->heard, "Not ready");
}

struct Nested {
    std::uint8_t first = 1;
    std::optional<PortalMessage> absent;
    NewDeviceMessage inner;
    TUVA_RECORD(Nested, 0x7E570001, first, absent, inner)
};
struct Plain {
    std::uint8_t osCode = 99;
    tuva::string8_t productVersion;
    std::uint32_t deviceType = 99;
    tuva::DateTime time;
    TUVA_RECORD(Plain, 0x7E570002, osCode, productVersion, deviceType, time)
};

TEST_F(XmppTest, AddsSenderInformationToMessages) {
    Begin();
    machine.clock().SetZone({.Bias = -120});
    const tuva::DateTime before = tuva::DateTime::Now();
    const PortalMessage block = tuva::Cast<Nested>(Stamped(Nested())).inner.common;
    EXPECT_EQ(std::tie(block.productVersion, block.osCode, block.deviceType, block.utcOffset),
              std::tuple("21.26", 13, 5, 72'000'000'000));
    EXPECT_GE(block.time, before);

    transport->device = {.deviceType = 6, .osKind = 14};
    const Plain plain = tuva::Cast<Plain>(Stamped(Plain()));
    EXPECT_EQ(std::tie(plain.osCode, plain.productVersion, plain.deviceType, plain.time),
              std::tuple(99, "21.26", 0, tuva::DateTime()));
    EXPECT_EQ(tuva::Cast<PortalMessage>(Stamped(PortalMessage{.osCode = 3})).osCode, 0);
    transport->deviceResult = tuva::eNotReady;
    EXPECT_EQ(tuva::Cast<PortalMessage>(Stamped(PortalMessage{.osCode = 3})).osCode, 3);
}

TEST_F(XmppTest, AllowsHandlersToReleaseTheirChannel) {
    Begin();
    for (const result_t sending : {tuva::sOk, tuva::eNotReady}) {
        transport->result = sending;
        Become(Registered);
        auto channel = Channel();
        reply->then = [&] { channel.reset(); };
        tuva::Check(channel->SendAndWaitReply(Numbered(1), reply.get(), nullptr));
        Become(Connected);
        Fire(&Events::OnMessage, Sent().back().id, kBot, Numbered(2));
        EXPECT_EQ(channel, nullptr);
    }
    EXPECT_EQ(reply->heard, "reply 2Not ready");
}

TEST_F(XmppTest, NoticesConnectionsWhileCreatingAChannel) {
    Begin();
    for (std::size_t round = 1; round <= 100; ++round) {
        Become(Registered);
        std::jthread connecting([&] { Become(Connected); });
        const auto channel = Channel();
        tuva::Check(channel->Send(Numbered(round), nullptr));
        connecting.join();
        ASSERT_EQ(Sent().size(), round);
    }
}

// --- Requests -----------------------------------------------------------------------------------------

TEST_F(XmppTest, PassesRequestsToTheLastHandlerOfTheirType) {
    Begin();
    const auto logic = Get<IXmppClient>();
    const auto replaced = Make<Handler>();
    EXPECT_EQ(Request(), tuva::sOk);
    tuva::Check(logic->RegisterMessageHandler(kType, replaced.get()));
    Handle();
    EXPECT_EQ(Request(), tuva::sFalse);
    EXPECT_EQ(Request({}), tuva::sOk);
    tuva::Check(logic->RegisterMessageHandler({}, handler.get()));
    stopping = true;
    EXPECT_EQ(Request(), tuva::eOperationCancelled);
    stopping = false;

    handler->action = [&](IXmppResponder&) { return logic->UnregisterMessageHandler(handler.get()); };
    EXPECT_EQ(Request({}), tuva::sOk);
    EXPECT_EQ(logic->UnregisterMessageHandler(kType), tuva::eNotFound);
    EXPECT_EQ(logic->UnregisterMessageHandler(replaced.get()), tuva::eNotFound);
    EXPECT_EQ(handler->calls, 2);
    EXPECT_THAT(Sent(), IsEmpty());
}

TEST_F(XmppTest, SendsOnlyTheLastReplyWhenConnected) {
    Begin();
    Handle();
    std::ignore = Request();
    Become(Connecting);
    EXPECT_EQ(handler->responder->Reply(Numbered(1)), tuva::sOk);
    EXPECT_EQ(handler->responder->Reply(Numbered(2)), tuva::sOk);
    EXPECT_THAT(Sent(), IsEmpty());

    transport->result = tuva::eNotReady;
    Become(Connected);
    Settle();
    EXPECT_EQ(handler->responder->Reply(Numbered(3)), tuva::eAlreadyDone);
    ASSERT_EQ(Sent().size(), 1);
    const auto& sent = Sent()[0];
    EXPECT_EQ(std::tuple(sent.number(), sent.id, sent.options),
              std::tuple(2, "request", XmppChannelOptions{.jid = kBot}));
    EXPECT_EQ(tuva::Cast<NewDeviceMessage>(sent.message).common.productVersion, "21.26");
}

TEST_F(XmppTest, ReleasesObjectsSafelyDuringDeliveries) {
    Begin();
    Channel();
    Settle();
    const std::uint32_t before = tuva::ModuleObject::Count();
    handler->action = [](IXmppResponder& responder) { return responder.Reply(Numbered(0)); };
    Handle();
    const auto repeat = [](auto action) {
        return std::jthread([action](std::stop_token stop) {
            while (!stop.stop_requested()) action(), std::this_thread::yield();
        });
    };
    const auto answer = [&] {
        std::unique_lock lock(transport->mutex);
        const auto sent = std::exchange(transport->sent, {});
        lock.unlock();
        for (const auto& one : sent) Fire(&Events::OnMessage, one.id, kBot, any_struct_t(Plain()));
        Fire(&Events::OnAck, "unknown");
    };
    {
        const std::jthread threads[] = {repeat(answer), repeat(answer),
                                        repeat([&] { Become(Registered), Become(Connected); })};
        for (int round = 0; round < 50; ++round) {
            Fire(&Events::OnMessage, "request", kBot, Numbered(round));
            struct Releaser final : tuva::Implements<IXmppReplyHandler> {
                result_t OnResult(result_t) override { return tuva::sOk; }
                result_t OnReply(const any_struct_t&) override { return channel.reset(), tuva::sOk; }
                InterfacePtr<IXmppChannel> channel;
            };
            const auto channel = Channel();
            const auto releaser = Make<Releaser>();
            if (round % 2) releaser->channel = channel;
            tuva::Check(channel->SendAndWaitReply(Numbered(round), releaser.get(), nullptr));
        }
        while (tuva::ModuleObject::Count() > before) std::this_thread::yield();
        Stop();
    }
    EXPECT_EQ(handler->calls, 50);
}

}  // namespace
}  // namespace bl::portal
