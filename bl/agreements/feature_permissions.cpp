/*
 * Turns the rules of the settings into groups of table entries, and keeps the set of features
 * whose groups are accepted. Resolve does the lookups that can fail, and is static, so a bad rule
 * leaves the current requirements alone. Replace then installs the result, but permissions follow
 * only at the next Recompute. IsAllowed reads just the calculated set.
 */
#include "feature_permissions.h"

#include <algorithm>

namespace licensing::agreements {
namespace {

using Alternative = FeaturePermissions::Alternative;
using Group = FeaturePermissions::Group;

Group Only(const AgreementEntry* entry, std::string_view id) {
    if (!entry) throw tuva::CheckFailedException() << "Unknown agreement " << id;
    // The group is a span of one element inside the table, so it is valid only as long as that
    // entry stays in place.
    return {entry, 1};
}

Group AnyVersion(AgreementTable& table, std::string_view id) {
    const Group versions = table.Versions(id);
    if (versions.empty()) throw tuva::CheckFailedException() << "Unknown agreement " << id << "()";
    return versions;
}

Alternative GroupsOf(const AgreementAlternative& alternative, AgreementTable& table) {
    Alternative groups;
    if (alternative.agreementVersions.empty())
        for (const tuva::string8_t& id : alternative.agreementIds)
            groups.push_back(Only(table.FindDefault(id), id));
    // For example, the key {"Eula", ""} adds one group with all versions of Eula, while {"Eula",
    // "2"} adds a group with that single entry.
    for (const auto& [id, version] : alternative.agreementVersions)
        groups.push_back(version.empty() ? AnyVersion(table, id) : Only(table.FindVersion(id, version), id));
    return groups;
}

bool IsSatisfied(const Alternative& alternative) {
    // Each group needs one accepted entry. An alternative without groups is satisfied, because
    // all_of is true for an empty range.
    return std::ranges::all_of(
        alternative, [](Group group) { return std::ranges::any_of(group, &AgreementEntry::IsAccepted); });
}

}  // namespace

FeaturePermissions::Requirements FeaturePermissions::Resolve(const AgreementsManagerSettings& settings,
                                                             AgreementTable& table) {
    Requirements requirements;
    for (const auto* rules : {&settings.featureRules, &settings.featureRules2, &settings.featureRules3,
                              &settings.featureRules4}) {
        for (const FeatureRequirementRule& rule : *rules) {
            std::vector<Alternative> alternatives;
            for (const AgreementAlternative& alternative : rule.alternatives)
                alternatives.push_back(GroupsOf(alternative, table));
            // Keeps the first rule for a key, in the order of the four lists. Later duplicates are
            // ignored, but an unknown agreement in them still throws, as their groups are resolved
            // first.
            requirements.try_emplace({rule.featureId, rule.subId}, std::move(alternatives));
        }
    }
    return requirements;
}

void FeaturePermissions::Replace(Requirements requirements) {
    std::scoped_lock lock(lock_);
    // The old requirements end up in the parameter, which is destroyed after the lock is released.
    requirements_.swap(requirements);
}

void FeaturePermissions::Recompute() {
    std::scoped_lock lock(lock_);
    for (const auto& [feature, alternatives] : requirements_) {
        // An empty list needs its own test, since any_of is false for it.
        if (alternatives.empty() || std::ranges::any_of(alternatives, IsSatisfied)) {
            allowed_.insert(feature);
        } else {
            allowed_.erase(feature);
        }
    }
}

bool FeaturePermissions::IsAllowed(FeatureKey feature) const {
    std::scoped_lock lock(lock_);
    return allowed_.contains(feature);
}

bool FeaturePermissions::HasRequirement(FeatureKey feature) const {
    std::scoped_lock lock(lock_);
    return requirements_.contains(feature);
}

}  // namespace licensing::agreements
