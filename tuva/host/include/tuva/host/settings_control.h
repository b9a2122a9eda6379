// The host's side of settings files.
#pragma once

#include "tuva/host/storage.h"

namespace tuva {

// Asks nobody. Files are opened with the rights of the calling thread.
struct ISettingsControl : IObject {
    static constexpr InterfaceId kIid{0x6D2743C3};
    virtual result_t Import(std::u16string_view path) = 0;  // after 0 it is on the disk
    virtual result_t Export(std::u16string_view path) = 0;  // a failure leaves the file as it was
    virtual result_t Import(std::u16string_view path, std::uint32_t importFlags) = 0;
    virtual result_t Export(std::u16string_view path, std::uint32_t importFlags) = 0;
};

struct IPersistentDataImporter : IObject {
    static constexpr InterfaceId kIid{0xBA759D21};
    // Copies the "data" of each child into the storage of the component that its "name" gives.
    virtual result_t Import(IStorage* persistentData) = 0;
};

}  // namespace tuva
