// Looks for the campaign of the maker that offers this installation a new version.
#pragma once

#include "bl/patches/patch_metadata.h"
#include "bl/product_update/campaign_config.h"
#include "bl/updater/updatable_settings_filter.h"
#include "component_config.h"
#include "version_content.h"

namespace bl::product_update {

class Campaigns {
public:
    Campaigns(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    // Of the updater.
    void OnComponentsUpdating(const updater::ComponentUpdate& update);
    void OnUpdateFinished();

    // The one that applies here. When there is none, or more than one, it withdraws an earlier one; without
    // the second file nothing changes.
    std::optional<VersionContent> Search(product_platform::IUpdatableSettingsFilter& filter);

private:
    tuva::ITracer* const tracer_;
    ComponentConfig<patch_metadata::PatchMetadataList> wdRules_;  // a manifest of patches
    ComponentConfig<TfuUpdatableConfig> tfuConfig_;
};

}  // namespace bl::product_update
