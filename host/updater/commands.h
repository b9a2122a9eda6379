// Shared by the files with console commands.
#pragma once

#include <iosfwd>

#include "host/console/console.h"
#include "host/updater/update_index.h"

namespace host::updater {

inline constexpr char16_t kPatchComponent[] = u"DOV21NTR";

// Publishes the file for the updater, and confirms this in the console.
void Offer(Console& console, std::u16string_view component, const UpdateFile& file, std::istream& content);

// Sections in the output of "updates".
using Lines = std::vector<std::string>;
Lines DescribeLastRun(Host& host);
Lines DescribeNextRun(Host& host);
Lines DescribeAutomatic(Host& host);
Lines DescribeFilters(Host& host);

}  // namespace host::updater
