// When a new version is installed over an old one, the host has objects of the module carry the old data
// over. It asks for them by class id.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

// What the services of one installation keep, each in a storage of its own.
struct IPersistentDataSet : IObject {
    virtual result_t OpenStorage(std::u16string_view service, InterfacePtr<IStorage>& storage) = 0;
    virtual result_t OpenComponentStorage(ClassId service, InterfacePtr<IStorage>& storage) = 0;
};
struct IPersistentStorageUpgrader : IObject {
    static constexpr InterfaceId kIid{0x2D08D87C};
    virtual result_t Upgrade(IPersistentDataSet* before, IPersistentDataSet* now) = 0;
};

// The settings of services. A service without settings gives 0x8000004C.
struct ISettingsStore : IObject {
    virtual result_t GetServiceSettings(ClassId service, any_struct_t& settings) = 0;
    virtual result_t SetServiceSettings(ClassId service, anydescrptr_t settings) = 0;
    virtual result_t GetServiceNames(vector_t<string16_t>& names) = 0;
    virtual result_t GetServiceSettingsByName(std::u16string_view service, any_struct_t& settings) = 0;
    virtual result_t SetServiceSettingsByName(std::u16string_view service, anydescrptr_t settings) = 0;
};
struct ISettingsUpgrader : IObject {
    static constexpr InterfaceId kIid{0x579C851E};
    // The actual settings of the new installation are what it writes.
    virtual result_t Upgrade(ISettingsStore* oldDefaults, ISettingsStore* old, ISettingsStore* newDefaults,
                             ISettingsStore* now) = 0;
};

}  // namespace tuva
