// The hotfix names that the module stores: those active now and, if they differ, those active after the next
// reboot.
#pragma once

#include "bl/core/persistent_param.h"

namespace host::updater {

class HotfixNames {
public:
    explicit HotfixNames(tuva::IServiceLocator& locator)
        : storage_(tuva::Get<product_platform::IBlPersistentStorage>(locator)) {}

    bool Has(const tuva::string16_t& name) const;
    void Remove(const tuva::string16_t& name);

private:
    using List = product_platform::PersistentParam<tuva::string16_t>;

    const tuva::InterfacePtr<product_platform::IBlPersistentStorage> storage_;
    List inForce_{*storage_, {"", "ProductHotfix"}}, pending_{*storage_, {"", "ProductHotfixNew"}};
};

}  // namespace host::updater
