#include "bl/core/bl_core.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "bl/core/object_factory.h"
#include "bl/core/product_features.h"
#include "bl/core/product_sync_data.h"
#include "framework.h"
#include "host/framework/allocator.h"
#include "host/framework/environment.h"
#include "tuva/testing.h"

namespace product_platform {
namespace {

using ost::error_t;
using testing::ElementsAre;
using testing::HasSubstr;
using tuva::ClassId;
using tuva::result_t;

std::vector<std::string> calls;  // received by the logics
error_t prepareAnswer;
std::function<void()> onQuery, onShutdown;
std::shared_ptr<ILogicContainer> logics;  // from a logic's context

// Serves everything that the core needs from the product.
class Life final
    : public Logic<Life, Serves<IProductSyncData, IBl, ITmCallbacks, IObjectInitDone, IBlSettings>> {
public:
    static constexpr ClassId kClassId{0xB001};
    static constexpr char kName[] = "Life";
    explicit Life(Context context) : Logic(std::move(context)) {
        EXPECT_FALSE(IsStopping());  // IBl isn't available yet
        logics = this->context().container;
    }
    void Shutdown() override {
        calls.push_back("life ends");
        if (onShutdown) onShutdown();
    }

    error_t PrepareObjectInitDone() override { return calls.push_back("prepare"), prepareAnswer; }
    error_t ObjectInitDone(std::shared_ptr<factory_container>) override {
        return calls.push_back("done"), ost::sOk;
    }
    error_t Stop() override {
        calls.push_back("stop");
        PushTask([] { calls.push_back("last task"); });
        throw std::runtime_error("the stop goes on");
    }
    error_t SetSettings(const ost::Serializable&) override { return ost::sOk; }
    error_t GetSettings(ost::Serializable&) override { return ost::sOk; }
    error_t QueryService(std::uint32_t, std::uint32_t, std::string_view service, void**) override {
        if (service == "slow") onQuery();
        return service.empty() ? throw tuva::CheckResultFailedException(tuva::eNotFound) : ost::sDecided;
    }
    error_t CustomizeSettings(std::string_view, ost::Serializable&, std::int32_t, ost::CustomizeReason,
                              void*) override {
        return ost::sOk;
    }
    error_t AskAction(const ost::cProfile*, ost::ActionId, ost::Serializable*, ost::GuiId*,
                      std::uint32_t*) override {
        return ost::sOk;
    }
    error_t FilterTaskMessage(std::uintptr_t, std::uintptr_t, std::uintptr_t, std::uintptr_t,
                              std::uintptr_t) override {
        return ost::sOk;
    }

    void GetStartKind(StartupType&) override {}
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return false; }
    bool IsStopping() override { return false; }
    result_t Lock(bool) override { return tuva::sOk; }
    void Unlock() override {}
    void NeedSendStateChanged() override {}
    ProductStateData* GetState() override { return nullptr; }
};

struct IAbsent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB0FF};
};
class Managed final : public Logic<Managed, ManagedByHost, Requires<IAbsent>> {
public:
    static constexpr ClassId kClassId{0xB002};
    static constexpr char kName[] = "Managed";
    explicit Managed(Context context) : Logic(std::move(context)) { calls.push_back("managed"); }
    void Shutdown() override { calls.push_back("managed ends"); }
};

class Features final : public Logic<Features, Serves<IProductFeatureProvider>> {
public:
    static constexpr ClassId kClassId{0xB003};
    static constexpr char kName[] = "Features";
    using Logic::Logic;
    using Names = tuva::vector_t<tuva::string8_t>;

    result_t GetFeatures(Names&) override { return calls.push_back("features"), tuva::sOk; }
    result_t HasFeature(std::string_view, bool&) override { return tuva::sOk; }
    result_t GetFeatureState(std::string_view, FeatureState&) override { return tuva::sOk; }
    result_t GetFeatureStatus(std::string_view, FeatureStatus&) override { return tuva::sOk; }
    result_t GetFeatureStates(const Names&, tuva::vector_t<FeatureState>&) override { return tuva::sOk; }
    result_t GetFeatureStatuses(const Names&, tuva::vector_t<FeatureStatus>&) override { return tuva::sOk; }
    result_t HasBlockReason(std::string_view, std::string_view, bool&) override { return tuva::sOk; }
    result_t IsFeatureAvailable(std::string_view, std::string_view, bool&) override { return tuva::sOk; }
};

class Core final : public BlCore {
public:
    using BlCore::BlCore;

private:
    void RegisterLogics(factory_container& container, ILogicContainer&) override {
        static constexpr LogicRegistryRecord kRecords[] = {LogicRegistryRecord::Of<Life>(),
                                                           LogicRegistryRecord::Of<Managed>(),
                                                           LogicRegistryRecord::Of<Features>()};
        for (const LogicRegistryRecord& record : kRecords) container.Register(record);
    }
};

struct BlCoreTest : testing::Test, WithFramework {
    BlCoreTest() {
        calls.clear();
        prepareAnswer = ost::sOk;
        locator->AddAll(tracer);
        locator->AddAll(tuva::Make<host::Allocator>());
        locator->AddAll(tuva::Make<host::Environment>(u"Software\\Product"));
        locator->Add<tuva::IServiceLocatorRegistry>(locator);
        locator->SetModule([](tuva::IServiceLocator*, ClassId clsid, tuva::IObjectFactory** factory) {
            return GetObjectFactory({}, clsid, factory);
        });
        framework.AddServices(*locator);
        tuva::Check(Succeeded(root.CreateObject(ost::kPlainReceiverClass, product)));
        core = tuva::Make<Core>(*locator);
    }
    ~BlCoreTest() override {
        onQuery = onShutdown = nullptr;
        logics.reset();
        core.reset();
        EXPECT_EQ(tuva::ModuleTracer(), nullptr);
        locator->Close();
        ost::SetRoot(nullptr);
    }

