// For the service in folders that users can reach: a link there must not lead it elsewhere.
#pragma once

#include <string_view>

#include "tuva/windows/handle.h"

namespace tuva::filesystem {

// Opens what exists under a full path. 0x80000045 when it is a link, has a second name, or lies behind a
// link. The arguments are those of CreateFileW.
result_t OpenFileWithoutLinks(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                              std::uint32_t flags, windows::Handle& file);
// The same, but also opens a link itself, or a file with a second name.
result_t OpenBehindNoLink(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                          std::uint32_t flags, windows::Handle& file);

}  // namespace tuva::filesystem
