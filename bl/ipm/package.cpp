#include "bl/core/package.h"

#include "bl/ipm/containers.h"
#include "bl/ipm/filtering_params.h"
#include "bl/ipm/ipm_service.h"
#include "bl/ipm/service_flags.h"
#include "bl/ipm/ver_check.h"

namespace bl::ipm {

using namespace product_platform;
using namespace ::ipm;

extern const LogicRegistryRecord kContentProvider, kContentUpdatesEventsHandler, kContentVersionConverter,
    kFilteringParamsProvider, kIpmComponentLoader, kIpmServerRequestController, kIpmService,
    kServiceSettingsPatcher, kStaticContentHolder;
constexpr const LogicRegistryRecord* kLogics[] = {&kContentProvider,
                                                  &kContentUpdatesEventsHandler,
                                                  &kContentVersionConverter,
                                                  &kFilteringParamsProvider,
                                                  &kIpmComponentLoader,
                                                  &kIpmServerRequestController,
                                                  &kIpmService,
                                                  &kServiceSettingsPatcher,
                                                  &kStaticContentHolder};
extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<AppConfigSettings, ServiceFlags, NamedFlag, NewsItem, NewsContainer,
                              GenericNewsItem, NewsBalloonItem, NewsBalloonList, UiPage, UiPageContainer,
                              OsVersion, ApplicationVersion, Os, Agreements, VerCheck>,
};

}  // namespace bl::ipm
