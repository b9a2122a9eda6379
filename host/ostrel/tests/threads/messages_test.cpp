#include <gmock/gmock.h>

#include <thread>

#include "host/ostrel/ostrel.h"
#include "ostrel/trace.h"
#include "tuva/host/environment.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace host {
namespace {

using namespace ost;
using ost::error_t;
using testing::ElementsAre;

constexpr MessageClass kClass{77};

struct Receiver;
std::vector<Receiver*> heard;

// A module's receiver that does what the test tells it.
struct Receiver {
    explicit Receiver(ost::Root& root, error_t result = sOk) : answer(result) {
        EXPECT_EQ(root.CreateObject(kReceiverClass, object), sOk);
        EXPECT_EQ(object->SetProperty(PropertyId::Owner, static_cast<void*>(this)), sOk);
        EXPECT_EQ(object->SetProperty(PropertyId::MessageProcedure, &Receiver::Hear), sOk);
        EXPECT_EQ(object->CompleteCreation(), sOk);
    }
    static error_t Hear(Object& receiver, const Message& message) {
        void* owner = nullptr;
        EXPECT_EQ(GetProperty(receiver, PropertyId::Owner, owner), sOk);
        auto& self = *static_cast<Receiver*>(owner);
        heard.push_back(&self);
        const error_t answer = self.answer;
        if (self.action) self.action(message);
        return answer;
    }

    ObjectPtr object;
    error_t answer;
    std::function<void(const Message&)> action;
};

class MessagesTest : public testing::Test {
protected:
    MessagesTest() {
        heard.clear();
        EXPECT_EQ(root.RegisterClass({kReceiverClass, &CreateImplementation<ReceiverObject, 9>}), sOk);
    }

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::Locator> locator = tuva::Make<tuva::testing::Locator>();
    OstrelFramework framework{{.locator = locator.get()}};
    ost::Root& root = framework.root();
    ITaskManager& taskManager = framework.taskManager();
};

TEST_F(MessagesTest, SendsMessagesToDecidingReceiversFirst) {
    Receiver listener(root, eUnspecifiedError), decider(root), above(root), source(root);
    EXPECT_EQ(taskManager.Subscribe(kClass, false, *listener.object), sOk);
    EXPECT_EQ(taskManager.Subscribe(kClass, true, *decider.object), sOk);
    EXPECT_EQ(taskManager.Subscribe(kClass, true, *decider.object), eAlreadyExists);
    EXPECT_EQ(root.Subscribe(kClass, true, *above.object), sOk);

    EXPECT_EQ(taskManager.SendMessage(kClass, {}), sOk);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre(&decider, &listener, &above));
    EXPECT_EQ(source.object->SendMessage(kClass, {}), sOk);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre(&above)) << "other objects belong to the root";
    for (const error_t answer : {sDecided, eProhibited}) {
        decider.answer = answer;
        EXPECT_EQ(taskManager.SendMessage(kClass, {}), answer);
        EXPECT_THAT(std::exchange(heard, {}), ElementsAre(&decider));
    }
    EXPECT_EQ(taskManager.Unsubscribe(kClass, *decider.object), sOk);
    EXPECT_EQ(taskManager.Unsubscribe(kClass, *decider.object), eNotFound);

    root.DropMessageClass(kClass);
    EXPECT_EQ(taskManager.SendMessage(kClass, {}), sOk);
    EXPECT_THAT(heard, ElementsAre());
}

TEST_F(MessagesTest, AllowsReceiversToCloseDuringDelivery) {
    Receiver first(root), second(root), third(root);
    for (Receiver* each : {&first, &second, &third})
        EXPECT_EQ(root.Subscribe(kClass, false, *each->object), sOk);
    first.action = [&](const Message&) {
        second.object.reset();
        first.object.reset();
    };
    EXPECT_EQ(root.SendMessage(kClass, {}), sOk);
    EXPECT_THAT(std::exchange(heard, {}), ElementsAre(&first, &third));
    EXPECT_EQ(root.SendMessage(kClass, {}), sOk);
    EXPECT_THAT(heard, ElementsAre(&third));
}

