// The functions that the module exports.
#include "bl/core/object_factory.h"
#include "tuva/module.h"

using namespace tuva;

TUVA_EXPORT result_t tuvaGetObjectFactory(IServiceLocator*, ClassId classId, IObjectFactory** factory) {
    return product_platform::GetObjectFactory(product_platform::AllPackages(), classId, factory);
}

TUVA_EXPORT result_t tuvaCanUnloadModule() {
    return ModuleObject::Count() == 0 ? sOk : sFalse;
}

TUVA_EXPORT ITracer* GetTracer() {
    return ModuleTracer();
}
