// Records what becomes of in-product messages.
#pragma once

#include "bl/core/context.h"
#include "bl/statistics/feature_usage.h"

namespace bl::statistics {

struct IpmStatisticRecord {
    tuva::string8_t action;
    tuva::string8_t contentId;
    TUVA_RECORD(IpmStatisticRecord, 0x954FEBBF, action, contentId)
};

class IpmTechnicalUsage {
public:
    static constexpr char kFeature[] = "IPM Technical";

    // The control is that of this feature, or null.
    IpmTechnicalUsage(tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl> control,
                      tuva::InterfacePtr<product_platform::ILogicThreadPool> pool)
        : control_(std::move(control)), pool_(std::move(pool)) {}

    bool HasControl() const { return static_cast<bool>(control_); }
    // On the pool, and handed on at once: nothing else sends such a feature before the next start. 1 without
    // a control.
    tuva::result_t Add(tuva::string16_t place, IpmStatisticRecord record) const;

private:
    const tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl> control_;
    const tuva::InterfacePtr<product_platform::ILogicThreadPool> pool_;
};

}  // namespace bl::statistics