TEST_F(MessagesTest, ReturnsAnErrorForClosedObjects) {
    Receiver receiver(root);
    Object* const object = receiver.object.get();
    EXPECT_TRUE(root.IsValid(object));
    EXPECT_EQ(object->Close(), sOk);
    EXPECT_FALSE(root.IsValid(object));
    EXPECT_EQ(object->SendMessage(kClass, {}), eInvalidObject);
    EXPECT_EQ(object->Close(), eInvalidObject);
    Property property;
    EXPECT_EQ(object->GetProperty(PropertyId::Owner, property), eInvalidObject);
    EXPECT_EQ(root.Subscribe(kClass, false, *object), eInvalidObject);
    static_cast<void>(receiver.object.release());

    ObjectPtr other;
    EXPECT_EQ(root.CreateObject(kProductLogicClass, other), eNotFound) << "nobody registered it";
    EXPECT_EQ(root.RegisterClass({kProductLogicClass, &CreateImplementation<ReceiverObject, 9>}), sOk);
    EXPECT_EQ(root.CreateObject(kProductLogicClass, other), eNotSupported) << "its creator refuses";
}

TEST_F(MessagesTest, WaitsForCallsFromOtherThreadsWhenClosing) {
    Receiver receiver(root);
    std::atomic<bool> inside = false, leave = false, left = false;
    receiver.action = [&](const Message&) {
        inside = true;
        while (!leave) std::this_thread::yield();
        left = true;
    };
    EXPECT_EQ(root.Subscribe(kClass, false, *receiver.object), sOk);
    std::jthread sender([&] { EXPECT_EQ(root.SendMessage(kClass, {}), sOk); });
    while (!inside) std::this_thread::yield();
    std::jthread closer([&] {
        receiver.object.reset();
        EXPECT_TRUE(left);
    });
    leave = true;
}

TEST(PluginTest, RegistersItsClassesAndTracesThroughTheRoot) {
    winapi::Machine machine;
    const auto locator = tuva::Make<tuva::testing::Locator>();
    const auto tracer = tuva::Make<tuva::testing::RecordingTracer>();
    locator->Add(tuva::InterfacePtr<tuva::ITracer>(tracer));
    OstrelFramework framework{{.locator = locator.get()}};
    EXPECT_EQ(ost_FormatString(nullptr, 400, "lost"), eUnexpected);
    EXPECT_EQ(ost_tuva::GetSL(), nullptr);

    constexpr ClassRegistration kClasses[] = {{kReceiverClass, &CreateImplementation<ReceiverObject, 9>}};
    error_t error = eUnexpected;
    EXPECT_EQ(PluginEntry(&framework.root(), kLoadPlugin, error, kClasses), 1);
    EXPECT_EQ(error, sOk);
    EXPECT_EQ(ost_tuva::GetSL(), locator.get());
    ObjectPtr object;
    EXPECT_EQ(GetRoot()->CreateObject(kPlainReceiverClass, object), sOk);

    const std::u16string name = u"n\u00E4me";
    EXPECT_EQ(
        ost_FormatString(nullptr, 400, "bl\t'%S' (id = %I64X, flags = %08X) %d", name, 1ull << 40, -1, -5),
        sOk);
    EXPECT_EQ(tracer->lines().back(), "bl\t'n\xC3\xA4me' (id = 10000000000, flags = FFFFFFFF) -5");
    EXPECT_EQ(PluginEntry(&framework.root(), kUnloadPlugin, error, kClasses), 1);
    EXPECT_EQ(GetRoot(), nullptr);
}

struct Environment final : tuva::Implements<tuva::IEnvironment> {
    tuva::result_t ExpandEnvironmentVars(std::u16string_view text, tuva::string16_t& expanded) override {
        expanded = text == u"%Bases%" ? u"C:\\Bases" : text;
        return tuva::sOk;
    }
};

TEST_F(MessagesTest, ExpandsPathsAndReturnsProcessIds) {
    locator->Add(tuva::InterfacePtr<tuva::IEnvironment>(tuva::Make<Environment>()));
    std::u16string text(u"%Bases%\0rest", 12);
    EXPECT_EQ(root.ExpandPath(text), sOk);
    EXPECT_EQ(text, u"C:\\Bases");
    text.assign(0x10000, u'a');
    EXPECT_EQ(root.ExpandPath(text), eBadRange);

    Receiver client(root);
    EXPECT_EQ(client.object->SetProperty(PropertyId::ProcessId, 42u), sOk);
    const RemoteApi* api = nullptr;
    EXPECT_EQ(root.LoadComponent("cpnOSTREL_REMOTE_API", api), sOk);
    std::uint32_t processId = 0;
    EXPECT_EQ(api->GetProcessId(*client.object, processId), sOk);
    EXPECT_EQ(processId, 42);
    EXPECT_EQ(root.LoadComponent("other", api), eNotFound);
}

}  // namespace
}  // namespace host
