// Brings the user's HIPS settings up to this version. They are outside input: whatever is wrong in them is
// removed, renumbered or reset. A failure leaves them as they were.
#pragma once

#include <map>

#include "ostrel/records/hips.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace bl::upgrade {

// Merges them into those that the product ships, "hipsdb7.xml" in %Bases%. True when `current` holds the
// result.
bool MergeHipsSettings(tuva::IServiceLocator& locator, tuva::ITracer* tracer, ost::Serializable& current);

struct HipsMergeEnvironment {
    tuva::ITracer* tracer = nullptr;
    bool validateByOs = false;  // removes the privileges that this Windows doesn't have
};
// Takes what the user changed in `current` over into `target`, which is of no use after a failure.
tuva::result_t UpdateHipsSettings(const HipsMergeEnvironment& environment, const ost::HipsSettings& current,
                                  ost::HipsSettings& target);
// 0 to 17, by the version and architecture of Windows. Throws when they are unknown.
std::uint32_t GetHipsOsIndex(const HipsMergeEnvironment& environment);

using ApplicationIdMap = std::map<std::uint64_t, std::uint64_t>;  // from old ids to new ones

namespace settings_helpers {

// True when anything has changed. Throws for an exclude without details.
bool MakeConsistent(ost::HipsSettings& settings);

// Gives the applications the ids that the host calculates, and makes the settings consistent. 1: all had
// those already, and nothing has changed.
tuva::result_t RepairHipsSettings(tuva::IServiceLocator& locator, ost::HipsSettings& settings,
                                  ApplicationIdMap& idMap);

}  // namespace settings_helpers
}  // namespace bl::upgrade
