#include "testing/logic_test.h"

#include <atomic>

#include "bl/core/object_factory.h"
#include "host/allocator.h"
#include "host/registry_storage.h"
#include "host/thread_pool.h"

namespace bl::core {
extern const product_platform::Package kPackage;
}

namespace vesp {

using product_platform::factory_container;
using tuva::InterfaceId;
using tuva::InterfacePtr;
using tuva::result_t;

class LogicTest::Gateway final : public product_platform::ILogicContainer {
public:
    explicit Gateway(LogicTest& test) : test_(test) {}

    bool IsStopping() const override { return test_.stopping; }
    result_t sysSendMsg(ost::MessageClass messageClass, ost::MessageId id) override {
        return test_.onMessage ? test_.onMessage(messageClass, id) : tuva::sOk;
    }
    ost::ITaskManager* GetTaskManager() const override { return test_.taskManager; }

    void GetRequiredInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        GetOptionalInterface(iid, out, clsid);
        if (!*out) throw product_platform::UnknownLogic(iid, clsid);
    }
    void GetOptionalInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        const auto fake = test_.fakes_.find(iid);
        if (fake == test_.fakes_.end()) {
            test_.container().FindInterface(iid, out, clsid);
            return;
        }
        fake->second.owner->AddRef();
        *out = fake->second.address;
    }

private:
    LogicTest& test_;
};

// Knows all pools, so that a test can wait for them.
class LogicTest::Pools final : public tuva::Implements<tuva::IThreadPoolFactory> {
public:
    result_t CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                              InterfacePtr<tuva::IThreadPool>& pool) override {
        InterfacePtr<tuva::IThreadPool> inner;
        std::ignore = factory_->CreateThreadPool(parameters, inner);
        pool = tuva::Make<Pool>(InterfacePtr(this), std::move(inner));
        return tuva::sOk;
    }

    void Settle() {
        // A task may have added one to a pool that was waited for already.
        for (int before = -1; before != added_;) {
            before = added_;
            std::vector<InterfacePtr<tuva::IThreadPool>> pools;
            {
                std::scoped_lock lock(mutex_);
                for (const auto& [key, pool] : pools_) pools.push_back(pool);
            }
            for (const auto& pool : pools) std::ignore = pool->WaitForAllTasks();
        }
    }

private:
    class Pool final : public tuva::Implements<tuva::IThreadPool> {
    public:
        Pool(InterfacePtr<Pools> owner, InterfacePtr<tuva::IThreadPool> inner)
            : owner_(std::move(owner)), inner_(std::move(inner)) {
            std::scoped_lock lock(owner_->mutex_);
            owner_->pools_[this] = inner_;
        }
        ~Pool() override {
            std::scoped_lock lock(owner_->mutex_);
            owner_->pools_.erase(this);
        }
        result_t AddTask(tuva::IRunnable* task) override {
            ++owner_->added_;
            return inner_->AddTask(task);
        }
        result_t WaitForAllTasks() override { return inner_->WaitForAllTasks(); }
        result_t CancelQueuedTasks() override { return inner_->CancelQueuedTasks(); }

    private:
        const InterfacePtr<Pools> owner_;
        const InterfacePtr<tuva::IThreadPool> inner_;
    };

    const InterfacePtr<host::ThreadPoolFactory> factory_ = tuva::Make<host::ThreadPoolFactory>();
    std::atomic<int> added_ = 0;
    std::mutex mutex_;
    std::map<Pool*, InterfacePtr<tuva::IThreadPool>> pools_;
};

namespace {

// What logics publish and fire.
class Decorator final : public tuva::Implements<tuva::IServiceLocator> {
public:
    explicit Decorator(std::shared_ptr<factory_container> container) : container_(std::move(container)) {}
    result_t GetInterface(InterfaceId iid, std::uint32_t key, void** out) override {
        return container_->GetInterface(iid, key, out);
    }

private:
    const std::shared_ptr<factory_container> container_;
};

}  // namespace

LogicTest::LogicTest() : pools_(tuva::Make<Pools>()) {
    locator->Add(InterfacePtr<tuva::ITracer>(tracer));
    locator->Add(InterfacePtr<tuva::IAllocator>(tuva::Make<host::Allocator>()));
    locator->Add(InterfacePtr<tuva::IThreadPoolFactory>(pools_));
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
    locator->SetModule([](tuva::IServiceLocator*, tuva::ClassId clsid, tuva::IObjectFactory** factory) {
        static constexpr const product_platform::Package* kPackages[] = {&bl::core::kPackage};
        return product_platform::GetObjectFactory(kPackages, clsid, factory);
    });
    tuva::InstallModuleTracer(tracer);
    Start();
}

LogicTest::~LogicTest() {
    Stop();
    fakes_.clear();
    locator->Close();
    tuva::InstallModuleTracer(nullptr);
}

void LogicTest::Start() {
    context = std::make_shared<product_platform::LogicContext>();
    context->living = std::make_shared<product_platform::LivingLogics>();
    context->container = std::make_shared<Gateway>(*this);
    context->threadPool = tuva::Make<product_platform::ThreadPoolImpl>(*locator, 4, 200);
    context->locator = locator;
    context->environment = environment;
    container_ = std::make_shared<factory_container>(context);
    product_platform::PublishContainer(container_);
    decorator_ = tuva::Make<Decorator>(container_);
    std::ignore = locator->RegisterLocator(decorator_.get());
}

void LogicTest::Stop() {
    if (!container_) return;
    // As the product ends: tasks first, then the logics, then everything that they used.
    Settle();
    container_->StartShutdown(false);
    container_->ReleaseAllLogics();
    std::ignore = locator->UnregisterLocator(decorator_.get());
    decorator_.reset();
    container_.reset();
    context.reset();
}

void LogicTest::Restart() {
    Stop();
    std::ignore = locator->FreeUnusedServices();
    Start();
    for (const product_platform::LogicRecord* record : records_) container_->Register(*record);
}

product_platform::BlPersistentStorage LogicTest::OpenStorage() {
    return product_platform::CreateRegistryPersistentStorage(*locator);
}

bool LogicTest::IsStored(std::string_view section, std::string_view name) {
    return !OpenStorage()->OpenValue(section, name, {})->Get().IsEmpty();
}

void LogicTest::StoreVariant(std::string_view section, std::string_view name, const tuva::variant_t& value) {
    tuva::Check(OpenStorage()->OpenValue(section, name, {})->Set(value));
}

void LogicTest::Settle() {
    timer->AwaitDue();
    pools_->Settle();
}

void LogicTest::Advance(winapi::Ticks100ns by) {
    machine.clock().Advance(by);
    Settle();
}

std::string LogicTest::Traces() const {
    std::string text;
    for (const std::string& line : tracer->lines()) text += line + "\n";
    return text;
}

}  // namespace vesp
