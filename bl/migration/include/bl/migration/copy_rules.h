// Rules that decide which old settings a version takes over.
#pragma once

#include <vector>

#include "ostrel/string.h"

namespace bl::upgrade {

enum class CopyAction : std::uint32_t { Keep = 0, Delete = 1 };

// The closest rule at or above a key or value decides.
struct CopyRule {
    // Starts with the name of the selected key. "[type=ods]settings" means "settings" of every profile whose
    // value "type" is "ods".
    ost::String path;
    ost::String value;  // empty: the key and everything below it
    CopyAction action = CopyAction::Keep;

    bool operator==(const CopyRule&) const = default;
};
using CopyRuleList = std::vector<CopyRule>;  // the first rule is for the selected key

// Throws UpgradeException with 0x8000004C if the version has none.
CopyRuleList GetCfgCopyRules(std::uint32_t versionCode);

}  // namespace bl::upgrade
