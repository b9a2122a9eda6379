// Removes folders with their content. Links are removed themselves and never followed, even if another user
// puts one in the place of a folder meanwhile.
#pragma once

#include <functional>

#include "tuva/string.h"
#include "tuva/windows/handle.h"

namespace tuva {

struct ITracer;

namespace filesystem {

// The file is deleted with its last handle. This handle needs the right to delete.
result_t DeleteByHandle(const windows::Handle& file);

// Only for links: anything else gives eInvalidType.
result_t RemoveLink(std::u16string_view path);

// Removes a folder with everything below, or a link. Goes on past what can't be removed: the result is that
// of the folder itself. A file stays, and is a failure.
result_t RemoveAll(std::u16string_view path);
result_t RemoveWhateverIsAt(std::u16string_view path);  // the same, also for a file

// Removes the files and links below `folder` that the filter accepts, and the folders in which nothing is
// left that it refused. `folder` itself stays. The filter gets full paths, of folders too.
result_t RemoveDirectoryContent(ITracer* tracer, std::u16string_view folder,
                                const std::function<bool(std::u16string_view path)>& filter);

}  // namespace filesystem
}  // namespace tuva
