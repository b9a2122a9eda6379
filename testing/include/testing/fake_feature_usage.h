// Records feature usage: Put<IFeatureUsageControlFactory>(usage), then usage->Take().
#pragma once

#include <mutex>
#include <vector>

#include "bl/statistics/feature_usage.h"
#include "tuva/text.h"

namespace vesp {

class FakeFeatureUsage final : public tuva::Implements<product_platform::IFeatureUsageControlFactory> {
public:
    struct Event {
        std::u16string feature;
        std::u16string first, second;  // key and value, or source and action; numbers in decimal
        std::u16string trackingId = {};
        tuva::any_struct_t data = {};
    };

    // Returns the events since the last call.
    std::vector<Event> Take() {
        std::scoped_lock lock(mutex_);
        return std::exchange(events_, {});
    }

    tuva::result_t CreateControl(
        std::u16string_view feature,
        tuva::InterfacePtr<product_platform::IFeatureUsageControl>& control) override {
        return control = tuva::Make<Control>(*this, feature), tuva::sOk;
    }
    tuva::result_t CreateProtectionUsageControl(
        std::u16string_view feature,
        tuva::InterfacePtr<product_platform::IProtectionUsageControl>& control) override {
        return control = tuva::Make<Control>(*this, feature), tuva::sOk;
    }
    tuva::result_t CreateStructuredFeatureUsageControl(
        std::u16string_view feature,
        tuva::InterfacePtr<product_platform::IStructuredFeatureUsageControl>& control) override {
        return control = tuva::Make<Control>(*this, feature), tuva::sOk;
    }
    tuva::result_t CreateUiTechnicalStatisticsControl(
        tuva::InterfacePtr<product_platform::IUiTechnicalStatisticsControl>&) override {
        return tuva::eNotImplemented;
    }

private:
    class Control final : public tuva::Implements<product_platform::IFeatureUsageControl,
                                                  product_platform::IProtectionUsageControl,
                                                  product_platform::IStructuredFeatureUsageControl> {
    public:
        Control(FakeFeatureUsage& owner, std::u16string_view feature) : owner_(&owner), feature_(feature) {}

        tuva::result_t AddEvent(std::u16string_view key, std::u16string_view value) override {
            return Add(key, value, {}, {});
        }
        tuva::result_t AddData(std::u16string_view source, std::u16string_view action,
                               tuva::anydescrptr_t data) override {
            return Add(source, action, {}, tuva::any_struct_t(data));
        }
        tuva::result_t AddUiStatistic(std::uint32_t source, std::uint32_t action,
                                      std::u16string_view trackingId,
                                      const tuva::any_struct_t& data) override {
            return Add(tuva::ToString16(source), tuva::ToString16(action), trackingId, data);
        }
        tuva::result_t Finish() override { return tuva::sOk; }

    private:
        tuva::result_t Add(std::u16string_view first, std::u16string_view second,
                           std::u16string_view trackingId, tuva::any_struct_t data) {
            using Text = std::u16string;
            std::scoped_lock lock(owner_->mutex_);
            owner_->events_.push_back(
                {feature_, Text(first), Text(second), Text(trackingId), std::move(data)});
            return tuva::sOk;
        }

        const tuva::InterfacePtr<FakeFeatureUsage> owner_;
        const std::u16string feature_;
    };

    std::mutex mutex_;
    std::vector<Event> events_;
};

}  // namespace vesp
