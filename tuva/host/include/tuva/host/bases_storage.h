// The places where the updater leaves the files of components.
#pragma once

#include "tuva/io.h"
#include "tuva/string.h"

namespace tuva {

// Names are those of one file or folder: a name with a separator gives 0x80000046.
struct IItemStorage : IObject {
    // Without a directory: those of the storage's root.
    virtual result_t GetItems(std::u16string_view directory, vector_t<string16_t>& names) = 0;
    virtual result_t OpenItem(std::u16string_view name, InterfacePtr<IIO>& item) = 0;  // for reading
};

struct IPathResolver : IObject {
    static constexpr InterfaceId kIid{0x40AA486A};
    // The folder of that name under %Bases%.
    virtual result_t ResolvePath(std::u16string_view name, string16_t& path) = 0;
};

// Of both: a missing folder gives 0x80010103.
struct IBasesStorageFactory : IObject {
    static constexpr InterfaceId kIid{0x2F9AA482};
    virtual result_t OpenStorage(std::u16string_view path, InterfacePtr<IItemStorage>& storage) = 0;
};
struct IFileSystemStorageFactory : IObject {
    static constexpr InterfaceId kIid{0xEEBCD4DF};
    virtual result_t OpenStorage(std::u16string_view path, InterfacePtr<IItemStorage>& storage) = 0;
};

}  // namespace tuva
