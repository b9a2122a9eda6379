// Upgrades the user's HIPS settings to this version. They are untrusted input: invalid parts are removed,
// renumbered, or reset. Failed calls leave them unchanged.
#pragma once

#include <map>

#include "ostrel/records/hips.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace bl::upgrade {

// Merges the user's settings into the shipped ones, "hipsdb7.xml" in %Bases%. Returns true if `current`
// contains the result.
bool MergeHipsSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer, ost::Serializable& current);

struct HipsMergeEnvironment {
    tuva::ITracer* tracer = nullptr;
    bool validateByOs = false;  // removes privileges that this Windows doesn't have
};
// Carries the user's changes over from `current` to `target`. Don't use `target` after a failure.
tuva::result_t UpdateHipsSettings(const HipsMergeEnvironment& environment, const ost::HipsSettings& current,
                                  ost::HipsSettings& target);
// Returns 0 to 17, by version and architecture of Windows. Throws if GetOsInfo fails.
std::uint32_t GetHipsOsIndex(const HipsMergeEnvironment& environment);

using ApplicationIdMap = std::map<std::uint64_t, std::uint64_t>;  // old ID to new ID

namespace settings_helpers {

// Returns whether anything has changed. Throws if one of the remaining excludes has no details.
bool MakeConsistent(ost::HipsSettings& settings);

// Gives applications the IDs that the host calculates, and makes the settings consistent. Returns 1 and
// changes nothing if all IDs are current.
tuva::result_t RepairHipsSettings(tuva::IServiceLocator& locator, ost::HipsSettings& settings,
                                  ApplicationIdMap& idMap);

}  // namespace settings_helpers
}  // namespace bl::upgrade
