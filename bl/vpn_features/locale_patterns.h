// Matches locales with a server's list of regular expressions, such as "en-.*;de-DE".
#pragma once

#include <optional>
#include <string_view>

#include "tuva/trace.h"

namespace bl::vpn_features {

// Returns the first pattern that matches the whole locale. Traces and skips invalid or too complex patterns.
std::optional<std::string_view> FindMatchingPattern(std::string_view patterns, std::string_view locale,
                                                    tuva::ITracer* tracer);

}  // namespace bl::vpn_features
