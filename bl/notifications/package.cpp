#include "bl/core/package.h"

#include "bl/notifications/notification_settings.h"

namespace bl::notifications {

using namespace product_platform;

extern const LogicRegistryRecord kBalloonQueue, kBalloonSilentMode, kDndMode, kEulaState, kGamingMode,
    kNotificationReporter, kNotificationSettings, kProductStates, kSettingsChangedByUiDispatcher,
    kShouldShowAlert, kUINotificationQueue, kUserActivityBalloons;
extern const LogicRegistryRecord kBusyUserNotifications, kExitControl, kModernAlertsSink,
    kPauseTasksInHibernation, kResourceSavingTaskManager, kShutdownBlocker, kUiServiceLocatorRegistry,
    kUiSessionsProvider, kUserActivities, kZephExecutionMode;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kBalloonQueue,
    &kBalloonSilentMode,
    &kDndMode,
    &kEulaState,
    &kGamingMode,
    &kNotificationReporter,
    &kNotificationSettings,
    &kProductStates,
    &kSettingsChangedByUiDispatcher,
    &kShouldShowAlert,
    &kUINotificationQueue,
    &kUserActivityBalloons,
    &kBusyUserNotifications,
    &kExitControl,
    &kModernAlertsSink,
    &kPauseTasksInHibernation,
    &kResourceSavingTaskManager,
    &kShutdownBlocker,
    &kUiServiceLocatorRegistry,
    &kUiSessionsProvider,
    &kUserActivities,
    &kZephExecutionMode,
};

extern const ServiceObject kNotificationSettingsUpgrader;
const ServiceObject kObjects[] = {kNotificationSettingsUpgrader};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<NotificationSettings>,
};

}  // namespace bl::notifications
