/*
 * Lists the command facade as a logic and the two report classes as service objects, and joins
 * both lists in one package.
 */
#include "bl/core/package.h"

namespace bl::shell {

using namespace product_platform;

extern const LogicRegistryRecord kShellServiceFacade;
constexpr const LogicRegistryRecord* kLogics[] = {&kShellServiceFacade};

extern const ServiceObject kReportCleanerProxy, kReportStateProvider;
const ServiceObject kObjects[] = {kReportCleanerProxy, kReportStateProvider};

extern const Package kPackage{.logics = kLogics, .objects = kObjects};

}  // namespace bl::shell
