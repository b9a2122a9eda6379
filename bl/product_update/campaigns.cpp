#include "campaigns.h"

#include "tuva/host/json.h"
#include "tuva/text.h"

namespace bl::product_update {
namespace {

using patch_metadata::PatchMetadata;
using patch_metadata::PatchMetadataList;
using product_platform::IUpdatableSettingsFilter;

constexpr std::uint64_t kLargestConfig = 16 << 20;  // parsing takes many times as much memory

PatchMetadataList ParseWdRules(tuva::IServiceLocator& locator, tuva::IIO& file) {
    PatchMetadataList patches;
    tuva::Check(patch_metadata::CreateMetadataProvider(locator)->GetMetadataFromTuvaIo(&file, patches) ==
                tuva::sOk);
    return patches;
}

TfuUpdatableConfig ParseTfuConfig(tuva::IServiceLocator& locator, tuva::IIO& file) {
    std::uint64_t size = 0;
    tuva::Check(file.GetSize(size));
    if (size > kLargestConfig) throw tuva::CheckResultFailedException(tuva::eFileIsTooBig);
    tuva::string8_t json;
    tuva::Check(tuva::ReadAll(file, json));
    TfuUpdatableConfig config;
    DeserializeJson(locator, json, config);
    return config;
}

VersionContent CampaignToContent(const PatchMetadata& patch) {
    const patch_metadata::AdditionalInfo& info = patch.additional_info;
    return {
        .announcement = {.contentId = tuva::FormatGuid(patch.guid),
                         .appIdTo = info.application_id,
                         .newVersion = patch.security_center_info.updated_product_version,
                         .distributiveUrl = info.distributive_download_url,
                         .newProductNameInternal = patch.security_center_info.updated_product_name_internal,
                         .loadBalance = info.show_message_in_days,
                         .remindInDays = info.show_message_delay_in_days,
                         .skipEulaAcceptance = info.skip_eula_acceptance,
                         .useSettingsFromInstalledVersion = info.use_ziva_settings_from_installed_version},
        .source = ContentSource::WdRules};
}

IUpdatableSettingsFilter::Filters FiltersOf(const Campaign& campaign) {
    using tuva::text::Cast;
    IUpdatableSettingsFilter::Filters filters;
    for (const CampaignFilter& filter : campaign.filter)
        filters.emplace_back(Cast<tuva::string16_t>(filter.name), Cast<tuva::string16_t>(filter.val));
    return filters;
}

// Returns the only match, or null if there is none or more than one.
template <class Each, class Matches>
const Each* FindOnly(const tuva::vector_t<Each>& all, std::string_view file, tuva::ITracer* tracer,
                     Matches matches) {
    const Each* found = nullptr;
    for (const Each& each : all) {
        if (!matches(each)) continue;
        TUVA_TRACE(tracer, 700) << "Found matched campaign in " << file;
        if (found) {
            TUVA_TRACE(tracer, 700) << "More than one campaign matched in " << file;
            return nullptr;
        }
        found = &each;
    }
    return found;
}

}  // namespace

Campaigns::Campaigns(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
    : tracer_(tracer),
      wdRules_(locator, tracer, u"wd_rules.xms", "wd_rules.xml", ParseWdRules),
      tfuConfig_(locator, tracer, u"tfucfg.xms", "tfucfg.json", ParseTfuConfig) {}

void Campaigns::OnComponentsUpdating(const updater::ComponentUpdate& update) {
    wdRules_.OnComponentsUpdating(update);
    tfuConfig_.OnComponentsUpdating(update);
}

void Campaigns::OnUpdateFinished() {
    wdRules_.OnUpdateFinished();
    tfuConfig_.OnUpdateFinished();
}

std::optional<VersionContent> Campaigns::Search(IUpdatableSettingsFilter& filter) {
    if (const auto patches = wdRules_.Get()) {
        const auto* const patch = FindOnly(*patches, "wd_rules.xml", tracer_, [&](const PatchMetadata& each) {
            return filter.CheckMetadata(each.targeting_rules) == tuva::sOk;
        });
        if (patch) return CampaignToContent(*patch);
    }
    TUVA_TRACE(tracer_, 700)
        << "Not found matched patch (campaign) in wd_rules.xml. Continue search in tfucfg.json";

    const auto config = tfuConfig_.Get();
    if (!config) {
        TUVA_TRACE(tracer_, 700) << "TFU disabled";
        return std::nullopt;
    }
    VersionContent content{.source = ContentSource::TfuConfig};
    if (const auto* const campaign = FindOnly(
            config->campaign, "tfucfg.json", tracer_,
            [&](const Campaign& each) { return filter.CheckFilters(FiltersOf(each)) == tuva::sOk; })) {
        content.announcement = campaign->vercheck;
    } else {
        TUVA_TRACE(tracer_, 700) << "Not found matched campaign";
    }
    return content;
}

}  // namespace bl::product_update
