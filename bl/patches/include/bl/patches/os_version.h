// Windows versions as manifests write them: seven fields between dots, each a value or "*".
#pragma once

#include <optional>

#include "tuva/string.h"

namespace patch_metadata {

struct OsVersion {  // "*" is an absent value
    std::optional<std::uint32_t> major, minor, build, number4, number6;
    std::optional<tuva::string16_t> text7;
};

// Throws CheckFailedException unless there are seven fields, and what std::stoi throws for a field that is no
// number.
OsVersion ParseOsVersion(std::u16string_view text);

}  // namespace patch_metadata
