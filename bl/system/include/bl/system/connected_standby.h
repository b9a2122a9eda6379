// Quiets the product between OnSystemSuspending and OnSystemWakedUp. IModernStandbyEvents don't affect it.
#pragma once

#include "bl/notifications/task_saving.h"

namespace product_platform {

inline constexpr tuva::ClassId kConnectedStandbyClass{0xFB0F83BD};

struct IConnectedStandby : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB34B71FE};
    virtual tuva::result_t SetTaskRules(const tuva::vector_t<TaskRule>& rules) = 0;
};

}  // namespace product_platform
