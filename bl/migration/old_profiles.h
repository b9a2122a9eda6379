// The profiles and values of an old registry, and the filter that cuts it down.
#pragma once

#include <functional>

#include "tree_context.h"
#include "tuva/trace.h"

namespace bl::upgrade {

// Points into the value. A registry holds no objects, whatever a file says: there they are plain texts.
ValueRecord ViewOf(const ost::RegistryValue& value);

// Every child of a key "profiles", after the profiles that it holds. Paths begin with the root's name.
using ProfileVisitor = std::function<void(const ost::RegistryKey& profile, const ost::String& path)>;
void VisitProfiles(const ost::RegistryKey& root, const ProfileVisitor& visit);

// The paths of those whose value has this text. A value that is no text reads as an empty one.
UpgradeContext::Names FindProfiles(const ost::RegistryKey& root, std::u16string_view valueName,
                                   std::u16string_view text);

// Deletes what the rules say below `key`. Wildcards stand for the profiles below `root`.
void FilterKey(tuva::ITracer* tracer, const ost::RegistryKey& root, ost::RegistryKey& key,
               const CopyRuleList& rules);

}  // namespace bl::upgrade
