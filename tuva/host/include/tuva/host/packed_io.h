// Files that the updater delivers compressed.
#pragma once

#include "tuva/io.h"

namespace tuva {

// Unpacks gzip data, and returns other data unchanged. The result is read-only. Returns 0x80010102 for
// missing files, 0x8000005C for damaged data, and 0x80000078 above 256 MB.
struct IPackedIOFactory : IObject {
    static constexpr InterfaceId kIid{0x5FD84AFF};
    virtual result_t OpenPackedFile(std::u16string_view path, InterfacePtr<IIO>& unpacked) = 0;
    virtual result_t Unpack(IIO* packed, InterfacePtr<IIO>& unpacked) = 0;
};

}  // namespace tuva
