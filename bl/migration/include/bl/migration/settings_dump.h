// Converts registries and profiles to text for traces, one line per key or value. Hides non-empty values
// with "assword" in their names.
#pragma once

#include "ostrel/registry.h"
#include "tuva/string.h"

namespace bl::upgrade {

tuva::string8_t DumpProfilesToString(const ost::RegistryKey& registry, std::string_view title);
tuva::string8_t DumpRegistryBytes(std::span<const std::uint8_t> bytes);  // throws if they aren't a registry
tuva::string8_t DumpProfileRecord(const ost::cProfileEx& profile, std::string_view title);

}  // namespace bl::upgrade
