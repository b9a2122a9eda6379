// Records what happens to in-product messages.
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

    // `control` belongs to this feature, or is null.
    IpmTechnicalUsage(tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl> control,
                      tuva::InterfacePtr<product_platform::ILogicThreadPool> pool)
        : control_(std::move(control)), pool_(std::move(pool)) {}

    bool HasControl() const { return static_cast<bool>(control_); }
    // Records the event on the pool, and sends it immediately, but not before the delayed start. Returns 1
    // without a control.
    tuva::result_t Add(tuva::string16_t place, IpmStatisticRecord record) const;

private:
    const tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl> control_;
    const tuva::InterfacePtr<product_platform::ILogicThreadPool> pool_;
};

}  // namespace bl::statistics
