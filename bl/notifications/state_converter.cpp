#include "bl/notifications/state_converter.h"

#include <algorithm>

#include "constants.h"
#include "tuva/service_locator.h"

namespace product_platform {

StateToNotificationConverter::StateToNotificationConverter(const LogicContext& context)
    : StateToNotificationConverter(context, bl::notifications::kStateNotifications) {}

StateToNotificationConverter::StateToNotificationConverter(const LogicContext& context,
                                                           std::span<const StateNotification> table)
    : tracer_(tuva::MakeComponentTracer(*context.locator, "StateToNotificationConverter")), table_(table) {}

std::uint32_t StateToNotificationConverter::Convert(std::string_view state) const {
    const auto row = std::ranges::find(table_, state, &StateNotification::state);
    if (row != table_.end()) return row->notificationId;
    TUVA_TRACE(tracer_.get(), 800) << "No notification tells of " << state;
    return 0;
}

}  // namespace product_platform
