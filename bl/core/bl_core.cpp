/*
 * Starts and stops the logics of a product and connects them with the host. `Init` creates the
 * dispatcher, thread pool and container and registers the logics; `Start` then launches the
 * container and creates them. Logics reach each other and the product through the `Gateway`, the
 * host reaches them through a service locator, and the older framework through forwarding methods.
 * `Destroy` and the destructor both lead to `ReleaseLogic`, which empties the shared fields in a
 * fixed order. Callers on other threads may come at any time, so they take a reference from a
 * shared field and handle an empty one.
 */
#include "bl/core/bl_core.h"

#include <thread>

#include "bl/core/living_logics.h"
#include "bl/core/object_factory.h"
#include "bl/core/product_sync_data.h"
#include "ostrel/guarded.h"
#include "ostrel/services.h"
#include "tuva/host/garbage_collector.h"
#include "tuva/host/locator_registry.h"

namespace product_platform {
namespace {

using ost::error_t;
using tuva::InterfaceId;
using tuva::result_t;

// Gives the host access to the interfaces that logics publish.
class BlServiceLocator final : public tuva::Implements<tuva::IServiceLocator> {
public:
    BlServiceLocator(std::shared_ptr<factory_container> container, tuva::InterfacePtr<tuva::ITracer> tracer)
        : container_(std::move(container)), tracer_(std::move(tracer)) {
        tuva::Check(container_ != nullptr);
    }

    result_t GetInterface(InterfaceId iid, std::uint32_t serviceKey, void** out) override {
        const result_t result = container_->GetInterface(iid, serviceKey, out);
        // An unsupported interface is a normal answer to a lookup, so it is traced at the same
        // level as a success. Other failures get a level of their own.
        const bool usual = tuva::Succeeded(result) || result == tuva::eInterfaceNotSupported;
        TUVA_TRACE(tracer_.get(), usual ? 700 : 300)
            << "GetInterface iid:" << iid << ", key " << serviceKey << ": " << result;
        return result;
    }

private:
    // A strong reference: as long as someone holds this locator, the container stays alive, even
    // after `BlCore` has let go of it.
    const std::shared_ptr<factory_container> container_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace

// The view of `BlCore` that logics get. It is held by shared pointer and can outlive the
// container, so a late caller finds an empty field or the `destroying` flag instead of a dangling
// pointer.
class BlCore::Gateway final : public ILogicContainer {
public:
    bool IsStopping() const override {
        // Checked first, as `bl` is emptied during the stop. Before `Init` has set `bl`, the
        // answer is false.
        if (destroying) return true;
        const auto lifecycle = bl.Get();
        return lifecycle && lifecycle->IsStopping();
    }
    result_t sysSendMsg(ost::MessageClass messageClass, ost::MessageId id) override {
        // Read once, so that the check and the call use the same pointer. It is null until
        // `Start`, and a message sent before that fails the check.
        ost::Object* const target = product;
        tuva::Check(target != nullptr);
        return ost_tuva::OstrelErrorToTuvaResult(target->SendMessage(messageClass, id));
    }
    ost::ITaskManager* GetTaskManager() const override { return taskManager; }

    void GetRequiredInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        *out = nullptr;
        const auto logics = container.Get();
        // An empty container and an unregistered logic raise different exceptions, so a caller can
        // tell a stop or a missing `Init` from a missing logic. The optional variant returns false
        // for both.
        if (!logics) throw ProductStopping();
        if (!logics->FindInterface(iid, out, clsid)) throw UnknownLogic(iid, clsid);
        tuva::Check(*out != nullptr);
    }
    bool GetOptionalInterface(InterfaceId iid, void** out, tuva::ClassId clsid) override {
        *out = nullptr;
        const auto logics = container.Get();
        return logics && logics->FindOptionalInterface(iid, out, clsid);
    }

