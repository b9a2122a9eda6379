// A fake that returns the state of single features. It sends no events; fire them in the test.
//
//   Put<IProductFeatureProvider>(tuva::Make<vesp::FakeProductFeatures>("KillSwitch"));   // this is enabled
#pragma once

#include <functional>
#include <set>
#include <string>

#include "bl/core/product_features.h"

namespace vesp {

struct FakeProductFeatures final : tuva::Implements<product_platform::IProductFeatureProvider> {
    using result_t = tuva::result_t;
    using FeatureState = product_platform::FeatureState;
    using FeatureStatus = product_platform::FeatureStatus;
    using Texts = tuva::vector_t<tuva::string8_t>;

    template <class... Names>
    explicit FakeProductFeatures(const Names&... names) : enabled{names...} {}

    result_t GetFeatureState(std::string_view name, FeatureState& state) override {
        state = enabled.contains(name) ? FeatureState::Enabled : FeatureState::Blocked;
        if (meanwhile) std::exchange(meanwhile, {})();
        return tuva::sOk;
    }
    result_t HasFeature(std::string_view, bool&) override { return tuva::eNotImplemented; }
    result_t GetFeatureStatus(std::string_view, FeatureStatus&) override { return tuva::eNotImplemented; }
    result_t GetFeatureStates(const Texts&, tuva::vector_t<FeatureState>&) override {
        return tuva::eNotImplemented;
    }
    result_t GetFeatureStatuses(const Texts&, tuva::vector_t<FeatureStatus>&) override {
        return tuva::eNotImplemented;
    }
    result_t GetFeatures(Texts&) override { return tuva::eNotImplemented; }
    result_t HasBlockReason(std::string_view, std::string_view, bool&) override {
        return tuva::eNotImplemented;
    }
    result_t IsFeatureAvailable(std::string_view, std::string_view, bool&) override {
        return tuva::eNotImplemented;
    }

    // Set these only while no other thread uses the fake.
    std::set<std::string, std::less<>> enabled;
    std::function<void()> meanwhile;  // called once, before the next state is returned
};

}  // namespace vesp
