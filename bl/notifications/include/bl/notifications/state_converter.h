// Maps product states to notifications. The product's IStateToNotificationConverter filters the results.
#pragma once

#include <span>

#include "bl/core/context.h"
#include "tuva/trace.h"

namespace product_platform {

struct StateNotification {
    std::string_view state;
    std::uint32_t notificationId;
};

class StateToNotificationConverter {
public:
    explicit StateToNotificationConverter(const LogicContext& context);
    // The table must outlive the converter.
    StateToNotificationConverter(const LogicContext& context, std::span<const StateNotification> table);

    std::uint32_t Convert(std::string_view state) const;  // 0: none

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::span<const StateNotification> table_;
};

}  // namespace product_platform
