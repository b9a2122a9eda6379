// Parses the Windows versions in manifests: seven fields separated by dots, each a value or "*".
#pragma once

#include <optional>

#include "tuva/string.h"

namespace patch_metadata {

struct OsVersion {  // std::nullopt stands for "*"
    std::optional<std::uint32_t> major, minor, build, number4, number6;
    std::optional<tuva::string16_t> text7;
};

// Throws CheckFailedException unless there are seven fields, and what std::stoi throws for invalid numbers.
OsVersion ParseOsVersion(std::u16string_view text);

}  // namespace patch_metadata
