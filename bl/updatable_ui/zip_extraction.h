// Extracts archives from untrusted sources.
#pragma once

#include <optional>
#include <string_view>

namespace tuva {
struct ITracer;
}

namespace bl::updatable_ui {

// Extracts all files and folders to the destination, where none of the files may exist yet. Without a
// destination, only reads them. Returns false if an entry is damaged, can't be written, or would lead out of
// the destination; files written so far remain there.
bool UnzipToFolder(tuva::ITracer* tracer, std::u16string_view archive,
                   std::optional<std::u16string_view> destination);

}  // namespace bl::updatable_ui
