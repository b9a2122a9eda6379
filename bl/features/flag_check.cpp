#include "bl/features/feature_flags.h"

namespace product_platform {

bool IsFeatureFlagEnabled(IFeatureFlags* flags, std::string_view name, tuva::ITracer* tracer) {
    if (!flags) {
        TUVA_TRACE(tracer, 700) << "No IFeatureFlags logic, will treat " << name << " as disabled";
        return false;
    }
    const tuva::result_t answer = flags->IsFeatureEnabled(name);
    if (Failed(answer))
        TUVA_TRACE(tracer, 500) << "Feature flag check failed: " << name << ", err: " << answer;
    return answer == tuva::sOk;
}

}  // namespace product_platform
