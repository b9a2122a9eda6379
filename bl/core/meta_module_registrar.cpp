#include "bl/core/meta_module_registrar.h"

#include "tuva/exception.h"
#include "tuva/hex.h"

namespace product_platform {

using namespace tuva;

namespace {

void CheckFor(ClassId clsid, result_t result, std::string_view failure) {
    if (Succeeded(result)) return;
    throw CheckResultFailedException(result) << failure << " classId: " << FormatHex32(Code(clsid));
}

}  // namespace

MetaModuleRegistrar::MetaModuleRegistrar(IServiceLocator& locator, std::u16string_view library,
                                         std::span<const ClassId> globalObjects,
                                         std::span<const ClassId> metaInfoProviders, Lifetime lifetime)
    : MetaModuleRegistrar(locator) {
    // From here on, the destructor runs even if this constructor throws.
    library_ = windows::Module(
        winapi::LoadLibraryExW(string16_t(library).c_str(), {}, winapi::LOAD_WITH_ALTERED_SEARCH_PATH));
    if (!library_)
        throw CheckResultFailedException(windows::ResultCodeFromLastError())
            << "Module open failed. Filename: " << library;
    module::GetObjectFactory* getFactory;
    const result_t found = windows::GetModuleSymbol(library_.get(), "tuvaGetObjectFactory", getFactory);
    if (Failed(found))
        throw CheckResultFailedException(found)
            << "Module GetSymbol TUVA_GET_OBJECT_FACTORY_FUNC_NAME failed. Filename: " << library;
    Register<IGlobalRegistry>(*getFactory, globalObjects, lifetime, globalObjects_);
    Register<IMetaInfoProviderRegistry>(*getFactory, metaInfoProviders, lifetime, metaInfoProviders_);
}

MetaModuleRegistrar::~MetaModuleRegistrar() {
    Unregister<IMetaInfoProviderRegistry>(metaInfoProviders_);
    Unregister<IGlobalRegistry>(globalObjects_);
}

template <class Registry, class Interface>
void MetaModuleRegistrar::Register(module::GetObjectFactory& getFactory, std::span<const ClassId> classes,
                                   Lifetime lifetime, Objects<Interface>& objects) {
    objects.reserve(classes.size());
    for (const ClassId clsid : classes) {
        InterfacePtr<IObjectFactory> factory;
        CheckFor(clsid, getFactory(locator_.get(), clsid, factory.Put()), "getObjectFactoryFunc fail.");
        InterfacePtr<Interface> object;
        CheckFor(clsid, factory->CreateInstance(locator_.get(), Interface::kIid, object.PutVoid()),
                 "Creating Registry fail.");
        InterfacePtr<Registry> registry;
        CheckFor(clsid, GetInterfaceNoThrow(*locator_, registry), "Getting IGlobalRegistry fail.");
        CheckFor(clsid, registry->Register(object.get()), "Register fail.");
        if (lifetime == Lifetime::Scope) {
            objects.push_back(std::move(object));
        } else {
            std::ignore = library_.Detach();  // the host keeps using the library
        }
    }
}

template <class Registry, class Interface>
void MetaModuleRegistrar::Unregister(Objects<Interface>& objects) noexcept {
    for (const auto& object : objects) {
        try {
            Check(Get<Registry>(*locator_)->Unregister(object.get()));
        } catch (...) {
            std::ignore = handle_current_exception(locator_.get());
            std::ignore = library_.Detach();  // the host may still call the object
        }
    }
    objects.clear();
}

}  // namespace product_platform
