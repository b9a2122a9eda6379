// The functions that the module exports.
#include <vector>

#include "bl/core/object_factory.h"
#include "bl/crypto/crypto_module.h"
#include "ostrel/root.h"
#include "tuva/module.h"

using namespace tuva;

TUVA_EXPORT result_t tuvaGetObjectFactory(IServiceLocator* locator, ClassId classId,
                                          IObjectFactory** factory) {
    if (!factory) return eInvalidArgument;
    *factory = nullptr;
    // The module needs its crypto library. Loading it in a static initializer would end the process if it is
    // missing.
    try {
        huxwend_common::CryptoSslLoader::Instance()->EnsureLoaded();
    } catch (const std::exception&) {
        return handle_current_exception(locator);
    }
    return product_platform::GetObjectFactory(product_platform::AllPackages(), classId, factory);
}

TUVA_EXPORT result_t tuvaCanUnloadModule() {
    return ModuleObject::Count() == 0 ? sOk : sFalse;
}

TUVA_EXPORT ITracer* GetTracer() {
    return ModuleTracer();
}

// The older framework calls this when it loads the module as a plug-in, and before it unloads it.
TUVA_EXPORT std::uint32_t DllMain(ost::Root* root, std::uint32_t reason, ost::error_t& error) {
    std::vector<ost::ClassRegistration> classes;
    for (const auto* package : product_platform::AllPackages())
        classes.insert(classes.end(), package->classes.begin(), package->classes.end());
    return ost::PluginEntry(root, reason, error, classes);
}
