// Metadata of the patches in a manifest, and the interface that reads it.
#pragma once

#include "bl/patches/targeting_rules.h"
#include "tuva/guid.h"
#include "tuva/io.h"

namespace tuva {
struct IServiceLocator;
}

namespace patch_metadata {

struct LocalizedText {
    std::int32_t locale_id = 0;
    tuva::string16_t text;
};
using LocalizedTexts = tuva::vector_t<LocalizedText>;

struct AdditionalPatch {
    tuva::string16_t filename;
    tuva::Guid guid{};
    tuva::string16_t installer_params;
};
struct MajorUpdateProperties {
    tuva::Guid product_code{};
    tuva::vector_t<AdditionalPatch> additional_patches;
};

struct DotNetFrameworkRequirement {
    std::int32_t version = 0;
    tuva::string16_t filename;
};

struct ZephAgreement {
    tuva::vector_t<tuva::Guid> guids;
    std::int32_t locale_id = 0;
    tuva::string16_t filename;
};
struct EulaReference {
    tuva::Guid guid{};
    std::int32_t locale_id = 0;
    tuva::string16_t filename;
};

struct SecurityCenterInfo {
    tuva::string16_t updated_policy_version;
    tuva::string16_t updated_product_name_internal;
    tuva::string16_t updated_product_version;
    tuva::string16_t plugin_version;
    tuva::string16_t web_plugin_version;
    LocalizedTexts plugin_download_urls;
    tuva::string16_t min_qand_version;
};

struct AdditionalInfo {
    std::uint32_t application_id = 0;
    tuva::string16_t distributive_download_url;
    std::uint32_t show_message_in_days = 0;
    std::uint32_t show_message_delay_in_days = 0;
    bool skip_eula_acceptance = false;
    bool use_ziva_settings_from_installed_version = true;
};

struct UpdaterFilter {
    tuva::string16_t filters, index, section, paramFilters, paramIndex;
};
struct BasesFilterSet {
    UpdaterFilter update, selfupdate, update_legacy_qand, selfupdate_legacy_qand;
};
struct CleanerFilterSet {
    UpdaterFilter update, update_legacy_qand;
};
struct BasesRetranslationSettings {
    bool enabled = false;
    tuva::string16_t filename;
    BasesFilterSet light, full, gorve, plint;
    bool update_cleaner = false;
    CleanerFilterSet cleaner;
};

struct PatchMetadata {
    tuva::string16_t filename;
    tuva::Guid guid{};
    tuva::vector_t<tuva::Guid> products;
    PatchType type = PatchType::Unknown;
    MajorUpdateProperties major_update_properties;
    DotNetFrameworkRequirement dot_net_framework;
    bool revoked = false;
    bool disable_reboot_notification = false;
    TargetingRules targeting_rules;
    LocalizedTexts update_names;
    tuva::DateTime release_time = tuva::DateTime::Invalid();
    LocalizedTexts description_urls;
    LocalizedTexts descriptions;
    tuva::vector_t<ZephAgreement> zeph_agreements;
    tuva::vector_t<EulaReference> eulas;
    bool critical = false;
    bool ignore_installation_constraints = false;
    bool uninstallable = true;
    PatchFamily family;
    SecurityCenterInfo security_center_info;
    AdditionalInfo additional_info;
    tuva::string16_t installer_params;
    BasesRetranslationSettings bases_retranslation_settings;
};
using PatchMetadataList = tuva::vector_t<PatchMetadata>;

// On failure, the list contains the patches that precede the fault.
struct IMetadataProvider : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8FC09DBC};
    virtual tuva::result_t GetMetadata(std::u16string_view path,
                                       PatchMetadataList& patches) = 0;  // 1: can't open the file
    virtual tuva::result_t GetMetadataFromTuvaIo(tuva::IIO* io, PatchMetadataList& patches) = 0;
};

tuva::InterfacePtr<IMetadataProvider> CreateMetadataProvider(tuva::IServiceLocator& locator);

}  // namespace patch_metadata
