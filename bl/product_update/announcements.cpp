// Receives announcements of new versions from the vendor's messages and campaigns, or from a test file.
#include "product_update_logic.h"
#include "switches.h"

namespace bl::product_update {

using tuva::result_t;

namespace {

VersionContent FromMessages(::ipm::IContentArray* contents) {
    VersionContent content{.source = ContentSource::Messages};
    std::uint32_t count = 0;
    if (contents) tuva::Check(contents->GetCount(count));
    if (count == 0) return content;
    tuva::InterfacePtr<::ipm::IContent> first;
    tuva::Check(contents->GetItem(0, first));
    tuva::any_struct_t held;
    tuva::Check(first->GetContent(held));
    if (const auto* const announcement = held.As<::ipm::VerCheck>()) content.announcement = *announcement;
    return content;
}

}  // namespace

result_t ProductUpdate::OnContentUpdated(tuva::SerId, ::ipm::IContentArray* contents) {
    return Guarded([&] {
        TUVA_TRACE(tracer(), 700) << "OnContentUpdated";
        if (!HasTestXmlPath(*context().locator)) machine_.Post(VerCheckEvent{FromMessages(contents)});
    });
}

result_t ProductUpdate::OnComponentsUpdating(const ::updater::ComponentUpdate& update) {
    return Guarded([&] { campaigns_.OnComponentsUpdating(update); });
}
result_t ProductUpdate::OnUpdateFinished(bool) {
    return Guarded([&] {
        TUVA_TRACE(tracer(), 700) << "OnUpdateFinished";
        campaigns_.OnUpdateFinished();
        SearchCampaigns();
    });
}

void ProductUpdate::SubscribeToMessages() {
    TUVA_TRACE(tracer(), 700) << "Using real IPM";
    auto* const service = &Get<::ipm::IIpmService>();
    auto* const sink = SinkOf<::ipm::IContentUpdatesEvents>();
    std::ignore = KeepSubscription<::ipm::IContentUpdatesEvents>(
        TUVA_TRY(tracer(), service->SubscribeToContentUpdates(::ipm::VerCheck::kSerId, nullptr, sink)),
        *service, &::ipm::IIpmService::UnsubscribeFromContentUpdates);
}

void ProductUpdate::LoadVersionContent() {
    tuva::IServiceLocator& locator = *context().locator;
    if (HasTestXmlPath(locator)) {
        VersionContent content{.source = ContentSource::TfuConfig};
        const result_t result = LoadTestVerCheck(locator, content.announcement);
        TUVA_TRACE(tracer(), 700) << "LoadTestXml result: " << result
                                  << ", contentId: " << content.announcement.contentId
                                  << ", url: " << content.announcement.distributiveUrl;
        machine_.Post(VerCheckEvent{std::move(content)});
        return;
    }
    if (IsProductUpdateTestMode(locator)) SearchCampaigns();

    tuva::InterfacePtr<::ipm::IContentArray> contents;
    const result_t result =
        Get<::ipm::IIpmService>().GetCustomizableContent(::ipm::VerCheck::kSerId, nullptr, contents);
    if (Failed(result)) {
        TUVA_TRACE(tracer(), 300) << "Failed to get content, err: " << result;
        return;
    }
    if (result == tuva::sFalse) TUVA_TRACE(tracer(), 700) << "no content";
    machine_.Post(VerCheckEvent{FromMessages(result == tuva::sOk ? contents.get() : nullptr)});
}

void ProductUpdate::SearchCampaigns() {
    auto* const filter = Find<IUpdatableSettingsFilter>();
    tuva::Check(filter != nullptr);
    if (auto content = campaigns_.Search(*filter)) machine_.Post(VerCheckEvent{std::move(*content)});
}

}  // namespace bl::product_update
