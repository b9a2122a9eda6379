// Reading and changing what the user has set up:
//
//   UpdateProductSettings(locator, [&](ProductSettings& settings) { settings.autoRun = false; });
#pragma once

#include <functional>

#include "bl/vpn_features/product_settings.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/service_locator.h"

namespace vesp {

inline ProductSettings GetSettingsOrThrow(tuva::IServiceLocator& locator) {
    ProductSettings settings;
    tuva::Check(GetSettings(locator, settings));
    return settings;
}

// In one transaction of the service manager, which then tells of the change. A failure is traced.
inline tuva::result_t UpdateProductSettings(tuva::IServiceLocator& locator,
                                            const std::function<void(ProductSettings&)>& change) {
    tuva::ITracer* const tracer = tuva::ModuleTracer();
    tuva::InterfacePtr<tuva::IServiceManager> serviceManager;
    if (const tuva::result_t found = tuva::GetInterfaceNoThrow(locator, serviceManager); Failed(found))
        return tuva::TraceFailure(tracer, found, "tuva::GetInterface(sl, serviceManager.Ref())");
    return tuva::TraceFailure(
        tracer, tuva::ModifyServiceSettings<ProductSettings>(*serviceManager, ProductSettingsClsid, change),
        "rc");
}

}  // namespace vesp
