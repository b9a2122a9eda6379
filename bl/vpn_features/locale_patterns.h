// Regular expressions for locales, as a server sends them: "en-.*;de-DE".
#pragma once

#include <optional>
#include <string_view>

#include "tuva/trace.h"

namespace bl::vpn_features {

// The first that matches the whole locale. One that is malformed or costs too much is traced, and skipped.
std::optional<std::string_view> FindMatchingPattern(std::string_view patterns, std::string_view locale,
                                                    tuva::ITracer* tracer);

}  // namespace bl::vpn_features
