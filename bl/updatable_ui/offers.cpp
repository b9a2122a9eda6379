/*
 * Flattens the contents received from the vendor into a list of update offers. Contents without
 * such an offer or with an unusable id are skipped one by one, but a failed call, an unexpected
 * type or a malformed date throws and discards the whole list.
 */
#include "offers.h"

#include <algorithm>
#include <charconv>

#include "bl/updatable_ui/updatable_ui_settings.h"
#include "tuva/expect.h"
#include "tuva/text.h"

namespace bl::updatable_ui {
namespace {

using namespace ::ipm;

winapi::WORD ReadNumber(std::string_view text) {
    winapi::WORD number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The number must fill the whole text: "31x" stops before the x and throws, as do an empty
    // text and a number above 65535.
    tuva::Check(error == std::errc() && end == text.data() + text.size());
    return number;
}

// Parses a date such as "2027-1-31", and returns the start of that day.
tuva::DateTime ReadDate(std::string_view text) {
    const auto parts = tuva::text::Split(text, "-");
    // Parts after the third are ignored.
    tuva::Check(parts.size() >= 3);
    return tuva::datetime::FromSystemTime(
        {.wYear = ReadNumber(parts[0]), .wMonth = ReadNumber(parts[1]), .wDay = ReadNumber(parts[2])});
}

}  // namespace

std::vector<UiUpdateOffer> ReadOffers(IContentArray& contents, tuva::ITracer* tracer) {
    std::vector<UiUpdateOffer> offers;
    std::uint32_t count = 0;
    tuva::Check(contents.GetCount(count));
    for (std::uint32_t index = 0; index < count; ++index) {
        tuva::InterfacePtr<IContent> item;
        tuva::any_struct_t content;
        tuva::Check(contents.GetItem(index, item));
        tuva::Check(item->GetContent(content));
        const auto* const settings = content.As<AppConfigSettings>();
        tuva::Check(settings != nullptr);

        const auto isOffer = [](const auto& each) {
            return each.template As<UpdatableUiSettings>() != nullptr;
        };
        const auto contentId = tuva::text::Cast<tuva::string16_t>(settings->contentId);
        // The id is checked here because UiUpdateStorage throws for ids that it doesn't accept;
        // this way, one bad id costs only its own content.
        if (!tuva::Expect(tracer, std::ranges::any_of(settings->settings, isOffer),
                          "!anyUpdatableUiSettings.empty()") ||
            !TUVA_EXPECT(tracer, UiUpdateStorage::IsContentId(contentId)))
            continue;
        // One content can yield several offers. They share the id of the content; the contentId in
        // the offer itself isn't read.
        for (const tuva::any_struct_t& each : settings->settings)
            if (const auto* const offer = each.As<UpdatableUiSettings>())
                offers.push_back(
                    {contentId, offer->indexUrl, offer->indexChecksum, ReadDate(offer->expirationDate)});
    }
    return offers;
}

}  // namespace bl::updatable_ui
