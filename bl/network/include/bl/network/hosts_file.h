// Finds and removes lines of the hosts file that redirect the vendor's sites.
#pragma once

#include "tuva/vector.h"

// Both functions fail and change nothing without a hosts file or configured sites.
struct IHostFileController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB3F6E155};
    virtual tuva::result_t CheckHostsFile(tuva::vector_t<tuva::string16_t>& lines) = 0;  // with line breaks
    virtual tuva::result_t CureHostsFile() = 0;  // removes these lines
};
