// Records of the JSON file "tfucfg.xms" in the updater's component "HUXCFG": which new versions the vendor
// offers to which installations.
#pragma once

#include "bl/ipm/ver_check.h"

namespace bl::product_update {

// A condition, such as {"ProductType", "vesp"}.
struct CampaignFilter {
    tuva::string8_t name, val;
    TUVA_RECORD(CampaignFilter, 0x1FB836C7, name, val)
};
struct Campaign {
    tuva::vector_t<CampaignFilter> filter;
    ipm::VerCheck vercheck;
    TUVA_RECORD(Campaign, 0x50AC86C8, filter, vercheck)
};
// A campaign is used only if no other one applies.
struct TfuUpdatableConfig {
    tuva::vector_t<Campaign> campaign;
    TUVA_RECORD(TfuUpdatableConfig, 0x72E3B7CD, campaign)
};

}  // namespace bl::product_update
