// The campaigns that the updater delivers in the component "HUXCFG". Each offers a new version to the installations
// that meet its conditions.
#pragma once

#include "bl/patches/patch_metadata.h"
#include "bl/updater/updatable_settings_filter.h"
#include "component_config.h"
#include "version_content.h"

namespace bl::product_update {

// "tfucfg.xms"
struct CampaignFilter {
    tuva::string8_t name, val;
    TUVA_RECORD(CampaignFilter, 0x1FB836C7, name, val)
};
struct Campaign {
    tuva::vector_t<CampaignFilter> filter;
    ipm::VerCheck vercheck;
    TUVA_RECORD(Campaign, 0x50AC86C8, filter, vercheck)
};
struct TfuUpdatableConfig {
    tuva::vector_t<Campaign> campaign;
    TUVA_RECORD(TfuUpdatableConfig, 0x72E3B7CD, campaign)
};

class Campaigns {
public:
    Campaigns(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    // Of the updater.
    void OnComponentsUpdating(const updater::ComponentUpdate& update);
    void OnUpdateFinished();

    // The one that applies here. When there is none, or more than one, it withdraws an earlier one; without the second
    // file nothing changes.
    std::optional<VersionContent> Search(product_platform::IUpdatableSettingsFilter& filter);

private:
    tuva::ITracer* const tracer_;
    ComponentConfig<patch_metadata::PatchMetadataList> wdRules_;  // a manifest of patches
    ComponentConfig<TfuUpdatableConfig> tfuConfig_;
};

}  // namespace bl::product_update
