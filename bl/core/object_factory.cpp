#include "bl/core/object_factory.h"

#include <algorithm>
#include <mutex>

#include "bl/core/factory_container.h"
#include "tuva/class_list.h"

namespace product_platform {
namespace {

using tuva::ClassId;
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

// Lists service objects, and logics that the host manages. It is its own factory.
class ClassList final : public tuva::Implements<tuva::module::IClassList, tuva::IObjectFactory> {
public:
    explicit ClassList(std::span<const Package* const> packages) : packages_(packages) {}

    result_t CreateInstance(tuva::IServiceLocator*, InterfaceId iid, void** out) override {
        return QueryInterface(iid, out);
    }

    ClassId GetClassServing(InterfaceId iid) override {
        if (iid == tuva::IObject::kIid) return {};
        ClassId found{};
        int count = 0;
        const auto look = [&](ClassId clsid, std::span<const InterfaceId> interfaces) {
            if (clsid == found || std::ranges::count(interfaces, iid) == 0) return;
            found = clsid;
            ++count;
        };
        for (const Package* package : packages_) {
            for (const ServiceObject& object : package->objects) look(object.clsid, object.interfaces);
            for (const LogicRegistryRecord* logic : package->logics) {
                if (!logic->managedByHost) continue;
                look(logic->clsid, logic->served);
                look(logic->clsid, logic->published);
            }
        }
        return count == 1 ? found : ClassId{};
    }

    bool IsShared(ClassId clsid) override {
        for (const Package* package : packages_)
            for (const ServiceObject& object : package->objects)
                if (object.clsid == clsid) return object.isShared;
        return false;  // logics are owned by their container
    }

private:
    const std::span<const Package* const> packages_;
};

class LogicObjectFactory final : public tuva::Implements<tuva::IObjectFactory> {
public:
    LogicObjectFactory(std::shared_ptr<factory_container> container, ClassId clsid)
        : container_(std::move(container)), clsid_(clsid) {}

    result_t CreateInstance(tuva::IServiceLocator* locator, InterfaceId iid, void** out) override {
        return container_->CreateInstance(locator, clsid_, iid, out);
    }

private:
    const std::shared_ptr<factory_container> container_;
    const ClassId clsid_;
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

result_t GetObjectFactory(std::span<const Package* const> packages, ClassId clsid,
                          tuva::IObjectFactory** factory) noexcept {
    *factory = nullptr;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        if (clsid == tuva::module::kClassListClass) {
            *factory = tuva::Make<ClassList>(packages).Detach();
            return tuva::sOk;
        }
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
