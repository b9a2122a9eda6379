// Values of the installation and the system, such as %ProductRoot% and %Temp%.
#pragma once

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace tuva {

struct IEnvironment;
struct IServiceLocator;

// Returns the text with each %NAME% replaced by the host. Returns `otherwise` if `environment` is null, the
// call fails, or the result is empty or begins with a percent sign.
string16_t GetEnvironmentStringImpl(IEnvironment* environment, std::u16string_view text,
                                    std::u16string_view otherwise = {});
// Accepts names with or without percent signs.
string16_t GetEnvironmentString(IEnvironment* environment, std::u16string_view name,
                                std::u16string_view otherwise = {});
string8_t GetEnvironmentString(IEnvironment* environment, std::string_view name,
                               std::string_view otherwise = {});
// Returns a decimal number: 12 for "12abc", and 0 for text without leading digits.
std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::u16string_view name,
                                  std::uint32_t otherwise = 0);
std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::string_view name,
                                  std::uint32_t otherwise = 0);
// Returns the text with each %NAME% replaced by the host. Throws on failure.
string16_t GetEnvironmentStringFromLocator(IServiceLocator* locator, std::u16string_view text);

inline string16_t GetDataFolder(IEnvironment* environment, std::u16string_view otherwise = {}) {
    return GetEnvironmentString(environment, u"%DataFolder%", otherwise);
}
// Returns an invalid time if the time isn't stored. Throws std::invalid_argument, std::out_of_range, or
// TimeSystemError if the stored text isn't a valid number of seconds since 1970.
DateTime GetInstallTime(IEnvironment* environment);

// Uses the environment of the process. Returns 1 if the text remains unchanged.
result_t ExpandEnvironmentStrings(std::u16string_view text, string16_t& expanded);
// Replaces each %NAME% in the text. Returns 1 if one of them or a single percent sign remains.
result_t ExpandEnvironmentReferences(string16_t& text);

}  // namespace tuva
