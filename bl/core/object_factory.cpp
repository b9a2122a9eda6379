#include "bl/core/object_factory.h"

#include <mutex>

#include "bl/core/factory_container.h"

namespace product_platform {
namespace {

using tuva::InterfaceId;
using tuva::result_t;

std::mutex containerMutex;
std::weak_ptr<factory_container> publishedContainer;

class Object2Factory final : public tuva::Implements<tuva::IObjectFactory> {
public:
    explicit Object2Factory(const ServiceObject& object) : object_(object) {}

    result_t CreateInstance(tuva::IServiceLocator* locator, InterfaceId iid, void** out) override {
        if (!locator) return tuva::eInvalidArgument;
        try {
            return object_.create(*locator)->QueryInterface(iid, out);
        } catch (...) {
            return tuva::handle_current_exception(locator, "Exception during object construction: ");
        }
    }

private:
    const ServiceObject& object_;
};

class LogicObjectFactory final : public tuva::Implements<tuva::IObjectFactory> {
public:
    LogicObjectFactory(std::shared_ptr<factory_container> container, tuva::ClassId clsid)
        : container_(std::move(container)), clsid_(clsid) {}

    result_t CreateInstance(tuva::IServiceLocator* locator, InterfaceId iid, void** out) override {
        return container_->CreateInstance(locator, clsid_, iid, out);
    }

private:
    const std::shared_ptr<factory_container> container_;
    const tuva::ClassId clsid_;
};

}  // namespace

void PublishContainer(std::weak_ptr<factory_container> container) {
    std::scoped_lock lock(containerMutex);
    publishedContainer = std::move(container);
}

std::shared_ptr<factory_container> PublishedContainer() {
    std::scoped_lock lock(containerMutex);
    return publishedContainer.lock();
}

result_t GetObjectFactory(std::span<const Package* const> packages, tuva::ClassId clsid,
                          tuva::IObjectFactory** factory) noexcept {
    *factory = nullptr;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        for (const Package* package : packages)
            for (const ServiceObject& object : package->objects)
                if (object.clsid == clsid) {
                    *factory = tuva::Make<Object2Factory>(object).Detach();
                    return tuva::sOk;
                }
        auto container = PublishedContainer();
        if (!container || !container->IsServiceManagerLogic(clsid)) return tuva::eNotImplemented;
        *factory = tuva::Make<LogicObjectFactory>(std::move(container), clsid).Detach();
        return tuva::sOk;
    });
}

}  // namespace product_platform
