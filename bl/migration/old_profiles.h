// Finds profiles in an old registry, reads its values, and filters it.
#pragma once

#include <functional>

#include "tree_context.h"
#include "tuva/trace.h"

namespace bl::upgrade {

// The result points into `value`. A registry contains no string objects, so their types are read as Wide or
// Narrow.
ValueRecord ViewOf(const ost::RegistryValue& value);

// Visits every child of a key "profiles", nested profiles before their parents. Paths begin with the root's
// name.
using ProfileVisitor = std::function<void(const ost::RegistryKey& profile, const ost::String& path)>;
void VisitProfiles(const ost::RegistryKey& root, const ProfileVisitor& visit);

// Returns the paths of all profiles whose value has this text. Values that aren't text count as empty.
UpgradeContext::Names FindProfiles(const ost::RegistryKey& root, std::u16string_view valueName,
                                   std::u16string_view text);

// Deletes what the rules exclude below `key`. Wildcards match the profiles below `root`.
void FilterKey(tuva::ITracer* tracer, const ost::RegistryKey& root, ost::RegistryKey& key,
               const CopyRuleList& rules);

}  // namespace bl::upgrade
