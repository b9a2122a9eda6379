#include <gmock/gmock.h>

#include "bl/core/lifecycle.h"
#include "bl/core/package.h"
#include "bl/network/net_detect.h"
#include "host/ostrel/ostrel.h"
#include "ostrel/records/bl_settings.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace bl::bridge {
extern const product_platform::Package kPackage;

namespace {

using namespace ost;
using ost::error_t;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::result_t;

struct FakeCore final : tuva::Implements<product_platform::IBlCoreService, product_platform::IBlSettings,
                                         product_platform::ITmCallbacks> {
    error_t Start(Object* product) override {
        void* configuration = nullptr;
        EXPECT_EQ(GetProperty(*product, PropertyId::ProductConfiguration, configuration), sOk);
        EXPECT_EQ(configuration, this);
        calls.push_back("start");
        return startAnswer;
    }
    void DestroyLogic() override { calls.push_back("stop"); }
    result_t Init(ITaskManager*) override { return tuva::eNotSupported; }
    void DestroyLogicAtOnce() override {}
    std::size_t CountLogics() override { return 0; }

    error_t SetSettings(const Serializable&) override { return calls.push_back("settings"), sOk; }
    error_t GetSettings(Serializable&) override { return sOk; }
    error_t CustomizeSettings(std::string_view profile, Serializable&, std::int32_t, CustomizeReason,
                              void*) override {
        return calls.push_back("customise " + std::string(profile)), sOk;
    }
    error_t QueryService(std::uint32_t, std::uint32_t, std::string_view service, void**) override {
        return calls.push_back("service " + std::string(service)), sOk;
    }
    error_t AskAction(const cProfile*, ActionId, Serializable*, GuiId*, std::uint32_t*) override {
        return calls.push_back("action"), sDecided;
    }
    error_t FilterTaskMessage(std::uintptr_t, std::uintptr_t, std::uintptr_t, std::uintptr_t,
                              std::uintptr_t) override {
        return sOk;
    }

    error_t startAnswer = sOk;
    std::vector<std::string> calls;
};

struct FakeNetDetect final : tuva::Implements<INetDetect, IOstrelNetDetectSubscription> {
    result_t Subscribe(std::uint32_t type) override { return types.push_back(type), tuva::sOk; }
    result_t Unsubscribe(std::uint32_t type) override { return types.push_back(10 + type), tuva::sOk; }
    result_t IsInetAvailable() override { return available; }
    result_t Subscribe(INetDetectEvents* newSink) override {
        sink = tuva::InterfacePtr<INetDetectEvents>(newSink);
        return tuva::sOk;
    }
    result_t Unsubscribe() override { return sink.reset(), tuva::sOk; }

    std::vector<std::uint32_t> types;
    result_t available = tuva::sOk;
    tuva::InterfacePtr<INetDetectEvents> sink;
};

class ProductLogicTest : public testing::Test {
protected:
    ProductLogicTest() {
        locator_->Add<product_platform::IBlCoreService>(core_);
        locator_->Add<INetDetect>(network_);
        locator_->Add<IOstrelNetDetectSubscription>(network_);
        error_t loaded;
        PluginEntry(&framework_.root(), kLoadPlugin, loaded, kPackage.classes);
        EXPECT_EQ(loaded, sOk);
    }
    ~ProductLogicTest() override { SetRoot(nullptr); }

    template <class T>
    T& ImplementationOf(ObjectClass objectClass, ObjectPtr& object) {
        EXPECT_EQ(framework_.root().CreateObject(objectClass, object), sOk);
        return static_cast<T&>(*object->Implementation());
    }

