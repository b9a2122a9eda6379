// Folders in which the updater stores the files of components.
#pragma once

#include "tuva/io.h"
#include "tuva/string.h"

namespace tuva {

// Returns 0x80000046 for names with a separator.
struct IItemStorage : IObject {
    // An empty directory means the root of the storage.
    virtual result_t GetItems(std::u16string_view directory, vector_t<string16_t>& names) = 0;
    virtual result_t OpenItem(std::u16string_view name, InterfacePtr<IIO>& item) = 0;  // read-only
};

struct IPathResolver : IObject {
    static constexpr InterfaceId kIid{0x40AA486A};
    // Returns the path of this folder in %Bases%.
    virtual result_t ResolvePath(std::u16string_view name, string16_t& path) = 0;
};

// Both factories return 0x80010103 if the folder is missing.
struct IBasesStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x2F9AA482};
    virtual result_t OpenStorage(std::u16string_view path, InterfacePtr<IItemStorage>& storage) = 0;
};
struct IFileSystemStorageFactory : IObject {
    static constexpr InterfaceId kIid{0xEEBCD4DF};
    virtual result_t OpenStorage(std::u16string_view path, InterfacePtr<IItemStorage>& storage) = 0;
};

}  // namespace tuva
