// Which parts of old settings a version takes over.
#pragma once

#include <vector>

#include "ostrel/string.h"

namespace bl::upgrade {

enum class CopyAction : std::uint32_t { Keep = 0, Delete = 1 };

// The closest rule above a key or value decides on it.
struct CopyRule {
    // From the name of the selected key down. "[type=ods]settings" stands for "settings" of every profile
    // whose value "type" is "ods".
    ost::String path;
    ost::String value;  // empty: the key with all below it
    CopyAction action = CopyAction::Keep;

    bool operator==(const CopyRule&) const = default;
};
using CopyRuleList = std::vector<CopyRule>;  // the first one is that of the selected key

// Throws UpgradeException with 0x8000004C for a version that has none.
CopyRuleList GetCfgCopyRules(std::uint32_t versionCode);

}  // namespace bl::upgrade
