/*
 * Reads the product's settings from the service manager found through the locator. Either step can
 * fail; the failure is then traced and returned.
 */
#include "bl/vpn_features/product_settings.h"

#include "tuva/host/service_settings.h"
#include "tuva/service_locator.h"

namespace vesp {

tuva::result_t GetSettings(tuva::IServiceLocator& locator, ProductSettings& settings) {
    tuva::ITracer* const tracer = tuva::ModuleTracer();
    tuva::InterfacePtr<tuva::IServiceManager> serviceManager;
    const tuva::result_t found = tuva::GetInterfaceNoThrow(locator, serviceManager);
    if (Failed(found))
        return tuva::TraceFailure(tracer, found, "tuva::GetInterface(sl, serviceManager.Ref())");

    // Starts as a default ProductSettings, so the holder already has the type that the cast below
    // expects.
    tuva::any_struct_t stored{ProductSettings()};
    std::uint32_t unused = 0;
    const tuva::result_t read = serviceManager->GetServiceSettings2(ProductSettingsClsid, stored, unused);
    if (Failed(read))
        return tuva::TraceFailure(
            tracer, read, "serviceManager->GetServiceSettings2(ProductSettingsClsid, &settings, unused)");
    // Assigned after both calls have succeeded, so a failure leaves the caller's settings
    // untouched.
    settings = std::move(tuva::Cast<ProductSettings>(stored));
    return tuva::sOk;
}

}  // namespace vesp
