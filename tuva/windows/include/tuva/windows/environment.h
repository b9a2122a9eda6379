// Values that the installation and the system keep under names: %ProductRoot%, %Temp%.
#pragma once

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace tuva {

struct IEnvironment;
struct IServiceLocator;

// The text with its names replaced by the host. What fails, is empty or still begins with a percent sign
// gives `otherwise`, and so does a null environment.
string16_t GetEnvironmentStringImpl(IEnvironment* environment, std::u16string_view text,
                                    std::u16string_view otherwise = {});
// The same for one name, with or without its percent signs.
string16_t GetEnvironmentString(IEnvironment* environment, std::u16string_view name,
                                std::u16string_view otherwise = {});
string8_t GetEnvironmentString(IEnvironment* environment, std::string_view name,
                               std::string_view otherwise = {});
// As a decimal number: "12abc" is 12, a text without digits 0.
std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::u16string_view name,
                                  std::uint32_t otherwise = 0);
std::uint32_t GetEnvironmentValue(IEnvironment* environment, std::string_view name,
                                  std::uint32_t otherwise = 0);
// The text with its names replaced, for those who can't go on without it: throws instead of falling back.
string16_t GetEnvironmentStringFromLocator(IServiceLocator* locator, std::u16string_view text);

inline string16_t GetDataFolder(IEnvironment* environment, std::u16string_view otherwise = {}) {
    return GetEnvironmentString(environment, u"%DataFolder%", otherwise);
}
// When the product was installed. Invalid when that isn't noted; throws std::invalid_argument or
// std::out_of_range for what is no number of seconds since 1970.
DateTime GetInstallTime(IEnvironment* environment);

// By the environment of the process. 1 when that changes nothing.
result_t ExpandEnvironmentStrings(std::u16string_view text, string16_t& expanded);
// Replaces each %NAME% in the text. 1 when one of them stayed.
result_t ExpandEnvironmentReferences(string16_t& text);

}  // namespace tuva
