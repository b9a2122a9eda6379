// Which features the accepted agreements allow.
#pragma once

#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "agreement_table.h"

namespace licensing::agreements {

struct FeatureKey {
    std::uint32_t featureId;
    std::uint32_t subId;

    bool operator==(const FeatureKey&) const = default;
    struct Hash {
        std::size_t operator()(FeatureKey key) const noexcept { return key.featureId + key.subId; }
    };
};

// The answers are worked out when something changes. A question takes only this object's lock, under which
// nobody else is ever called.
class FeaturePermissions {
public:
    using Group = std::span<const AgreementEntry>;  // one of them has to be accepted
    using Alternative = std::vector<Group>;
    using Requirements = std::unordered_map<FeatureKey, std::vector<Alternative>, FeatureKey::Hash>;

    // They point into the table. Throws for a rule with an unknown agreement.
    static Requirements Resolve(const AgreementsManagerSettings& settings, AgreementTable& table);

    // For the table's owner, under its lock. A feature that has lost its rule keeps its last answer.
    void Replace(Requirements requirements);
    void Recompute();

    bool IsAllowed(FeatureKey feature) const;
    bool HasRequirement(FeatureKey feature) const;

private:
    mutable std::mutex lock_;
    Requirements requirements_;
    std::unordered_set<FeatureKey, FeatureKey::Hash> allowed_;
};

}  // namespace licensing::agreements
