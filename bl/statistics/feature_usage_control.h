// Records the events of a feature, for the interfaces that logics and the user interface use.
#pragma once

#include <memory>

#include "bl/statistics/feature_usage.h"
#include "feature_usage_data_helper.h"

namespace bl::statistics {

// One per feature. Thread-safe. Its holders may outlive the logic.
class FeatureUsageControl {
public:
    FeatureUsageControl(tuva::string8_t name, std::shared_ptr<FeatureUsageDataHelper> dataHelper)
        : name_(std::move(name)), dataHelper_(std::move(dataHelper)) {}

    const tuva::string8_t& name() const { return name_; }
    FeatureUsageDataHelper& dataHelper() const { return *dataHelper_; }
    tuva::ITracer* tracer() const { return dataHelper_->tracer(); }

    bool IsAllowed() const { return dataHelper_->IsAllowed(name_); }
    // Both return 1 if recording isn't allowed.
    tuva::result_t Add(tuva::string8_t key, tuva::string8_t value);
    tuva::result_t AddEvent(tuva::string8_t source, tuva::string8_t action, std::u16string_view trackingId,
                            tuva::any_struct_t data);

    void SendByPartial(std::uint32_t limit);
    tuva::result_t Flush();

private:
    template <class Event>
    tuva::result_t Append(Event event);
    tuva::string8_t GetStringSid() const;
    std::uint16_t GetSystemUserId() const;

    const tuva::string8_t name_;
    const std::shared_ptr<FeatureUsageDataHelper> dataHelper_;
    // Size of the feature's events when the last one was added. Only saves reading the storage.
    std::atomic<std::uint32_t> storedSize_ = 0;
};

// Like tuva::Guarded, but also traces the method's name.
template <class Action>
tuva::result_t GuardedMethod(tuva::ITracer* tracer, const char* method, Action action) {
    return tuva::Guarded(tracer, [&] {
        try {
            return action();
        } catch (...) {
            TUVA_TRACE(tracer, 300) << "Error on " << method << " method";
            throw;
        }
    });
}

using SharedControl = std::shared_ptr<FeatureUsageControl>;

tuva::InterfacePtr<product_platform::IFeatureUsageControl> MakeKeyValueControl(SharedControl control);
tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl> MakeStructuredControl(
    SharedControl control);
tuva::InterfacePtr<product_platform::IProtectionUsageControl> MakeProtectionControl(SharedControl control);
tuva::InterfacePtr<product_platform::IUiTechnicalStatisticsControl> MakeUiTechnicalControl(
    std::shared_ptr<FeatureUsageDataHelper> dataHelper);

}  // namespace bl::statistics
