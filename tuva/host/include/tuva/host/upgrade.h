// When a new version replaces an old one, the host creates the module's upgraders by class ID, and they
// migrate the old data.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

// The stored data of one installation. Each service has its own storage.
struct IPersistentDataSet : IObject {
    virtual result_t OpenStorage(std::u16string_view service, InterfacePtr<IStorage>& storage) = 0;
    virtual result_t OpenComponentStorage(ClassId service, InterfacePtr<IStorage>& storage) = 0;
};
struct IPersistentStorageUpgrader : IObject {
    static constexpr InterfaceId kIid{0x2D08D87C};
    virtual result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) = 0;
};

// Service settings. Reading those of a service without settings returns 0x8000004C.
struct ISettingsStore : IObject {
    virtual result_t GetServiceSettings(ClassId service, any_struct_t& settings) = 0;
    virtual result_t SetServiceSettings(ClassId service, anydescrptr_t settings) = 0;
    virtual result_t GetServiceNames(vector_t<string16_t>& names) = 0;
    virtual result_t GetServiceSettingsByName(std::u16string_view service, any_struct_t& settings) = 0;
    virtual result_t SetServiceSettingsByName(std::u16string_view service, anydescrptr_t settings) = 0;
};
struct ISettingsUpgrader : IObject {
    static constexpr InterfaceId kIid{0x579C851E};
    // Writes the settings of the new installation to `now`.
    virtual result_t Upgrade(ISettingsStore* oldDefaults, ISettingsStore* old, ISettingsStore* newDefaults,
                             ISettingsStore* now) = 0;
};

}  // namespace tuva
