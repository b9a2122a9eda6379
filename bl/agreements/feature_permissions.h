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

// Features that the accepted agreements allow, calculated when something changes. Checks take only this
// object's lock, which is never held during calls to others.
class FeaturePermissions {
public:
    using Group = std::span<const AgreementEntry>;  // one of them must be accepted
    using Alternative = std::vector<Group>;
    using Requirements = std::unordered_map<FeatureKey, std::vector<Alternative>, FeatureKey::Hash>;

    // The result points into the table. Throws if a rule has an unknown agreement.
    static Requirements Resolve(const AgreementsManagerSettings& settings, AgreementTable& table);

    // Called with the table's lock held. A feature that has lost its rule keeps its last permission.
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
