// Component libraries that the product loads itself.
#pragma once

#include <span>
#include <vector>

#include "tuva/host/global_registry.h"
#include "tuva/host/serialization.h"
#include "tuva/module.h"
#include "tuva/service_locator.h"
#include "tuva/windows/library.h"

namespace product_platform {

// Loads a library and registers its objects with the host, for the registrar's lifetime or that of the
// process.
class MetaModuleRegistrar {
public:
    enum class Lifetime { Scope, Process };

    // Throws if the library or one of its objects isn't available, and undoes registrations with
    // Lifetime::Scope.
    MetaModuleRegistrar(tuva::IServiceLocator& locator, std::u16string_view library,
                        std::span<const tuva::ClassId> globalObjects,
                        std::span<const tuva::ClassId> metaInfoProviders, Lifetime lifetime);
    ~MetaModuleRegistrar();
    MetaModuleRegistrar(const MetaModuleRegistrar&) = delete;
    MetaModuleRegistrar& operator=(const MetaModuleRegistrar&) = delete;

private:
    template <class Interface>
    using Objects = std::vector<tuva::InterfacePtr<Interface>>;

    explicit MetaModuleRegistrar(tuva::IServiceLocator& locator) : locator_(&locator) {}

    template <class Registry, class Interface>
    void Register(tuva::module::GetObjectFactory& getFactory, std::span<const tuva::ClassId> classes,
                  Lifetime lifetime, Objects<Interface>& objects);
    template <class Registry, class Interface>
    void Unregister(Objects<Interface>& objects) noexcept;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    tuva::windows::Module library_;
    Objects<tuva::IGlobalObject> globalObjects_;
    Objects<tuva::IMetaInfoProviderEx> metaInfoProviders_;
};

}  // namespace product_platform
