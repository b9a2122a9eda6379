// Lists the running programs for the user to choose from.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace vesp {

struct ApplicationInfo {
    tuva::string16_t path;
    tuva::string16_t productName;  // empty if the file has none
    bool isSystem = false;         // in the system folder of Windows, or not known to be run by a user
};

struct IApplicationProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBEA1C874};
    // Lists each program path once, sorted, except the product's own. Fails if Windows can't list the
    // processes.
    virtual tuva::result_t GetRunningApplications(tuva::vector_t<ApplicationInfo>& applications) = 0;
};

}  // namespace vesp
