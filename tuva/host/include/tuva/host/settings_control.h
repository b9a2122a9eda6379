// The host's import and export of settings files.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

// Doesn't ask the user. Opens files with the rights of the calling thread.
struct ISettingsControl : IObject {
    static constexpr InterfaceId kIid{0x6D2743C3};
    virtual result_t Import(std::u16string_view path) = 0;  // 0: the settings are on disk
    virtual result_t Export(std::u16string_view path) = 0;  // on failure, the file doesn't change
    virtual result_t Import(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual result_t Export(std::u16string_view path, std::uint32_t importFlags) = 0;
};

struct IPersistentDataImporter : IObject {
    static constexpr InterfaceId kIid{0xBA759D21};
    // Copies the "data" of each child to the storage of the component given by its "name".
    virtual result_t Import(IStorage* persistentData) = 0;
};

}  // namespace tuva
