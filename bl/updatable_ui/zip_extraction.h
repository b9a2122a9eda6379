// Archives that come from outside.
#pragma once

#include <optional>
#include <string_view>

namespace tuva {
struct ITracer;
}

namespace bl::updatable_ui {

// Every entry becomes a file or a folder below the destination, where none of the files may exist yet.
// Without a destination the entries are only read. False when one is damaged, can't be written or would lead
// out of the destination; what came before it stays there.
bool UnzipToFolder(tuva::ITracer* tracer, std::u16string_view archive,
                   std::optional<std::u16string_view> destination);

}  // namespace bl::updatable_ui
