// Checks whether a patch applies to this installation.
#include <algorithm>

#include "bl/patches/os_version.h"
#include "bl/patches/targeting_rules.h"
#include "bl/updater/filter_matcher.h"
#include "installation.h"

namespace product_platform {
namespace {

using patch_metadata::RangesContain;
using patch_metadata::Texts;

TextList ToList(const Texts& texts) {
    return {texts.begin(), texts.end()};
}

// The current language must match a pattern, and all installed languages must be listed literally.
bool MatchProductLocales(const Installation& here, const TextList& patterns, bool exactly) {
    return MatchLocalizationPatterns(here.GetCurrentLocalization(), patterns) &&
           here.MatchLocalizationListRule(patterns, exactly);
}

// Compares only the build, but the other fields must be well-formed.
bool MatchOsVersionList(const Installation& here, const Texts& versions) {
    return std::ranges::any_of(versions, [&](std::u16string_view text) {
        return patch_metadata::ParseOsVersion(text).build.value_or(here.os.build) == here.os.build;
    });
}

}  // namespace

bool FilterMatcher::CheckPatchTargetingRules(const patch_metadata::TargetingRules& rules) const {
    const Installation& here = *installation_;
    // An empty rule always passes, and its facts aren't read.
    const auto passes = [&](const char* name, const auto& rule, auto holds) {
        TUVA_TRACE(tracer_.get(), 700) << name;
        const bool passed = rule.empty() || holds();
        TUVA_TRACE(tracer_.get(), 700) << (rule.empty() ? "Filter is empty"
                                           : passed     ? "Filter is passed"
                                                        : "Filter is not passed");
        return passed;
    };
    TUVA_TRACE(tracer_.get(), 700) << "Start patch metadata targeting rules check...";
    return passes("product_locale_list.product_locale", rules.product_locales,
                  [&] {
                      return MatchProductLocales(here, ToList(rules.product_locales),
                                                 rules.product_locale_exact_match);
                  }) &&
           passes("ziva_id_ranges", rules.ziva_id_ranges,
                  [&] { return RangesContain(rules.ziva_id_ranges, here.GetZivaId()); }) &&
           passes("product_type_list.product_type", rules.product_types,
                  [&] { return here.IsProductTypeIn(ToList(rules.product_types)); }) &&
           passes("product_state_list.product_state", rules.product_states,
                  [&] { return here.MatchProductStates(ToList(rules.product_states)); }) &&
           passes("pcid", rules.pcid, [&] { return here.PcidContains(rules.pcid); }) &&
           passes("dates_ranges", rules.dates_ranges,
                  [&] { return IsNowInDateRanges(rules.dates_ranges); }) &&
           passes(
               "product_version_list->min", rules.product_version_min,
               [&] { return here.GetProductVersion() >= ParseFilterVersion(rules.product_version_min); }) &&
           passes(
               "product_version_list->max", rules.product_version_max,
               [&] { return here.GetProductVersion() <= ParseFilterVersion(rules.product_version_max); }) &&
           passes("os_type", rules.os_type, [&] { return here.MatchOsType(rules.os_type); }) &&
           passes("os_version_list.os_version", rules.os_versions,
                  [&] { return MatchOsVersionList(here, rules.os_versions); }) &&
           passes("os_version_list->min", rules.os_version_min,
                  [&] { return here.CurrentOsVersion() >= ParseFilterVersion(rules.os_version_min); }) &&
           passes("os_version_list->max", rules.os_version_max,
                  [&] { return here.CurrentOsVersion() <= ParseFilterVersion(rules.os_version_max); }) &&
           passes("product_tier_ranges", rules.product_tier_ranges,
                  [&] { return RangesContain(rules.product_tier_ranges, here.productTier); }) &&
           passes("system_architecture", rules.system_architecture,
                  [&] { return rules.system_architecture == GetSystemArchitecture(); }) &&
           passes("product_architecture", rules.product_architecture,
                  [&] { return rules.product_architecture == kProductArchitecture; });
}

}  // namespace product_platform
