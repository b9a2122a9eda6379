// What the environment says about updates of the product, for tests and for unusual installations.
#pragma once

#include <chrono>

#include "bl/ipm/ver_check.h"
#include "tuva/service_locator.h"
#include "tuva/windows/version_info.h"

namespace bl::product_update {

// The value of "%Name%". 0x8000004C when there is none.
tuva::result_t ExpandEnvironmentString(tuva::IServiceLocator& locator, std::u16string_view placeholder,
                                       tuva::string16_t& value);
tuva::string16_t GetEnvironmentStringOrThrow(tuva::IServiceLocator& locator, std::u16string_view placeholder);
bool IsEnvironmentSwitchOn(tuva::IServiceLocator& locator, std::u16string_view placeholder);

// Both are read once.
bool IsProductUpdateTestMode(tuva::IServiceLocator& locator);
bool IsSbsSwitchSkipped(tuva::IServiceLocator& locator);

// A file that takes the place of the maker's announcements.
bool HasTestXmlPath(tuva::IServiceLocator& locator);
tuva::result_t LoadTestVerCheck(tuva::IServiceLocator& locator, ipm::VerCheck& announcement);

// Of the update that brought this version; empty without one.
tuva::string16_t GetInstalledByTfuCampaignId(tuva::IServiceLocator& locator);

std::chrono::minutes GetProductUpdateStartDelay(tuva::IServiceLocator& locator);
std::int32_t GetPcType(tuva::IServiceLocator& locator);
std::uint32_t GetPcIdHash(tuva::IServiceLocator& locator);  // throws without "%PCID%"

// Throws for an empty text. Without a fourth number that is the largest one.
tuva::Version ParseVersion(std::u16string_view text);

// One time in five; always in test mode.
bool ShouldSendRandomSample(tuva::IServiceLocator& locator);

}  // namespace bl::product_update
