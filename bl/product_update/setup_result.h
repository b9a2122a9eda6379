// The result that a setup reports when it ends.
#pragma once

#include <optional>

#include "result_location.h"

namespace bl::product_update {

struct SetupResult {
    static constexpr std::uint32_t kSuccess = 0, kNotInstalled = 1, kUnknown = 9, kNeverRetried = 10;

    std::uint32_t errorCategory = kUnknown;
    std::uint32_t errorCode = 0;
    bool wasSilent = false;
    bool wasStartedFromNC = false;
    bool wasOemUpdateScenario = false;
    bool isErrorRetriable = false;
};

// Returns the category to show to the user: kUnknown for categories above 12.
std::uint32_t ShownCategory(std::uint32_t category);

// Returns `std::nullopt` if a value is missing that every setup writes.
std::optional<SetupResult> ReadSetupResult(const UpdateRegistryLocation& location, tuva::ITracer* tracer);

}  // namespace bl::product_update
