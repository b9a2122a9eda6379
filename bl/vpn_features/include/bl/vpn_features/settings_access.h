// Functions that read and change the user's settings:
//
//   UpdateProductSettings(locator, [&](ProductSettings& settings) { settings.autoRun = false; });
#pragma once

#include <functional>

#include "bl/vpn_features/product_settings.h"
#include "tuva/expect.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/service_locator.h"

namespace vesp {

// The product feature that a setting needs isn't enabled.
inline constexpr tuva::result_t eNeedsBlockedFeature = tuva::Result(0x80000061);

inline ProductSettings GetSettingsOrThrow(tuva::IServiceLocator& locator) {
    ProductSettings settings;
    tuva::Check(GetSettings(locator, settings));
    return settings;
}

// For logics that continue without the settings. Also traces a failure in the logic's own trace.
tuva::result_t ReadProductSettings(const auto& logic, ProductSettings& settings,
                                   std::source_location where = std::source_location::current()) {
    return tuva::TraceFailure(logic.tracer(), GetSettings(*logic.context().locator, settings),
                              "GetSettings(GetServiceLocator(), settings)", where);
}

// Returns the settings in an ISettingsChangedEvent of ProductSettingsClsid. Traces other records and returns
// null.
inline const ProductSettings* ExpectProductSettings(
    tuva::ITracer* tracer, const tuva::any_struct_t& changed,
    std::source_location where = std::source_location::current()) {
    const ProductSettings* const settings = changed.As<ProductSettings>();
    tuva::Expect(tracer, settings != nullptr,
                 "settings.IsValid() && (settings.GetSerId() == (static_cast<tuva::types::serid_t>("
                 "tuva::SerObjId_Unqualified<ProductSettings>::eIID)))",
                 where);
    return settings;
}

// Changes the settings in one transaction, which fires ISettingsChangedEvent afterwards if anything has
// changed. Traces failures.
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
