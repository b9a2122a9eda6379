/*
 * Turns the names and values of an index's rules into enum numbers through tables of names, and
 * compares them with the circumstances. CheckRules goes over the rules twice: InstallType and
 * StartupType rules are alternatives within their kind, so it collects matches first, and
 * FeatureUsed rules are asked only once both kinds have matched. A text that a lookup doesn't find
 * throws, rather than counting as a rule that doesn't fit.
 */
#include "index_rules.h"

#include <algorithm>
#include <iterator>

#include "tuva/exception.h"

namespace bl::updatable_ui {
namespace {

using product_platform::StartupType;
using product_platform::ViewAge;

// The order must stay that of kRuleKinds, because ValueOf casts a position in the table to this
// type.
enum class RuleKind { InstallType, StartupType, Bundle, FeatureUsed, Any };
// Besides following kUsagePeriods, these numbers are compared with those of ViewAge, so reordering
// them changes which uses count as recent enough.
enum class UsagePeriod : std::uint32_t { Daily, Weekly, Monthly, Yearly, Forever, Never };

constexpr std::u16string_view kRuleKinds[] = {kInstallTypeRule, kStartupTypeRule, u"Bundle", u"FeatureUsed",
                                              u"Any"};
// Positions become InstallType numbers: "Migration" is at position 4, which is
// InstallType::Migration.
constexpr std::u16string_view kInstallTypes[] = {u"Install",           u"Upgrade",   u"Reinstall",
                                                 u"TotalForceUpgrade", u"Migration", kAnyValue};
constexpr std::u16string_view kStartupTypes[] = {u"Unknown", u"NotFirstStartInSession",
                                                 u"FirstStartAfterReboot", u"FirstStartAfterInstall"};
// "Dayly" is spelled like this in every index.
constexpr std::u16string_view kUsagePeriods[] = {u"Dayly",  u"Weekly",  u"Monthly",
                                                 u"Yearly", u"Forever", u"Never"};

template <class Value, std::size_t N>
Value ValueOf(std::u16string_view text, const std::u16string_view (&names)[N]) {
    // The comparison is exact and case-sensitive, so "installtype" isn't found and throws.
    const auto name = std::ranges::find(names, text);
    tuva::Check(name != std::end(names));
    return static_cast<Value>(name - std::begin(names));
}

bool FitsInstallType(std::u16string_view value, InstallType now) {
    const auto type = ValueOf<InstallType>(value, kInstallTypes);
    // The wildcard works only on the rule's side: if `now` is Any, a rule such as "Install"
    // doesn't fit.
    return type == InstallType::Any || type == now;
}

bool FitsStartupType(std::u16string_view value, StartupType now) {
    // Must precede the lookup, because "Any" isn't in kStartupTypes and would throw there.
    if (value == kAnyValue) return true;
    const auto type = ValueOf<StartupType>(value, kStartupTypes);
    return type == StartupType::Unknown || type == now;
}

// "Weekly:name" requires that the feature was used within the last week.
bool FitsFeatureUse(std::u16string_view value, const Circumstances& now, tuva::string16_t& error) {
    // Without a colon, find returns npos, which min cuts to the length. For "Used", both `colon`
    // and the start of `feature` are 4, so the feature is empty and the rule fails with its own
    // error.
    const std::size_t colon = std::min(value.find(u':'), value.size());
    const std::u16string_view feature = value.substr(std::min(colon + 1, value.size()));
    if (feature.empty()) {
        error = u"FeatureUsed type rule check failed";
        return false;
    }
    const auto period = ValueOf<UsagePeriod>(value.substr(0, colon), kUsagePeriods);
    std::string name;
    for (const char16_t unit : feature) name.push_back(static_cast<char>(unit));
    const ViewAge lastUse = now.getLastUse(name);
    if (period == UsagePeriod::Never) return lastUse == ViewAge::Never;
    // Lower numbers mean more recent use. Monthly is 2, so a last use of ViewAge::Month fits it,
    // but not Weekly, which is 1.
    return static_cast<std::uint32_t>(lastUse) <= static_cast<std::uint32_t>(period);
}

}  // namespace

// At least one InstallType rule and one StartupType rule must match, and all FeatureUsed rules.
bool CheckRules(const UpdateIndex& index, const Circumstances& now, tuva::string16_t& error) {
    bool installTypeFits = false, startupTypeFits = false;
    for (const auto& [rule, value] : index.rules) {
        const auto kind = ValueOf<RuleKind>(rule, kRuleKinds);
        // The operator |= evaluates its right side even after a match, so later unknown values
        // still throw.
        if (kind == RuleKind::InstallType) installTypeFits |= FitsInstallType(value, now.installType);
        if (kind == RuleKind::StartupType) startupTypeFits |= FitsStartupType(value, now.startupType);
    }
    error.clear();
    if (!installTypeFits) error = u"instal type rule check failed";
    if (installTypeFits && !startupTypeFits) error = u"start type rule check failed";
    if (!error.empty()) return false;

    for (const auto& [rule, value] : index.rules)
        if (ValueOf<RuleKind>(rule, kRuleKinds) == RuleKind::FeatureUsed &&
            !FitsFeatureUse(value, now, error)) {
            // FitsFeatureUse gives a reason only for a missing feature name, so a feature that
            // wasn't used in time gets this general one.
            if (error.empty()) error = u"rule check failed";
            return false;
        }
    return true;
}

}  // namespace bl::updatable_ui
