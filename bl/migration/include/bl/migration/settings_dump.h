// Registries and profiles as text for the trace, one line a key or value. A value with "assword" in its name
// only shows whether it is empty.
#pragma once

#include "ostrel/registry.h"
#include "tuva/string.h"

namespace bl::upgrade {

tuva::string8_t DumpProfilesToString(const ost::RegistryKey& registry, std::string_view title);
tuva::string8_t DumpRegistryBytes(std::span<const std::uint8_t> bytes);  // throws when they are no registry
tuva::string8_t DumpProfileRecord(const ost::cProfileEx& profile, std::string_view title);

}  // namespace bl::upgrade
