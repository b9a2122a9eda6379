// Reads and replaces whole files.
#pragma once

#include "tuva/windows/filesystem.h"

namespace host {

tuva::result_t LoadFile(const tuva::string16_t& path, tuva::string8_t& content);
using tuva::filesystem::IsMissing;  // for results of LoadFile

// Replaces the file atomically, and creates missing folders.
tuva::result_t SaveFile(const tuva::string16_t& path, std::string_view content);

tuva::result_t ReplaceFile(const tuva::string16_t& from, const tuva::string16_t& to);

}  // namespace host
