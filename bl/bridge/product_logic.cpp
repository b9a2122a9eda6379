// The product as an object of the older framework. Starts and stops the business logic, and forwards the task
// manager's calls to it.
#include <mutex>

#include "bl/core/lifecycle.h"
#include "classes.h"
#include "ostrel/root.h"
#include "tuva/service_locator.h"

namespace bl::bridge {
namespace {

using namespace ost;
using ost::error_t;
using namespace product_platform;
using tuva::InterfacePtr;

class BlOstrelProductLogic final : public IProductLogic {
public:
    explicit BlOstrelProductLogic(Object& object)
        : IProductLogic(object),
          locator_(ost_tuva::GetSL()),
          tracer_(tuva::TryGet<tuva::ITracer>(*locator_)) {}

    error_t ObjectInitDone() override;
    error_t ObjectPreClose() override;
    error_t GetProperty(PropertyId id, Property& value) override;
    error_t SetProperty(PropertyId id, const Property& value) override;

    error_t SetSettings(const Serializable& settings) override {
        return Forward(&Core::settings, &IBlSettings::SetSettings, settings);
    }
    error_t GetSettings(Serializable& settings) override {
        return Forward(&Core::settings, &IBlSettings::GetSettings, settings);
    }
    error_t CustomizeSettings(std::string_view profile, Serializable& settings, std::int32_t level,
                              CustomizeReason reason, void* extra) override {
        return Forward(&Core::callbacks, &ITmCallbacks::CustomizeSettings, profile, settings, level, reason,
                       extra);
    }
    error_t QueryService(std::uint32_t a1, std::uint32_t a2, std::string_view service, void** out) override {
        return Forward(&Core::callbacks, &ITmCallbacks::QueryService, a1, a2, service, out);
    }
    error_t AskAction(const cProfile* task, ActionId id, Serializable* information, GuiId* gui,
                      std::uint32_t* waitForGui) override {
        return Forward(&Core::callbacks, &ITmCallbacks::AskAction, task, id, information, gui, waitForGui);
    }
    error_t FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3, std::uintptr_t a4,
                              std::uintptr_t a5) override {
        return Forward(&Core::callbacks, &ITmCallbacks::FilterTaskMessage, a1, a2, a3, a4, a5);
    }

private:
    // Held from start to stop.
    struct Core {
        InterfacePtr<IBlCoreService> service;
        InterfacePtr<ITmCallbacks> callbacks;
        InterfacePtr<IBlSettings> settings;
    };
    // The task manager's threads may call at any time.
    Core core() {
        std::scoped_lock lock(mutex_);
        return core_;
    }
    template <class Target, class... Parameters, class... Arguments>
    error_t Forward(InterfacePtr<Target> Core::* member, error_t (Target::*operation)(Parameters...),
                    Arguments&&... arguments) {
        const auto target = core().*member;
        return target ? (target.get()->*operation)(std::forward<Arguments>(arguments)...) : eNotReady;
    }
    void** FindProperty(PropertyId id);

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    void* configuration_ = nullptr;
    void* reserved_ = nullptr;
    std::mutex mutex_;
    Core core_;
};

error_t BlOstrelProductLogic::ObjectInitDone() {
    Core found;
    const tuva::result_t result = tuva::Guarded(tracer_.get(), [&] {
        found.service = tuva::Get<IBlCoreService>(*locator_);
        tuva::Check(found.service->QueryInterface(ITmCallbacks::kIid, found.callbacks.PutVoid()));
        tuva::Check(found.service->QueryInterface(IBlSettings::kIid, found.settings.PutVoid()));
    });
    if (Failed(result)) {
        TUVA_TRACE(tracer_.get(), 300)
            << "BlOstrelProductLogic::ObjectInitDone - can not load service " << result;
        return ost_tuva::TuvaResultToOstrelError(result);
    }
    {
        std::scoped_lock lock(mutex_);
        core_ = found;
    }
    return found.service->Start(&object());
}

error_t BlOstrelProductLogic::ObjectPreClose() {
    // The core still handles calls while it stops.
    if (const auto service = core().service) service->DestroyLogic();
    Core ended;
    std::scoped_lock lock(mutex_);
    std::swap(core_, ended);
    return sOk;
}

void** BlOstrelProductLogic::FindProperty(PropertyId id) {
    if (id == PropertyId::ProductConfiguration) return &configuration_;
    return id == PropertyId::ProductReserved ? &reserved_ : nullptr;
}

error_t BlOstrelProductLogic::GetProperty(PropertyId id, Property& value) {
    void** const property = FindProperty(id);
    if (!property) return eNoSuchProperty;
    value = *property;
    return sOk;
}

error_t BlOstrelProductLogic::SetProperty(PropertyId id, const Property& value) {
    void** const property = FindProperty(id);
    if (!property) return eNoSuchProperty;
    void* const* const pointer = std::get_if<void*>(&value);
    if (!pointer) return eInvalidType;
    *property = *pointer;
    return sOk;
}

}  // namespace

std::unique_ptr<ObjectBase> CreateProductLogic(Object& object, std::uint32_t interfaceId) {
    return CreateImplementation<BlOstrelProductLogic, kProductLogicClass.interfaceId>(object, interfaceId);
}

}  // namespace bl::bridge
