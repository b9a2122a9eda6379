// Reading and changing what the user has set up:
//
//   UpdateProductSettings(locator, [&](ProductSettings& settings) { settings.autoRun = false; });
#pragma once

#include <functional>

#include "bl/vpn_features/product_settings.h"
#include "tuva/expect.h"
#include "tuva/host/settings_modifier.h"
#include "tuva/service_locator.h"

namespace vesp {

// A setting is refused, because the product feature that it needs isn't enabled.
inline constexpr tuva::result_t eNeedsBlockedFeature = tuva::Result(0x80000061);

inline ProductSettings GetSettingsOrThrow(tuva::IServiceLocator& locator) {
    ProductSettings settings;
    tuva::Check(GetSettings(locator, settings));
    return settings;
}

// For a logic that goes on without them: the failure stands in its own trace too.
tuva::result_t ReadProductSettings(const auto& logic, ProductSettings& settings,
                                   std::source_location where = std::source_location::current()) {
    return tuva::TraceFailure(logic.tracer(), GetSettings(*logic.context().locator, settings),
                              "GetSettings(GetServiceLocator(), settings)", where);
}

// What an ISettingsChangedEvent of ProductSettingsClsid carries. Null, and traced, for any other record.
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
