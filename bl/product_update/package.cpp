#include "bl/core/package.h"

#include "campaigns.h"

namespace bl::product_update {

using namespace product_platform;

extern const LogicRegistryRecord kProductUpdate, kErrorReport;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductUpdate, &kErrorReport};

extern const Package kPackage{
    .logics = kLogics,
    .records = tuva::kRecords<TfuUpdatableConfig, Campaign, CampaignFilter>,
};

}  // namespace bl::product_update
