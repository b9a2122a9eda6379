// Environment variables that control product updates in tests and special installations.
#pragma once

#include <chrono>

#include "bl/ipm/ver_check.h"
#include "tuva/service_locator.h"
#include "tuva/windows/version_info.h"

namespace bl::product_update {

// Gets the value of "%Name%". Returns 0x8000004C if there is none.
tuva::result_t ExpandEnvironmentString(tuva::IServiceLocator& locator, std::u16string_view placeholder,
                                       tuva::string16_t& value);
tuva::string16_t GetEnvironmentStringOrThrow(tuva::IServiceLocator& locator, std::u16string_view placeholder);
bool IsEnvironmentSwitchOn(tuva::IServiceLocator& locator, std::u16string_view placeholder);

// Both are read once per process.
bool IsProductUpdateTestMode(tuva::IServiceLocator& locator);
bool IsSbsSwitchSkipped(tuva::IServiceLocator& locator);

// A test file that replaces the vendor's messages.
bool HasTestXmlPath(tuva::IServiceLocator& locator);
tuva::result_t LoadTestVerCheck(tuva::IServiceLocator& locator, ipm::VerCheck& announcement);

// Returns the campaign of the update that installed this version, or an empty string.
tuva::string16_t GetInstalledByTfuCampaignId(tuva::IServiceLocator& locator);

std::chrono::minutes GetProductUpdateStartDelay(tuva::IServiceLocator& locator);
std::int32_t GetPcType(tuva::IServiceLocator& locator);
std::uint32_t GetPcIdHash(tuva::IServiceLocator& locator);  // throws if "%PCID%" is missing

// Throws if the text is empty. A missing fourth number counts as the largest one.
tuva::Version ParseVersion(std::u16string_view text);

// Returns true for one call in five, and always in test mode.
bool ShouldSendRandomSample(tuva::IServiceLocator& locator);

}  // namespace bl::product_update
