// Files that the updater delivers packed.
#pragma once

#include "tuva/io.h"

namespace tuva {

// The gzip form; data without its mark is handed on as it is. The result is read-only. A missing file gives
// 0x80010102, damaged data 0x8000005C, more than 256 MB 0x80000078.
struct IPackedIOFactory : IObject {
    static constexpr InterfaceId kIid{0x5FD84AFF};
    virtual result_t OpenPackedFile(std::u16string_view path, InterfacePtr<IIO>& unpacked) = 0;
    virtual result_t Unpack(IIO* packed, InterfacePtr<IIO>& unpacked) = 0;
};

}  // namespace tuva
