#include "bl/core/package.h"

#include "bl/ipm/containers.h"
#include "bl/ipm/filtering_params.h"
#include "bl/ipm/ipm_service.h"
#include "bl/ipm/notification_center.h"
#include "bl/ipm/service_flags.h"
#include "bl/ipm/ver_check.h"
#include "stored_news.h"

namespace bl::ipm {

using namespace product_platform;
using namespace ::ipm;

extern const LogicRegistryRecord kContentProvider, kContentUpdatesEventsHandler, kContentVersionConverter,
    kFilteringParamsProvider, kIpmComponentLoader, kIpmServerRequestController, kIpmService,
    kServiceSettingsPatcher, kStaticContentHolder;
extern const LogicRegistryRecord kNewsNotificationLogic, kNewsNotifications, kNewsProvider,
    kRepeatableContentMarker, kUserPreferences;
constexpr const LogicRegistryRecord* kLogics[] = {
    &kContentProvider, &kContentUpdatesEventsHandler, &kContentVersionConverter, &kFilteringParamsProvider,
    &kIpmComponentLoader, &kIpmServerRequestController, &kIpmService, &kServiceSettingsPatcher,
    &kStaticContentHolder,
    // News
    &kNewsNotificationLogic, &kNewsNotifications, &kNewsProvider, &kRepeatableContentMarker,
    &kUserPreferences};
extern const Package kPackage{
    .logics = kLogics,
    .records =
        tuva::kRecords<AppConfigSettings, ServiceFlags, NamedFlag, NewsItem, NewsContainer, GenericNewsItem,
                       NewsBalloonItem, NewsBalloonList, UiPage, UiPageContainer, OsVersion,
                       ApplicationVersion, Os, Agreements, VerCheck, IpmNewsAllMarksData, NewsAvailability,
                       product_platform::ipm::notification_center::UnreadNewsSummary>,
};

}  // namespace bl::ipm
