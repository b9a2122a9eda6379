#include "manifest.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace patch_metadata {
namespace {

using tuva::FormatGuid;

constexpr char kFunction[] = "patch_metadata::TracePatchMetadata";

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

tuva::string8_t FormatDateTimeShort(tuva::DateTime time) {
    return time.IsValid() ? FormatCalendarTime(tuva::datetime::ToSystemTime(time)) : "Unknown";
}

std::string NormalizeGuidText(std::string_view text) {
    std::string digits;
    for (const char digit : text)
        if (digit != '-') digits += static_cast<char>(tuva::text::ToLower(digit));
    return digits;
}

std::string JoinGuidTexts(std::span<const tuva::Guid> guids) {
    return tuva::text::Join(guids, ";",
                            [](const tuva::Guid& guid) { return NormalizeGuidText(FormatGuid(guid)); });
}

tuva::string16_t FormatUpdaterFilter(const UpdaterFilter& filter) {
    return u"filters is '" + filter.filters + u"', index is '" + filter.index + u"', section is '" +
           filter.section + u"', paramFilters is '" + filter.paramFilters + u"', paramIndex is '" +
           filter.paramIndex + u"'";
}

void TraceTexts(tuva::ITracer* tracer, const char* heading, const char* beginning,
                const LocalizedTexts& texts) {
    if (!texts.empty() && *heading) {
        MANIFEST_TRACE(tracer, 700, kFunction) << heading;
    }
    for (const LocalizedText& text : texts)
        MANIFEST_TRACE(tracer, 700, kFunction) << beginning << text.text << "', language is '"
                                               << static_cast<std::uint32_t>(text.locale_id) << "'";
}

void TraceFilter(tuva::ITracer* tracer, std::string_view name, const UpdaterFilter& filter) {
    MANIFEST_TRACE(tracer, 700, kFunction) << "| " << name << ": " << FormatUpdaterFilter(filter);
}

void TraceBasesRetranslation(tuva::ITracer* tracer, const BasesRetranslationSettings& settings) {
    if (!settings.enabled) {
        MANIFEST_TRACE(tracer, 700, kFunction) << "Bases retranslation is disabled";
        return;
    }
    MANIFEST_TRACE(tracer, 700, kFunction)
        << "Bases retranslation is enabled, filters filename is '" << settings.filename << "'";
    const auto trace = [&](const char* heading, const BasesFilterSet& filters, const std::string& older) {
        MANIFEST_TRACE(tracer, 700, kFunction) << heading;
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
        MANIFEST_TRACE(tracer, 700, kFunction)
            << "Major update product code is '" << FormatGuid(properties.product_code) << "'";
    }
    for (std::size_t i = 0; i < properties.additional_patches.size(); ++i) {
        const AdditionalPatch& patch = properties.additional_patches[i];
        MANIFEST_TRACE(tracer, 700, kFunction)
            << "\t[" << i << "] Additional patch name is '" << patch.filename << "', code is '"
            << FormatGuid(patch.guid) << "', installer params is '" << patch.installer_params << "'";
    }
}

void TraceAgreements(tuva::ITracer* tracer, const PatchMetadata& patch) {
    if (!patch.zeph_agreements.empty()) {
        MANIFEST_TRACE(tracer, 700, kFunction) << "ZEPH agreements:";
    }
    for (const ZephAgreement& agreement : patch.zeph_agreements)
        MANIFEST_TRACE(tracer, 700, kFunction)
            << "ZEPH agreement ID is '" << JoinGuidTexts(agreement.guids) << "', filename is '"
            << agreement.filename << "', language is '" << static_cast<std::uint32_t>(agreement.locale_id)
            << "'";
    if (!patch.eulas.empty()) {
        MANIFEST_TRACE(tracer, 700, kFunction) << "EULAs:";
    }
    for (const EulaReference& eula : patch.eulas)
        MANIFEST_TRACE(tracer, 700, kFunction)
            << "EULA ID is '" << FormatGuid(eula.guid) << "', filename is '" << eula.filename
            << "', language is '" << static_cast<std::uint32_t>(eula.locale_id) << "'";
}

}  // namespace

void TracePatchMetadata(tuva::ITracer* tracer, const PatchMetadata& patch) {
    const auto line = [&](const char* name, const auto& value) {
        MANIFEST_TRACE(tracer, 700, kFunction) << name << value;
    };
    const auto quoted = [&](const char* name, const auto& value) {
        MANIFEST_TRACE(tracer, 700, kFunction) << name << "'" << value << "'";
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
    quoted("Patch release date is ", FormatDateTimeShort(patch.release_time));
    if (patch.type == PatchType::MajorUpdate) TraceMajorUpdate(tracer, patch.major_update_properties);
    TraceTexts(tracer, "Description urls:", "Knowledge base link is '", patch.description_urls);
    TraceAgreements(tracer, patch);
    line("Patch family: ", PatchFamilyToDisplayString(patch.family));
    TraceBasesRetranslation(tracer, patch.bases_retranslation_settings);
}

}  // namespace patch_metadata
