#include "bl/core/package.h"

namespace bl::module {

using namespace product_platform;

extern const LogicRegistryRecord kInstallAnnouncer;
constexpr const LogicRegistryRecord* kLogics[] = {&kInstallAnnouncer};
extern const ServiceObject kProductService, kRecordCatalog;
const ServiceObject kObjects[] = {kProductService, kRecordCatalog};
extern const Package kPackage{.logics = kLogics, .objects = kObjects};

}  // namespace bl::module
