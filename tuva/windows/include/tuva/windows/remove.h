// Removes folders with their content. Removes links, but nothing behind them, even if another user replaces a
// folder with a link meanwhile.
#pragma once

#include <functional>

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace tuva {

struct ITracer;

namespace filesystem {

// Deletes the file when its last handle is closed. `file` must have the right to delete.
result_t DeleteByHandle(const windows::Handle& file);

// Returns eInvalidType if the path isn't a link.
result_t RemoveLink(std::u16string_view path);

// Removes a folder with its content, or a link. Skips content that can't be removed, and returns the result
// for the folder itself. Fails for files.
result_t RemoveAll(std::u16string_view path);
result_t RemoveWhateverIsAt(std::u16string_view path);  // also removes files

// Removes the files and links below `folder` that the filter accepts, and then folders that it accepts or
// that contained such files, unless a file or link is left in them. Never removes `folder` itself. The filter
// receives full paths, also of folders.
result_t RemoveDirectoryContent(ITracer* tracer, std::u16string_view folder,
                                const std::function<bool(std::u16string_view path)>& filter);

}  // namespace filesystem
}  // namespace tuva
