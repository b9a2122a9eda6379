// Versions of four numbers, and those in the version resources of files.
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

// Reads "1.2.3.4" and answers how many numbers it found; the others keep their values. A number that
// is too large is the largest one. Text after the fourth number doesn't matter.
int ParseFourPartVersion(std::string_view text, Version& version);
int ParseFourPartVersion(std::u16string_view text, Version& version);
// A missing Compilation is 0xFFFFFFFF, other missing numbers are 0.
Version ParseVersion(std::string_view text);

result_t GetFileVersion(std::u16string_view path, Version& version);
result_t GetFixedProductVersion(std::u16string_view path, Version& version);  // the one in numbers
// The product's version, which is any text, or else the file's. Empty when there is neither.
result_t GetProductVersion(std::u16string_view path, string8_t& version);
// Such as "CompanyName"; empty when the file has no such text.
string16_t GetVersionResourceText(std::u16string_view path, std::u16string_view name);

enum class VersionInfoField : std::uint32_t {
    ProductName,
    InternalName,
    ProductVersion,
    FileVersion,
    CompanyName,
    FileDescription,
};
// In the file's first language, or else in US English. A failure leaves `text` as it was.
result_t GetFileVersionInfoString(std::u16string_view path, VersionInfoField field, bool useTranslation,
                                  string16_t& text);

// Of the module that holds the address.
result_t GetModuleProductVersion(const void* address, string8_t& version);
void TruncateAtDash(string8_t& version);

// Of this module, without what follows a dash; "0.0.0.0" when it is unknown. Read once.
string8_t ModuleVersionText();

}  // namespace tuva