    Shared<std::shared_ptr<factory_container>> container;
    Shared<tuva::InterfacePtr<IBl>> bl;
    // Set as the first step of `Init`. `Destroy` reads null as a sign that there is nothing to
    // release.
    std::atomic<ost::ITaskManager*> taskManager = nullptr;
    std::atomic<ost::Object*> product = nullptr;
    std::atomic<bool> destroying = false;
};

template <class I>
tuva::InterfacePtr<I> BlCore::GetRequired() {
    tuva::InterfacePtr<I> found;
    // Throws instead of returning an empty pointer, so callers use the result without a check.
    gateway_->GetRequiredInterface(I::kIid, found.PutVoid(), {});
    return found;
}

BlCore::BlCore(tuva::IServiceLocator& locator)
    : locator_(&locator),
      tracer_(tuva::MakeComponentTracer(locator, "blCore")),
      gateway_(std::make_shared<Gateway>()) {
    tuva::Check(tuva::Get<ost::IOstrelRootProvider>(locator)->GetRoot(root_));
    ost::SetRoot(root_);
    tuva::InstallModuleTracer(tracer_);
}

BlCore::~BlCore() {
    TUVA_TRACE(tracer_.get(), 700) << "BlCore is destroyed";
    // Remaining holders of the container or a logic must find the product stopped.
    initDone_.reset();
    // After `Destroy` the container is already gone, so nothing is released twice. If it is still
    // there, `ReleaseLogic` runs without `initDone_->Stop()`, because that pointer was reset just
    // above.
    if (gateway_->container.Get()) ReleaseLogic(false);
    tuva::InstallModuleTracer(nullptr);
}

result_t BlCore::Init(ost::ITaskManager* taskManager) {
    // An exception in any step becomes the returned result. What was created until then stays, and
    // `ReleaseLogic` copes with the parts that don't exist.
    return tuva::Guarded(tracer_.get(), [&] {
        tuva::Check(taskManager != nullptr);
        gateway_->taskManager = taskManager;

        using Mode = MessageDispatcher::Mode;
        dispatcher_ = std::make_shared<MessageDispatcher>(*root_, *taskManager);
        // The handler captures `this`, so the connection must not outlive the object;
        // `ReleaseLogic` clears it. The release message of the product starts the stop from here.
        messageConnections_.push_back(
            dispatcher_->RegisterHandler(Mode::Listening, MessageDispatcher::Target::Object,
                                         ost::MessageClass::Core, [this](const ost::Message& message) {
                                             if (message.id == ost::kRelease) DestroyLogic();
                                             return ost::sOk;
                                         }));

        threadPool_ = tuva::Make<ThreadPoolImpl>(*locator_, 16, 200);
        const auto context = std::make_shared<const LogicContext>(
            LogicContext{std::make_shared<LivingLogics>(), gateway_, threadPool_, locator_, dispatcher_,
                         tuva::Get<tuva::IEnvironment>(*locator_)});
        auto container = std::make_shared<factory_container>(context);
        PublishContainer(container);
        // Must come before the next line, which takes the container from the gateway, and before
        // the `GetRequired` calls below.
        gateway_->container.Set(container);
        CreateServiceLocator();
        RegisterLogics(*container, *gateway_);

        // These lookups need the registration above. If one of the three logics is missing, `Init`
        // fails.
        productSyncData_ = GetRequired<IProductSyncData>();
        gateway_->bl.Set(GetRequired<IBl>());
        // From here on, task manager calls reach a target. Until then `ForwardTmCall` answers
        // `eUnexpected`.
        tmCallbacks_.Set(GetRequired<ITmCallbacks>());
    });
}

void BlCore::CreateServiceLocator() {
    decorator_ = tuva::Make<BlServiceLocator>(gateway_->container.Get(), tracer_);
    tuva::Check(tuva::Get<tuva::IServiceLocatorRegistry>(*locator_)->RegisterLocator(decorator_.get()));
}

void BlCore::UnregisterServiceLocator() {
    TUVA_TRACE(tracer_.get(), 700) << "Unregister service locator";
    // Empty if `Init` didn't get as far as creating it.
    if (!decorator_) return;
    tuva::Check(tuva::Get<tuva::IServiceLocatorRegistry>(*locator_)->UnregisterLocator(decorator_.get()));
    decorator_.reset();
}

error_t BlCore::Start(ost::Object* product) {
    return ost_tuva::Guarded(tracer_.get(), [&] {
        tuva::Check(product != nullptr);
        // Stored before any logic is launched, so that logics can already send messages while they
        // start.
        gateway_->product = product;
        void* configuration = nullptr;
        // The result can be ignored, because a failed read leaves the pointer null, and that case
        // is handled next.
        std::ignore = ost::GetProperty(*product, ost::PropertyId::ProductConfiguration, configuration);
        if (!configuration) {
            TUVA_TRACE(tracer_.get(), 300) << "Missed config";
            return ost::ePropertyNotSet;
        }
        return StartLogic();
    });
}

// The order matters: launch, look up the logics needed for the start, prepare, create the
// remaining ones, and report the end of the start. If the preparation fails, the others aren't
// created.
error_t BlCore::StartLogic() {
    const auto container = gateway_->container.Get();
    if (!container) throw ProductStopping();
    container->Launch();
    initDone_ = GetRequired<IObjectInitDone>();
    settings_.Set(GetRequired<IBlSettings>());
    // Looking these up creates the logics that serve them, if any.
    tuva::InterfacePtr<tuva::IObject> starters[3];
    constexpr InterfaceId kStarters[] = {InterfaceId{0x812C7336}, InterfaceId{0xACDDF9EE},
                                         InterfaceId{0x28694238}};
    // A missing starter is no error. Those found are referenced until the method returns, so they
    // live through the rest of the start.
    for (int i = 0; i < 3; ++i) gateway_->GetOptionalInterface(kStarters[i], starters[i].PutVoid(), {});

    const error_t prepared = initDone_->PrepareObjectInitDone();
    if (Failed(prepared)) return prepared;
    container->CreateAllRegistered();
    return initDone_->ObjectInitDone(container);
}

std::size_t BlCore::CountLogics() {
    const auto container = gateway_->container.Get();
    return container ? container->CountLogics() : 0;
}

// --- Stop ---------------------------------------------------------------------------------------------

void BlCore::Destroy(bool resolveFirst) {
    // The first call wins; a later one returns at once, possibly while the first is still at work.
    if (destroyed_.exchange(true) || !gateway_->taskManager) return;
    ReleaseLogic(resolveFirst);
}

// Goes from the outside in: first no new work, then the wait for running work, then the logics,
// and last the references to them.
void BlCore::ReleaseLogic(bool resolveFirst) {
    // Raised before anything is taken apart, so logics that ask `IsStopping` learn of the stop
    // while the rest still works.
    gateway_->destroying = true;
    // Every step runs even if an earlier one fails, and skips what the start didn't create.
    const auto step = [&](auto action) { std::ignore = tuva::Guarded(tracer_.get(), action); };
    // Keeps the container alive for the steps below, whatever happens to the other references,
    // until the `reset` further down.
    auto container = gateway_->container.Get();

    if (initDone_) step([&] { std::ignore = initDone_->Stop(); });
    // Tasks may still use logics, so they have to finish before the logics are released.
    if (threadPool_) step([&] { std::ignore = threadPool_->WaitForAllTasks(); });
    TUVA_TRACE(tracer_.get(), 800) << "Wait for tm calls";
    // Set before the wait, while `ForwardTmCall` counts itself before it reads the flag. A call
    // thus either sees the flag and gives up, or is counted and waited for. With either order
    // reversed, a call could slip past the wait and use a released logic. The stop must not be
    // started from inside such a call, as it would wait for itself.
    stopping_ = true;
    while (tmCallsInFlight_ != 0) std::this_thread::yield();
    if (container) step([&] { container->StartShutdown(resolveFirst); });
    // Runs after the shutdown and again after the release, since both can free further services.
    step([&] { FreeUnusedServices(); });
    if (container) step([&] { container->ReleaseAllLogics(); });
    step([&] { FreeUnusedServices(); });
    step([&] { UnregisterServiceLocator(); });
    gateway_->container.Set(nullptr);
    container.reset();
    PublishContainer({});  // needed if a factory of the host keeps the container alive
    // Removes the handlers that capture `this` before the dispatcher is stopped.
    messageConnections_.clear();
    if (dispatcher_) step([&] { dispatcher_->Stop(); });
    // `IsStopping` still answers true without it, thanks to `destroying`.
    gateway_->bl.Set(nullptr);
    tmCallbacks_.Set(nullptr);
    initDone_.reset();
    settings_.Set(nullptr);
    productSyncData_.reset();
    TUVA_TRACE(tracer_.get(), 700) << "BlCore::DestroyLogic finished";
}

void BlCore::FreeUnusedServices() {
    // The garbage collector is optional and runs first, so that services held only by garbage can
    // count as unused below.
    if (const auto garbage = tuva::TryGet<tuva::IGarbageCollector>(*locator_))
        std::ignore = garbage->Collect();
    TUVA_TRACE(tracer_.get(), 700) << "Before FreeUnusedServices";
    tuva::InterfacePtr<tuva::IUnusedServiceCollector> unused;
    const result_t result = tuva::GetInterfaceNoThrow(*locator_, unused);
    // A host without this service is no error; the failure is only traced.
    if (tuva::Succeeded(result)) {
        std::ignore = unused->FreeUnusedServices();
    } else {
        TUVA_TRACE(tracer_.get(), 500) << "Cannot get IUnusedServiceCollector, err = " << result;
    }
}

// --- Calls of the older framework ---------------------------------------------------------------------

error_t BlCore::SetSettings(const ost::Serializable& settings) {
    // Filled by `StartLogic` and emptied by the stop; outside that span the answer is
    // `eUnexpected`. The local copy keeps the target alive during the call.
    const auto target = settings_.Get();
    return target ? target->SetSettings(settings) : ost::eUnexpected;
}

error_t BlCore::GetSettings(ost::Serializable& settings) {
    const auto target = settings_.Get();
    return target ? target->GetSettings(settings) : ost::eUnexpected;
}

// Common path of the task manager calls. The answer is `eNotReady` once the stop has reached its
// wait, `eUnexpected` without a target, and otherwise that of the target.
template <class Call>
error_t BlCore::ForwardTmCall(Call call) {
    ++tmCallsInFlight_;
    error_t answer = ost::eNotReady;
    if (!stopping_) {
        // Local to this block, so the reference is gone before the count drops and the stop goes
        // on.
        const auto target = tmCallbacks_.Get();
        // An exception becomes an error code here. If it escaped, the count would not be lowered
        // and `ReleaseLogic` would wait forever.
        answer = ost_tuva::Guarded(tracer_.get(), [&] { return target ? call(*target) : ost::eUnexpected; });
    }
    --tmCallsInFlight_;
    return answer;
}

error_t BlCore::CustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t level,
                                  ost::CustomizeReason reason, void* extra) {
    // Capturing by reference is fine, because the call runs before `ForwardTmCall` returns.
    return ForwardTmCall([&](ITmCallbacks& target) {
        return target.CustomizeSettings(profile, settings, level, reason, extra);
    });
}

error_t BlCore::QueryService(std::uint32_t a1, std::uint32_t a2, std::string_view service, void** out) {
    return ForwardTmCall([&](ITmCallbacks& target) { return target.QueryService(a1, a2, service, out); });
}

error_t BlCore::AskAction(const ost::cProfile* task, ost::ActionId action, ost::Serializable* information,
                          ost::GuiId* gui, std::uint32_t* waitForGui) {
    return ForwardTmCall(
        [&](ITmCallbacks& target) { return target.AskAction(task, action, information, gui, waitForGui); });
}

error_t BlCore::FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3, std::uintptr_t a4,
                                  std::uintptr_t a5) {
    return ForwardTmCall([&](ITmCallbacks& target) { return target.FilterTaskMessage(a1, a2, a3, a4, a5); });
}

}  // namespace product_platform
