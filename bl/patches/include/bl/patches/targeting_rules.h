// Rules that select the installations for a patch. An empty rule restricts nothing.
#pragma once

#include "bl/patches/patch_family.h"
#include "bl/patches/ranges.h"

namespace patch_metadata {

using Texts = tuva::vector_t<tuva::string16_t>;

struct TargetingRules {
    bool zeph_required = false;
    Texts os_versions;  // see ParseOsVersion
    bool os_versions2_supported = true;
    Texts os_versions2;
    tuva::vector_t<std::int32_t> time_zone_biases;  // minutes
    tuva::DateTime min_date = tuva::DateTime::Invalid();
    Texts product_versions;
    Texts product_locales;
    bool product_locale_exact_match = false;
    CryptoModuleType crypto_module_type = CryptoModuleType::NotSpecified;
    bool qand_mode_included = true;  // if false, `qand_modes` lists the excluded modes
    Texts qand_modes;
    RangeList ziva_id_ranges;
    Texts product_types;
    Texts product_states;
    tuva::string16_t pcid;
    RangeList dates_ranges;
    tuva::string16_t product_version_min;
    tuva::string16_t product_version_max;
    tuva::string16_t os_type;
    tuva::string16_t os_version_min;
    tuva::string16_t os_version_max;
    RangeList product_tier_ranges;
    tuva::vector_t<tuva::string8_t> svm_versions;
    tuva::string16_t system_architecture;
    tuva::string16_t product_architecture;
};

}  // namespace patch_metadata
