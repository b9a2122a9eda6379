// Opens files without following links, with which users could redirect the service.
#pragma once

#include <string_view>

#include "tuva/windows/handle.h"

namespace tuva::filesystem {

// Opens an existing file or folder by its full path. Returns 0x80000045 if it is a link, has several hard
// links, or is behind a link. For other arguments, see CreateFileW.
result_t OpenFileWithoutLinks(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                              std::uint32_t flags, windows::Handle& file);
// Does the same, but also opens links themselves and files with several hard links.
result_t OpenBehindNoLink(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                          std::uint32_t flags, windows::Handle& file);

}  // namespace tuva::filesystem
