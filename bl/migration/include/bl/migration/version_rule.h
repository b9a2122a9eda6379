// Upgrades old settings by one step in the product's chain of versions.
#pragma once

#include "bl/migration/upgrade_context.h"
#include "tuva/trace.h"

namespace bl::upgrade {

// Source and destination may be the same tree: moving and copying then return ost::sFalse.
class SettingsTreePair {
public:
    SettingsTreePair(UpgradeContext& source, UpgradeContext& destination)
        : source_(source), destination_(destination) {}

    ost::error_t SelectInSource(std::u16string_view path);
    ost::error_t SelectInBoth(std::u16string_view path);
    ost::error_t FilterSource(const CopyRuleList& rules);
    ost::error_t RearrangeProfiles();
    ost::error_t CopySourceToDestination();

private:
    bool IsOneTree() const { return &source_ == &destination_; }

    UpgradeContext& source_;
    UpgradeContext& destination_;
};

// Removes from the source what version `toCode` doesn't take over, and copies the rest to the destination.
class VersionToVersionRule {
public:
    VersionToVersionRule(std::uint32_t fromCode, std::uint32_t toCode, std::shared_ptr<UpgradeContext> source,
                         std::shared_ptr<UpgradeContext> destination,
                         tuva::InterfacePtr<tuva::ITracer> tracer);

    // Throws if GetCfgCopyRules throws.
    ost::error_t Apply();
    SettingsTreePair& GetTreePair() { return treePair_; }

private:
    const std::uint32_t fromCode_, toCode_;
    const std::shared_ptr<UpgradeContext> source_, destination_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    SettingsTreePair treePair_;
};

}  // namespace bl::upgrade
