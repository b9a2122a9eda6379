// Finds the vendor's campaign that offers this installation a new version.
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

    void OnComponentsUpdating(const updater::ComponentUpdate& update);
    void OnUpdateFinished();

    // Returns the only matching campaign of the patch manifest, or else of "tfucfg.xms". Without one, returns
    // `std::nullopt` if "tfucfg.xms" can't be read, and otherwise an empty announcement, which withdraws an
    // earlier one with the source `TfuConfig`.
    std::optional<VersionContent> Search(product_platform::IUpdatableSettingsFilter& filter);

private:
    tuva::ITracer* const tracer_;
    ComponentConfig<patch_metadata::PatchMetadataList> wdRules_;  // a patch manifest
    ComponentConfig<TfuUpdatableConfig> tfuConfig_;
};

}  // namespace bl::product_update
