// The registry keys where a setup leaves its result, and the arguments that a setup is started with.
#pragma once

#include <vector>

#include "tuva/host/storage.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

struct UpdateRegistryLocation {
    tuva::string16_t root;  // below HKEY_LOCAL_MACHINE
    tuva::string16_t subKey;
    tuva::InterfacePtr<tuva::IServiceLocator> m_sl;

    tuva::string16_t KeyPath() const;
    // Another type gives 0x8000005D. A failure leaves `number` as it was.
    tuva::result_t ReadRegistryDword(std::string_view name, std::uint32_t& number) const;
    void RemoveRegistryNode() const;
    // Tells a setup to leave its result here.
    tuva::string16_t RegistryKeyArgument() const;

private:
    tuva::result_t GetRegStorage(std::u16string_view path, tuva::InterfacePtr<tuva::IStorage>& storage,
                                 bool create) const;
};

// Where the next setup of this product leaves its result, and a second key for that.
UpdateRegistryLocation MakeSetupResultLocation(tuva::IServiceLocator& locator);
UpdateRegistryLocation MakeProductRegistryLocation(tuva::IServiceLocator& locator);
// Wherever a setup may have left one, the likeliest first. Empty when the product is not known.
std::vector<UpdateRegistryLocation> GetSetupResultLocations(tuva::IServiceLocator& locator);
// An empty key of MakeSetupResultLocation, into which the setup may write whoever runs it.
tuva::result_t PrepareUpdateStorageKey(tuva::IServiceLocator& locator);

tuva::string16_t OldProductDataDirArgument(tuva::IServiceLocator& locator);
tuva::string16_t BuildCampaignArguments(tuva::IServiceLocator& locator, bool withOldDataDir,
                                        std::u16string_view campaignId, std::u16string_view extraArguments);

}  // namespace bl::product_update
