#include "bl/core/package.h"

#include "bl/ipm/ipm_service.h"
#include "bl/ipm/news_items.h"

namespace bl::ipm {

using namespace product_platform;

extern const LogicRegistryRecord kServiceSettingsPatcher;
constexpr const LogicRegistryRecord* kLogics[] = {&kServiceSettingsPatcher};
extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<::ipm::AppConfigSettings, ::ipm::NewsItem, ::ipm::GenericNewsItem,
                              ::ipm::NewsBalloonItem, ::ipm::NewsBalloonList>,
};

}  // namespace bl::ipm
