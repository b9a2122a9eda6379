#include "bl/core/package.h"

#include "bl/ipm/ipm_service.h"

namespace bl::ipm {

using namespace product_platform;

extern const LogicRegistryRecord kServiceSettingsPatcher;
constexpr const LogicRegistryRecord* kLogics[] = {&kServiceSettingsPatcher};
extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<::ipm::AppConfigSettings>,
};

}  // namespace bl::ipm
