#include "bl/core/product_features.h"

#include "tuva/service_locator.h"

namespace product_platform {

bool IsProductFeatureEnabled(IProductFeatureProvider* provider, std::string_view name) {
    if (!provider) {
        TUVA_TRACE(tuva::ModuleTracer(), 300) << "No product feature provider: result = false";
        return false;
    }
    auto state = FeatureState::Unknown;
    return tuva::Succeeded(provider->GetFeatureState(name, state)) && state == FeatureState::Enabled;
}

bool IsProductFeatureEnabled(tuva::IServiceLocator& locator, std::string_view name) {
    tuva::InterfacePtr<IProductFeatureProvider> provider;
    const tuva::result_t found = TUVA_TRY(tuva::ModuleTracer(), tuva::GetInterfaceNoThrow(locator, provider));
    return tuva::Succeeded(found) && IsProductFeatureEnabled(provider.get(), name);
}

}  // namespace product_platform
