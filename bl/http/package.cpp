#include "bl/core/package.h"

namespace bl::http {

using namespace product_platform;

extern const LogicRegistryRecord kCertificateCheckerLogic;
constexpr const LogicRegistryRecord* kLogics[] = {&kCertificateCheckerLogic};

extern const Package kPackage{.logics = kLogics};

}  // namespace bl::http
