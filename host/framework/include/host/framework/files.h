// Whole files of the machine.
#pragma once

#include "tuva/string.h"

namespace host {

tuva::result_t LoadFile(const tuva::string16_t& path, tuva::string8_t& content);
// Whether LoadFile says that there is no such file. Every other failure leaves that open.
inline bool IsMissing(tuva::result_t loaded) {
    return loaded == tuva::eFileNotFound || loaded == tuva::ePathNotFound;
}

// Whatever happens meanwhile, the file holds its old content or the new one. Missing folders are made.
tuva::result_t SaveFile(const tuva::string16_t& path, std::string_view content);

tuva::result_t ReplaceFile(const tuva::string16_t& from, const tuva::string16_t& to);

}  // namespace host
