#include "bl/updater/updatable_settings_filter.h"

#include "bl/core/logic.h"
#include "bl/notifications/product_states.h"
#include "bl/updater/filter_matcher.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::result_t;

class UpdatableSettingsFilter final : public Logic<UpdatableSettingsFilter, Requires<IProductStateProvider>,
                                                   Publishes<IUpdatableSettingsFilter>> {
public:
    static constexpr tuva::ClassId kClassId{0x799277EF};
    static constexpr char kName[] = "UpdatableSettingsFilter";
    using Logic::Logic;

    result_t CheckFilters(const Filters& filters) override {
        return Guarded([&] {
            const FilterMatcher matcher = MakeMatcher();
            if (filters.empty()) {
                TUVA_TRACE(tracer(), 700) << "No filters";
            }
            for (const auto& [name, argument] : filters)
                if (!Passes(matcher, name, argument)) return tuva::sFalse;
            return tuva::sOk;
        });
    }

    result_t CheckMetadata(const patch_metadata::TargetingRules& rules) override {
        return Guarded(
            [&] { return MakeMatcher().CheckPatchTargetingRules(rules) ? tuva::sOk : tuva::sFalse; });
    }

private:
    FilterMatcher MakeMatcher() { return {*context().locator, &Get<IProductStateProvider>()}; }

    bool Passes(const FilterMatcher& matcher, std::u16string_view name, std::u16string_view argument) const {
        const FilterFunction* const filter = matcher.Find(name);
        if (!filter) {
            TUVA_TRACE(tracer(), 700) << "Filter name not found: " << name;
            return true;
        }
        const bool passed = matcher.MatchNamedFilter(*filter, name, argument);
        TUVA_TRACE(tracer(), 700) << (passed ? "Filter passed: " : "Filter NOT passed: ") << name;
        return passed;
    }
};

}  // namespace

extern const LogicRegistryRecord kUpdatableSettingsFilter =
    LogicRegistryRecord::Of<UpdatableSettingsFilter>();

}  // namespace bl::updater