    winapi::Machine machine_;
    const tuva::InterfacePtr<tuva::testing::Locator> locator_ = tuva::Make<tuva::testing::Locator>();
    const tuva::InterfacePtr<FakeCore> core_ = tuva::Make<FakeCore>();
    const tuva::InterfacePtr<FakeNetDetect> network_ = tuva::Make<FakeNetDetect>();
    host::OstrelFramework framework_{{.locator = locator_.get()}};
};

TEST_F(ProductLogicTest, ForwardsTheHostsCallsToTheBusinessLogic) {
    ASSERT_EQ(framework_.StartProduct(core_.get()), sOk);
    EXPECT_THAT(core_->calls, testing::Contains("settings"));
    EXPECT_EQ(core_->calls.front(), "start");
    core_->calls.clear();

    cBLSettings settings;
    EXPECT_EQ(framework_.taskManager().AskAction(0, ActionId{1}, &settings), sDecided);
    EXPECT_EQ(framework_.taskManager().StartDelayedServices(), sOk);
    framework_.StopProduct();
    EXPECT_THAT(core_->calls, ElementsAre("action", "service CryptoHelperService", "stop"));
}

TEST_F(ProductLogicTest, ReturnsTheErrorOfAFailedStart) {
    core_->startAnswer = eProhibited;
    EXPECT_EQ(framework_.StartProduct(core_.get()), eProhibited);
    framework_.StopProduct();
    EXPECT_THAT(core_->calls, ElementsAre("start", "stop"));

    core_->calls.clear();
    locator_->Remove(product_platform::IBlCoreService::kIid);
    EXPECT_EQ(framework_.StartProduct(core_.get()), eNotFound);
    framework_.StopProduct();
    EXPECT_THAT(core_->calls, IsEmpty());
}

TEST_F(ProductLogicTest, RejectsInvalidPropertiesAndEarlyCalls) {
    ObjectPtr object;
    auto& logic = ImplementationOf<IProductLogic>(kProductLogicClass, object);
    void* value = this;
    EXPECT_EQ(GetProperty(*object, PropertyId::ProductReserved, value), sOk);
    EXPECT_EQ(value, nullptr);
    Property other;
    EXPECT_EQ(object->GetProperty(PropertyId::ProcessId, other), eNoSuchProperty);
    EXPECT_EQ(object->SetProperty(PropertyId::ProductReserved, std::uint32_t{1}), eInvalidType);
    EXPECT_EQ(logic.AskAction(nullptr, ActionId{1}, nullptr, nullptr, nullptr), eNotReady);
}

TEST_F(ProductLogicTest, ReportsTheNetworkStateAndItsChanges) {
    ObjectPtr object;
    auto& bridge = ImplementationOf<INetDetectBridge>(kNetDetectBridgeClass, object);
    ASSERT_EQ(object->CompleteCreation(), sOk);

    const std::pair<result_t, error_t> answers[] = {{tuva::sOk, sOk},
                                                    {tuva::sFalse, eUnspecifiedError},
                                                    {tuva::Result(2), eUnexpected},
                                                    {tuva::eInvalidState, error_t{0x8000006A}}};
    for (const auto& [available, answer] : answers) {
        network_->available = available;
        EXPECT_EQ(bridge.GetNetworkState(), answer);
    }
    EXPECT_EQ(bridge.SetNetworkOption1(true), sOk);
    EXPECT_EQ(bridge.SetNetworkOption2(false), sOk);
    EXPECT_THAT(network_->types, ElementsAre(1, 10));

    ObjectPtr listener;
    EXPECT_EQ(framework_.root().CreateObject(kPlainReceiverClass, listener), sOk);
    static std::vector<std::uint32_t> heard;
    heard.clear();
    const MessageProcedure note = [](Object&, const Message& message) {
        heard.push_back(static_cast<std::uint32_t>(message.id));
        return sOk;
    };
    EXPECT_EQ(listener->SetProperty(PropertyId::MessageProcedure, note), sOk);
    EXPECT_EQ(listener->CompleteCreation(), sOk);
    EXPECT_EQ(framework_.taskManager().Subscribe(MessageClass::Network, false, *listener), sOk);
    for (std::uint32_t status = 1; status <= 4; ++status)
        EXPECT_EQ(network_->sink->OnNetDetectStatusChanged(NetDetectStatus{status}), tuva::sOk);
    EXPECT_EQ(network_->sink->OnNetDetectStatusChanged(NetDetectStatus{5}), tuva::eUnexpected);
    EXPECT_THAT(heard, ElementsAre(4103, 4097, 4102, 4096));

    object.reset();
    EXPECT_EQ(network_->sink, nullptr);
}

}  // namespace
}  // namespace bl::bridge
