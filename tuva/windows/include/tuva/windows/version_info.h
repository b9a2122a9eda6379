// Versions of four numbers, and the version resources of files.
#pragma once

#include <compare>

#include "tuva/structure.h"

namespace tuva {

struct Version {
    std::uint32_t Major = 0;
    std::uint32_t Minor = 0;
    std::uint32_t Build = 0;
    std::uint32_t Compilation = 0;

    auto operator<=>(const Version&) const = default;
    TUVA_RECORD(Version, 0xC88CCA80, Major, Minor, Build, Compilation)
};

// Reads "1.2.3.4", and returns how many numbers it found. Missing numbers keep their values, and those that
// are too large become the maximum. Ignores text after the fourth number.
int ParseFourPartVersion(std::string_view text, Version& version);
int ParseFourPartVersion(std::u16string_view text, Version& version);
// Sets a missing Compilation to 0xFFFFFFFF, and other missing numbers to 0.
Version ParseVersion(std::string_view text);

result_t GetFileVersion(std::u16string_view path, Version& version);
result_t GetFixedProductVersion(std::u16string_view path, Version& version);  // the numeric one
// Gets the product version, which can be any text, or else the file version. Empty if both are missing.
result_t GetProductVersion(std::u16string_view path, string8_t& version);
// Returns the US English text with this name, such as "CompanyName". Empty if it is missing.
string16_t GetVersionResourceText(std::u16string_view path, std::u16string_view name);

enum class VersionInfoField : std::uint32_t {
    ProductName,
    InternalName,
    ProductVersion,
    FileVersion,
    CompanyName,
    FileDescription,
};
// Uses the file's first language if `useTranslation` is set, else US English. On failure, `text` remains
// unchanged.
result_t GetFileVersionInfoString(std::u16string_view path, VersionInfoField field, bool useTranslation,
                                  string16_t& text);

// Uses the module that contains the address.
result_t GetModuleProductVersion(const void* address, string8_t& version);
void TruncateAtDash(string8_t& version);

// Returns this module's version up to the first dash, or "0.0.0.0" if unknown. Caches it.
string8_t ModuleVersionText();

}  // namespace tuva
