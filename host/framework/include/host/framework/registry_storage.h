// Opens registry keys as storages: nodes are keys, and values are registry values. Writes changes
// immediately.
#pragma once

#include "tuva/host/storage.h"

namespace host {

class RegistryStorageFactory final
    : public tuva::Implements<tuva::IRegistryStorageFactory, tuva::IRegistryPathAccess> {
public:
    tuva::result_t CreateRegistryStorage(std::string_view path, tuva::InterfacePtr<tuva::IStorage>& node,
                                         bool create) override;
    tuva::result_t OpenKey(std::u16string_view path, tuva::InterfacePtr<tuva::IStorage>& key) override;
};

}  // namespace host
