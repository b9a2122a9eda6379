// Opens files of the machine through the host.
#pragma once

#include "tuva/io.h"

namespace tuva {

struct IFileFactory : IObject {
    static constexpr InterfaceId kIid{0x5E5D84C0};
    static constexpr std::uint32_t kKey = 0x2077B2FD;
    static constexpr std::uint32_t kRead = 1, kWrite = 2;

    // Sharing, disposition and attributes are those of CreateFileW. Releasing the last reference closes the
    // file.
    virtual result_t OpenFile(std::u16string_view path, std::uint32_t access, std::uint32_t sharing,
                              std::uint32_t disposition, std::uint32_t attributes,
                              InterfacePtr<IIO>& file) = 0;
};

}  // namespace tuva
