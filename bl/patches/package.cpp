#include "bl/core/package.h"

#include "bl/patches/patch_install_statistics.h"

namespace bl::patches {

using namespace product_platform;

extern const LogicRegistryRecord kProductHotfix, kMsiApi, kMspWatcher, kPatchInstallStatisticsSender;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductHotfix, &kMsiApi, &kMspWatcher,
                                                  &kPatchInstallStatisticsSender};
extern const Package kPackage{.logics = kLogics, .records = tuva::kRecords<PatchInstallStatistics>};

}  // namespace bl::patches
