#include "bl/core/package.h"

namespace bl::notifications {

using namespace product_platform;

extern const LogicRecord kBusyUserNotifications, kModernAlertsSink, kResourceSavingTaskManager,
    kShutdownBlocker, kUiServiceLocatorRegistry, kUiSessionsProvider, kUserActivities, kZephExecutionMode;
constexpr const LogicRecord* kLogics[] = {
    &kBusyUserNotifications, &kModernAlertsSink,         &kResourceSavingTaskManager,
    &kShutdownBlocker,       &kUiServiceLocatorRegistry, &kUiSessionsProvider,
    &kUserActivities,        &kZephExecutionMode,
};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::notifications
