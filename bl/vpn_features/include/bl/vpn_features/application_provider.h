// The programs that run on the machine, for the user to choose from.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace vesp {

struct ApplicationInfo {
    tuva::string16_t path;
    tuva::string16_t productName;  // empty when the file doesn't say
    bool isSystem = false;         // a part of Windows, or not run by a user
};

struct IApplicationProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBEA1C874};
    // Each once, sorted by path, without the product's own. Fails when Windows doesn't list its processes.
    virtual tuva::result_t GetRunningApplications(tuva::vector_t<ApplicationInfo>& applications) = 0;
};

}  // namespace vesp
