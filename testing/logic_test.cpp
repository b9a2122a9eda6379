/*
 * Runs logics in a small host. The constructor fills the locator with host services and starts a
 * run, which consists of a context, a Gateway and a container; Stop releases them, and Restart
 * replaces them while machine, fakes, records and storages stay. Logics request interfaces from
 * the Gateway, which prefers fakes to the container. In the other direction, the Decorator lets
 * the locator find what the container provides.
 */
#include "testing/logic_test.h"

#include "bl/core/living_logics.h"
#include "bl/core/object_factory.h"
#include "host/framework/allocator.h"
#include "host/framework/registry_storage.h"

namespace bl::core {
extern const product_platform::Package kPackage;
}

namespace vesp {

using product_platform::factory_container;
using tuva::InterfaceId;
using tuva::InterfacePtr;
using tuva::result_t;

// The container as the logics see it. It reads the fixture's members at each call, so a test can
// change `stopping`, `onMessage` or `taskManager` during a run.
class LogicTest::Gateway final : public product_platform::ILogicContainer {
public:
    explicit Gateway(LogicTest& test) : test_(test) {}

    bool IsStopping() const override { return test_.stopping; }
    result_t sysSendMsg(ost::MessageClass messageClass, ost::MessageId id) override {
        return test_.onMessage ? test_.onMessage(messageClass, id) : tuva::sOk;
    }
    ost::ITaskManager* GetTaskManager() const override { return test_.taskManager; }

    void GetRequiredInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        // A fake wins over a registered logic with the same interface, whatever `clsid` is.
        if (FindFake(iid, out)) return;
        const auto logics = container.lock();
        // After Stop has released the container, a late request ends with this exception.
        // GetOptionalInterface returns false instead.
        if (!logics) throw product_platform::ProductStopping();
        logics->FindInterface(iid, out, clsid);
        if (!*out) throw product_platform::UnknownLogic(iid, clsid);
    }
    bool GetOptionalInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        if (FindFake(iid, out)) return true;
        const auto logics = container.lock();
        return logics && logics->FindOptionalInterface(iid, out, clsid);
    }

    // Weak, because the container is created from the context, which owns this gateway. A strong
    // pointer could close a cycle that keeps the logics alive after Stop.
    std::weak_ptr<factory_container> container;  // of the same run

private:
    bool FindFake(InterfaceId iid, void** out) {
        *out = nullptr;
        const auto fake = test_.fakes_.find(iid);
        if (fake == test_.fakes_.end()) return false;
        // The caller gets a reference of its own. The separate address is needed because a pointer
        // to the requested interface can differ from the one to IObject.
        fake->second.owner->AddRef();
        *out = fake->second.address;
        return true;
    }

    LogicTest& test_;
};

namespace {

// Provides the interfaces and events of the logics.
class Decorator final : public tuva::Implements<tuva::IServiceLocator> {
public:
    explicit Decorator(std::shared_ptr<factory_container> container) : container_(std::move(container)) {}
    result_t GetInterface(InterfaceId iid, std::uint32_t key, void** out) override {
        return container_->GetInterface(iid, key, out);
    }

private:
    // Keeps the container alive, so Stop has to drop the decorator as well.
    const std::shared_ptr<factory_container> container_;
};

}  // namespace

LogicTest::LogicTest() {
    locator->Add(InterfacePtr<tuva::ITracer>(tracer));
    locator->Add(InterfacePtr<tuva::IAllocator>(tuva::Make<host::Allocator>()));
    locator->Add(InterfacePtr<tuva::IThreadPoolFactory>(pools));
    locator->Add(InterfacePtr<tuva::IEnvironment>(environment));
    locator->Add(InterfacePtr<tuva::ITimer>(timer));
    locator->Add(InterfacePtr<tuva::IBinarySerializer>(serializer_));
    locator->Add(InterfacePtr<tuva::ISerializerFactory>(serializer_));
    locator->Add(InterfacePtr<tuva::IRegistryStorageFactory>(tuva::Make<host::RegistryStorageFactory>()));
    locator->SetStorage([this](tuva::ClassId component) {
        InterfacePtr<tuva::IPersistentStorage> storage;
        tuva::Check(storages_.Open(component, storage));
        return storage;
    });
    Register(bl::core::kPackage);
    // Stored by address, so the logics that a fixture registers later are included.
    Register(registered_);
    // Reads `packages_` at each call, so packages registered after this constructor count too.
    locator->SetModule([this](tuva::IServiceLocator*, tuva::ClassId clsid, tuva::IObjectFactory** factory) {
        return product_platform::GetObjectFactory(packages_, clsid, factory);
    });
    tuva::InstallModuleTracer(tracer);
    // Comes last, because the thread pool is created with the locator and its services.
    Start();
}

LogicTest::~LogicTest() {
    // Here, Stop calls this class's Settle even if a derived class overrides it, because the
    // derived part is already destroyed. Fakes go after the logics that may use them.
    Stop();
    fakes_.clear();
    locator->Close();
    tuva::InstallModuleTracer(nullptr);
}

void LogicTest::Start() {
    context = std::make_shared<product_platform::LogicContext>();
    context->living = std::make_shared<product_platform::LivingLogics>();
    const auto gateway = std::make_shared<Gateway>(*this);
    // The context needs its container before the real one exists, since that is created from the
    // context. So it gets the gateway now, which learns the container below.
    context->container = gateway;
    context->threadPool = tuva::Make<product_platform::ThreadPoolImpl>(*locator, 4, 200);
    context->locator = locator;
    context->environment = environment;
    container_ = std::make_shared<factory_container>(context);
    gateway->container = container_;
    product_platform::PublishContainer(container_);
    decorator_ = tuva::Make<Decorator>(container_);
    std::ignore = locator->RegisterLocator(decorator_.get());
}

void LogicTest::Stop() {
    // A derived fixture's destructor may have called Stop already.
    if (!container_) return;
    // Like the product, end tasks first, then logics, then everything that they used.
    Settle();
    container_->StartShutdown(false);
    container_->ReleaseAllLogics();
    Settle();  // a task or timer may hold the last reference to a logic
    std::ignore = locator->UnregisterLocator(decorator_.get());
    decorator_.reset();
    container_.reset();
    context.reset();
}

void LogicTest::Restart() {
    Stop();
    // Only after Stop have the logics given up their references to services.
    std::ignore = locator->FreeUnusedServices();
    machine.EndOwnProcess();
    Start();
    // The new container knows no logics. Calling the fixture's Register here would append to
    // `records_` during the iteration.
    for (const product_platform::LogicRegistryRecord* record : records_) container_->Register(*record);
}

product_platform::BlPersistentStorage LogicTest::OpenStorage() {
    return product_platform::CreateRegistryPersistentStorage(*locator);
}

bool LogicTest::IsStored(std::string_view section, std::string_view name) {
    // A value that was never set reads as an empty variant.
    return !OpenStorage()->OpenValue(section, name, {})->Get().IsEmpty();
}

void LogicTest::StoreVariant(std::string_view section, std::string_view name, const tuva::variant_t& value) {
    tuva::Check(OpenStorage()->OpenValue(section, name, {})->Set(value));
}

void LogicTest::Settle() {
    timer->AwaitDue();
}

void LogicTest::Advance(winapi::Ticks100ns by) {
    // The clock moves first, so that the timers that become due are among those that Settle waits
    // for.
    machine.clock().Advance(by);
    Settle();
}

std::string LogicTest::Traces() const {
    std::string text;
    for (const std::string& line : tracer->lines()) text += line + "\n";
    return text;
}

}  // namespace vesp
