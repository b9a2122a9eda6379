#include "bl/patches/os_version.h"

#include "tuva/exception.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

std::optional<std::uint32_t> ParseNumber(std::u16string_view field) {
    if (field == u"*") return {};
    return static_cast<std::uint32_t>(std::stoi(std::string(tuva::text::Utf16ToUtf8(field))));
}

}  // namespace

OsVersion ParseOsVersion(std::u16string_view text) {
    const auto fields = tuva::text::Split(text, u".", tuva::text::Separators::Runs);
    if (fields.size() != 7) throw tuva::CheckFailedException() << "Invalid os version: " << text;
    OsVersion version{.major = ParseNumber(fields[0]),
                      .minor = ParseNumber(fields[1]),
                      .build = ParseNumber(fields[2]),
                      .number4 = ParseNumber(fields[3]),
                      .number6 = ParseNumber(fields[5]),
                      .text7 = {}};
    if (fields[6] != u"*") version.text7.emplace(fields[6]);
    return version;
}

}  // namespace patch_metadata
