#include "bl/core/package.h"

#include "bl/support/support_tools.h"
#include "bl/support/trace_warning.h"

namespace bl::support {

using namespace product_platform;

extern const LogicRegistryRecord kSupportToolsInfoCollector, kTraceWarningNotification;
constexpr const LogicRegistryRecord* kLogics[] = {&kSupportToolsInfoCollector, &kTraceWarningNotification};
extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<support_tools::SessionConfig, support_tools::TracesWarningParams>};

}  // namespace bl::support
