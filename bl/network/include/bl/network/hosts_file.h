// Lines of the system's hosts file that redirect the maker's sites.
#pragma once

#include "tuva/vector.h"

// Both fail, and touch nothing, without the sites of the update configuration or without a hosts file.
struct IHostFileController : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB3F6E155};
    virtual tuva::result_t CheckHostsFile(tuva::vector_t<tuva::string16_t>& lines) = 0;  // with their breaks
    virtual tuva::result_t CureHostsFile() = 0;                                          // removes them
};
