#include "bl/core/package.h"

namespace bl::notifications {

using namespace product_platform;

extern const LogicRecord kResourceSavingTaskManager, kShutdownBlocker, kUiSessionsProvider,
    kZephExecutionMode;
constexpr const LogicRecord* kLogics[] = {
    &kResourceSavingTaskManager,
    &kShutdownBlocker,
    &kUiSessionsProvider,
    &kZephExecutionMode,
};
extern const Package kPackage{kLogics, {}};

}  // namespace bl::notifications
