// What a setup reports at its end.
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

// For the user: what isn't among the categories 0 to 12 is kUnknown.
std::uint32_t ShownCategory(std::uint32_t category);

// Empty when one of the values is missing that every setup writes.
std::optional<SetupResult> ReadSetupResult(const UpdateRegistryLocation& location, tuva::ITracer* tracer);

}  // namespace bl::product_update
