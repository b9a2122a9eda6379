#include "bl/core/package.h"

namespace bl::notifications {

using namespace product_platform;

extern const LogicRecord kShutdownBlocker, kZephExecutionMode;
constexpr const LogicRecord* kLogics[] = {&kShutdownBlocker, &kZephExecutionMode};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::notifications