    void Init() {
        locator->AddAll(tuva::Make<host::ThreadPoolFactory>());
        ASSERT_EQ(core->Init(&framework.taskManager()), tuva::sOk);
    }
    error_t Start() {
        std::ignore = product->SetProperty(ost::PropertyId::ProductConfiguration, static_cast<void*>(this));
        return core->Start(product.get());
    }
    error_t Query(std::string_view service) { return core->QueryService(0, 0, service, nullptr); }
    static result_t FactoryOf(ClassId clsid, tuva::InterfacePtr<tuva::IObjectFactory>& factory) {
        return GetObjectFactory({}, clsid, factory.Put());
    }

    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
    ost::ObjectPtr product;
    tuva::InterfacePtr<Core> core;
};

TEST_F(BlCoreTest, StartsAndStopsInOrderEvenIfALogicThrows) {
    Init();
    EXPECT_EQ(Start(), ost::sOk);
    EXPECT_THAT(std::exchange(calls, {}), ElementsAre("features", "prepare", "managed", "done"));
    EXPECT_EQ(core->CountLogics(), 3);

    EXPECT_EQ(root.SendMessage(ost::MessageClass::Core, ost::kRelease), ost::sOk);
    core->DestroyLogic();
    EXPECT_THAT(calls, ElementsAre("stop", "last task", "life ends", "managed ends"));
    EXPECT_EQ(core->CountLogics(), 0);
    EXPECT_THAT(tracer->lines(), testing::Contains("blCore\tBlCore::DestroyLogic finished").Times(1));

    EXPECT_TRUE(logics->IsStopping());
    void* found = this;
    logics->GetOptionalInterface(IBl::kIid, &found);
    EXPECT_EQ(found, nullptr);
    EXPECT_THROW(logics->GetRequiredInterface(IBl::kIid, &found), ProductStopping);
}

TEST_F(BlCoreTest, CreatesNoMoreLogicsAfterAFailedStart) {
    Init();
    EXPECT_EQ(core->Start(product.get()), ost::error_t{0x80000180});
    EXPECT_THAT(tracer->lines(), testing::Contains(HasSubstr("Missed config")));
    prepareAnswer = ost::eNotReady;
    EXPECT_EQ(Start(), ost::eNotReady);
    EXPECT_THAT(calls, ElementsAre("features", "prepare"));
}

TEST_F(BlCoreTest, StopsAfterAFailedInit) {
    EXPECT_EQ(core->Init(&framework.taskManager()), tuva::eInterfaceNotSupported);  // no threads
    EXPECT_TRUE(Failed(Start()));
    core->DestroyLogic();
    EXPECT_THAT(tracer->lines().back(), HasSubstr("DestroyLogic finished"));
}

TEST_F(BlCoreTest, ForwardsCallsOnlyWhileTheLogicsExist) {
    ost::cBLSettings settings;
    EXPECT_EQ(Query("service"), ost::eUnexpected);
    Init();
    EXPECT_EQ(Query("service"), ost::sDecided);
    EXPECT_EQ(Query(""), ost::error_t{0x800000C5});
    EXPECT_EQ(core->GetSettings(settings), ost::eUnexpected);
    std::ignore = Start();
    EXPECT_EQ(core->GetSettings(settings), ost::sOk);
    core->DestroyLogicAtOnce();
    EXPECT_EQ(Query("service"), ost::eNotReady);
    EXPECT_EQ(core->SetSettings(settings), ost::eUnexpected);
}

TEST_F(BlCoreTest, WaitsForRunningCallsWhenStopping) {
    Init();
    std::future<void> stop;
    onQuery = [&] {
        stop = std::async(std::launch::async, [&] { core->DestroyLogic(); });
        while (Query("service") != ost::eNotReady) std::this_thread::yield();
        // Long enough for the stop to finish if it didn't wait.
        EXPECT_EQ(stop.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
        calls.push_back("call ends");
    };
    EXPECT_EQ(Query("slow"), ost::sDecided);
    stop.get();
    EXPECT_THAT(calls, ElementsAre("call ends", "life ends"));
}

TEST_F(BlCoreTest, FindsNoOptionalInterfaceWhileReleasingLogics) {
    Init();
    onShutdown = [] {
        void* found = &found;
        EXPECT_FALSE(logics->GetOptionalInterface(IProductFeatureProvider::kIid, &found));
        EXPECT_EQ(found, nullptr);
        calls.push_back("looked");
    };
    core->DestroyLogic();
    EXPECT_THAT(calls, testing::Contains("looked"));
}

TEST_F(BlCoreTest, CreatesNoLogicsAfterTheCoreIsDestroyed) {
    tuva::InterfacePtr<tuva::IObjectFactory> factory, other;
    EXPECT_EQ(FactoryOf(Managed::kClassId, factory), tuva::eNotImplemented);
    Init();
    EXPECT_EQ(FactoryOf(Life::kClassId, factory), tuva::eNotImplemented);
    ASSERT_EQ(FactoryOf(Managed::kClassId, factory), tuva::sOk);

    core.reset();  // without stopping it first
    EXPECT_EQ(FactoryOf(Managed::kClassId, other), tuva::eNotImplemented);
    tuva::InterfacePtr<ILogic> logic;
    EXPECT_EQ(factory->CreateInstance(locator.get(), ILogic::kIid, logic.PutVoid()), tuva::eInvalidState);
}

}  // namespace
}  // namespace product_platform
