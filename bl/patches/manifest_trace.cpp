#include "manifest.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

using tuva::FormatGuid;

const char* YesNo(bool value) {
    return value ? "Yes" : "No";
}

const char* TypeName(PatchType type) {
    switch (type) {
        case PatchType::MinorUpdate:
            return "Minor update";
        case PatchType::MajorUpdate:
            return "Major update";
        default:
            return "Unknown";
    }
}

// All digits side by side, several joined by ";".
std::string JoinGuidTexts(std::span<const tuva::Guid> guids) {
    std::string text;
    for (const tuva::Guid& guid : guids) {
        if (!text.empty()) text += ';';
        for (const char digit : FormatGuid(guid))
            if (digit != '-') text += static_cast<char>(tuva::text::ToLower(digit));
    }
    return text;
}

void TraceTexts(tuva::ITracer* tracer, const char* heading, const char* beginning,
                const LocalizedTexts& texts) {
    if (!texts.empty() && *heading) {
        TUVA_TRACE(tracer, 700) << heading;
    }
    for (const LocalizedText& text : texts)
        TUVA_TRACE(tracer, 700) << beginning << text.text << "', language is '"
                                << static_cast<std::uint32_t>(text.locale_id) << "'";
}

void TraceFilter(tuva::ITracer* tracer, std::string_view name, const UpdaterFilter& filter) {
    TUVA_TRACE(tracer, 700) << "| " << name << ": filters is '" << filter.filters << "', index is '"
                            << filter.index << "', section is '" << filter.section << "', paramFilters is '"
                            << filter.paramFilters << "', paramIndex is '" << filter.paramIndex << "'";
}

void TraceBasesRetranslation(tuva::ITracer* tracer, const BasesRetranslationSettings& settings) {
    if (!settings.enabled) {
        TUVA_TRACE(tracer, 700) << "Bases retranslation is disabled";
        return;
    }
    TUVA_TRACE(tracer, 700) << "Bases retranslation is enabled, filters filename is '" << settings.filename
                            << "'";
    const auto trace = [&](const char* heading, const BasesFilterSet& filters, const std::string& older) {
        TUVA_TRACE(tracer, 700) << heading;
        TraceFilter(tracer, "Update filters", filters.update);
        TraceFilter(tracer, "Self-update filters", filters.selfupdate);
        TraceFilter(tracer, "Update filters for " + older, filters.update_legacy_qand);
        TraceFilter(tracer, "Self-update filters for " + older, filters.selfupdate_legacy_qand);
    };
    trace("Light bases settings: ", settings.light, "QAND");
    trace("Full bases settings: ", settings.full, "legacy QAND");
    if (!settings.update_cleaner) return;
    TraceFilter(tracer, "Cleaner filters", settings.cleaner.update);
    TraceFilter(tracer, "Cleaner filters for legacy QAND", settings.cleaner.update_legacy_qand);
}

void TraceMajorUpdate(tuva::ITracer* tracer, const MajorUpdateProperties& properties) {
    if (properties.product_code != tuva::Guid{}) {
        TUVA_TRACE(tracer, 700) << "Major update product code is '" << FormatGuid(properties.product_code)
                                << "'";
    }
    for (std::size_t i = 0; i < properties.additional_patches.size(); ++i) {
        const AdditionalPatch& patch = properties.additional_patches[i];
        TUVA_TRACE(tracer, 700) << "\t[" << i << "] Additional patch name is '" << patch.filename
                                << "', code is '" << FormatGuid(patch.guid) << "', installer params is '"
                                << patch.installer_params << "'";
    }
}

void TraceAgreements(tuva::ITracer* tracer, const PatchMetadata& patch) {
    if (!patch.zeph_agreements.empty()) {
        TUVA_TRACE(tracer, 700) << "ZEPH agreements:";
    }
    for (const ZephAgreement& agreement : patch.zeph_agreements)
        TUVA_TRACE(tracer, 700) << "ZEPH agreement ID is '" << JoinGuidTexts(agreement.guids)
                                << "', filename is '" << agreement.filename << "', language is '"
                                << static_cast<std::uint32_t>(agreement.locale_id) << "'";
    if (!patch.eulas.empty()) {
        TUVA_TRACE(tracer, 700) << "EULAs:";
    }
    for (const EulaReference& eula : patch.eulas)
        TUVA_TRACE(tracer, 700) << "EULA ID is '" << FormatGuid(eula.guid) << "', filename is '"
                                << eula.filename << "', language is '"
                                << static_cast<std::uint32_t>(eula.locale_id) << "'";
}

}  // namespace

void TracePatchMetadata(tuva::ITracer* tracer, const PatchMetadata& patch) {
    const auto line = [&](const char* name, const auto& value) { TUVA_TRACE(tracer, 700) << name << value; };
    const auto quoted = [&](const char* name, const auto& value) {
        TUVA_TRACE(tracer, 700) << name << "'" << value << "'";
    };
    const SecurityCenterInfo& center = patch.security_center_info;
    line("------------------------------------", "");
    line("Patch id is ", FormatGuid(patch.guid));
    quoted("Patch is ", patch.revoked ? "Revoked" : "Active");
    quoted("Patch type is ", TypeName(patch.type));
    quoted("Patch reboot notification is ", patch.disable_reboot_notification ? "Disabled" : "Allowed");
    line("Patch is uninstallable: ", YesNo(patch.uninstallable));
    line("Patch is critical: ", YesNo(patch.critical));
    line("Patch is installed always: ", YesNo(patch.ignore_installation_constraints));
    quoted("Patch SC policy version is: ", center.updated_policy_version);
    quoted("Patch SC updated internal product name is: ", center.updated_product_name_internal);
    quoted("Patch SC updated product version version is: ", center.updated_product_version);
    quoted("Patch SC plugin version is: ", center.plugin_version);
    quoted("Patch SC web plugin version is: ", center.web_plugin_version);
    quoted("Patch minimum QAND supported version is: ", center.min_qand_version);
    TraceTexts(tracer, "", "Patch SC plugin download url is '", center.plugin_download_urls);
    TraceTexts(tracer, "Patch names:", "Patch name is '", patch.update_names);
    TraceTexts(tracer, "Patch descriptions:", "Patch description name is '", patch.descriptions);
    const tuva::DateTime released = patch.release_time;
    quoted("Patch release date is ", released.IsValid()
                                         ? FormatCalendarTime(tuva::datetime::ToSystemTime(released))
                                         : tuva::string8_t("Unknown"));
    if (patch.type == PatchType::MajorUpdate) TraceMajorUpdate(tracer, patch.major_update_properties);
    TraceTexts(tracer, "Description urls:", "Knowledge base link is '", patch.description_urls);
    TraceAgreements(tracer, patch);
    line("Patch family: ", PatchFamilyToDisplayString(patch.family));
    TraceBasesRetranslation(tracer, patch.bases_retranslation_settings);
}

}  // namespace patch_metadata
