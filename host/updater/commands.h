// What the files of the console's commands share.
#pragma once

#include <iosfwd>

#include "host/console/console.h"
#include "host/updater/update_index.h"

namespace host::updater {

inline constexpr char16_t kPatchComponent[] = u"DOV21NTR";

// Publishes the file, makes the published folder a source of the task, and says so.
void Offer(Console& console, std::u16string_view component, const UpdateFile& file, std::istream& content);

// Sections of "updates".
using Lines = std::vector<std::string>;
Lines DescribeLastRun(Host& host);
Lines DescribeNextRun(Host& host);
Lines DescribeAutomatic(Host& host);
Lines DescribeFilters(Host& host);

}  // namespace host::updater
