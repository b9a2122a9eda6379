// The module's exported functions.
#include "tuva/module.h"

using namespace tuva;

TUVA_EXPORT result_t tuvaGetObjectFactory(IServiceLocator*, ClassId, IObjectFactory** factory) {
    *factory = nullptr;
    return eNotImplemented;
}

TUVA_EXPORT result_t tuvaCanUnloadModule() {
    return ModuleObject::Count() == 0 ? sOk : sFalse;
}

TUVA_EXPORT ITracer* GetTracer() {
    return ModuleTracer();
}
