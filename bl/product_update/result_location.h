// Registry keys for the results of setups, and the arguments to start setups with.
#pragma once

#include <vector>

#include "tuva/host/storage.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

struct UpdateRegistryLocation {
    tuva::string16_t root;  // under HKEY_LOCAL_MACHINE
    tuva::string16_t subKey;
    tuva::InterfacePtr<tuva::IServiceLocator> m_sl;

    tuva::string16_t KeyPath() const;
    // Returns 0x8000005D if the value has another type. On failure, `number` doesn't change.
    tuva::result_t ReadRegistryDword(std::string_view name, std::uint32_t& number) const;
    void RemoveRegistryNode() const;
    // Returns the argument that makes a setup store its result here.
    tuva::string16_t RegistryKeyArgument() const;

private:
    tuva::result_t GetRegStorage(std::u16string_view path, tuva::InterfacePtr<tuva::IStorage>& storage,
                                 bool create) const;
};

// The keys in which the next setup stores its result. Silent installations use both, others only the first.
UpdateRegistryLocation MakeSetupResultLocation(tuva::IServiceLocator& locator);
UpdateRegistryLocation MakeProductRegistryLocation(tuva::IServiceLocator& locator);
// Returns the keys that may contain the result of the setup that installed this version, the most likely
// first, or none without product information.
std::vector<UpdateRegistryLocation> GetSetupResultLocations(tuva::IServiceLocator& locator);
// Creates an empty key at `MakeSetupResultLocation` that the setups of all users can write to.
tuva::result_t PrepareUpdateStorageKey(tuva::IServiceLocator& locator);

tuva::string16_t OldProductDataDirArgument(tuva::IServiceLocator& locator);
tuva::string16_t BuildCampaignArguments(tuva::IServiceLocator& locator, bool withOldDataDir,
                                        std::u16string_view campaignId, std::u16string_view extraArguments);

}  // namespace bl::product_update
