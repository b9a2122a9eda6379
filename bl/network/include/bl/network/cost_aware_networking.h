// Limits the product's traffic on connections that are paid by volume.
#pragma once

#include "bl/notifications/task_saving.h"

namespace product_platform {

inline constexpr tuva::ClassId kCostAwareNetworkingClass{0xF843FA8E};
inline constexpr char16_t kNetworkCostThread[] = u"NetworkCost";  // set with SetThreadDescription

enum class PaidStatus : std::uint32_t { Unknown = 0, NotPaid = 1, Paid = 2 };

struct ICostAwareNetworking : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4A65615B};
    // These tasks are suppressed while the user limits traffic on a paid connection.
    virtual tuva::result_t SetSuppressedTasks(const tuva::vector_t<TaskRule>& tasks) = 0;
    virtual PaidStatus GetPaidStatus() = 0;
};

}  // namespace product_platform
