#include "bl/core/package.h"

#include "bl/product_update/campaign_config.h"
#include "bl/product_update/product_update.h"

namespace bl::product_update {

using namespace product_platform;

extern const LogicRegistryRecord kProductUpdate, kErrorReport;
constexpr const LogicRegistryRecord* kLogics[] = {&kProductUpdate, &kErrorReport};
extern const ServiceObject kSetupProcessWrapper, kStartupResourcesExtractor;
const ServiceObject kObjects[] = {kSetupProcessWrapper, kStartupResourcesExtractor};

extern const Package kPackage{
    .logics = kLogics,
    .objects = kObjects,
    .records = tuva::kRecords<TfuUpdatableConfig, Campaign, CampaignFilter, UpdateFinished>,
};

}  // namespace bl::product_update
