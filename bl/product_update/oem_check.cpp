#include "oem_check.h"

#include "bl/agreements/agreements_service.h"
#include "bl/product/url_template.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "upgrade_origin.h"

namespace bl::product_update {

using namespace tuva;

namespace {

// Fills in only the request number. The URL is stored and traced, so it must not contain the user's token
// yet.
struct RequestCounter final : Implements<IParamResolver> {
    explicit RequestCounter(std::uint32_t request) : request(ToString16(request)) {}

    result_t ResolveParameter(std::u16string_view name, string16_t& value) override {
        value = name == u"RequestCounter" ? request : u"<" + string16_t(name) + u">";
        return sOk;
    }
    result_t ResolveUrlParameter(std::u16string_view name, string16_t& value) override {
        return ResolveParameter(name, value);
    }

    const string16_t request;
};

}  // namespace

void OemCheck::Schedule() {
    if (agreements::IsEulaAccepted(locator_)) {
        TUVA_TRACE(tracer_, 300) << "Skip OEM version check, because Eula is accepted";
        return;
    }
    if (!UsesUnifiedAppId(locator_)) {
        TUVA_TRACE(tracer_, 300) << "No OEM version check for this product type";
        return;
    }
    schedules_.CreateOemCheck();
}

std::shared_ptr<FileDownloader> OemCheck::Begin() {
    const auto request = std::make_shared<FileDownloader>(locator_, InterfacePtr<ITracer>(tracer_));
    const std::scoped_lock lock(mutex_);
    if (stopped_) return nullptr;
    return request_ = request;
}

void OemCheck::Stop() {
    std::shared_ptr<FileDownloader> request;
    {
        const std::scoped_lock lock(mutex_);
        stopped_ = true;
        request.swap(request_);
    }
    if (request) request->Stop();
}

std::optional<OemAnswer> OemCheck::Ask() {
    if (agreements::IsEulaAccepted(locator_)) {
        schedules_.Remove(kOemCheck);
        return std::nullopt;
    }
    TUVA_TRACE(tracer_, 700) << "Start OEM update version check";
    const auto downloader = Begin();
    if (!downloader) return std::nullopt;

    OemAnswer answer{.request = values_.oemUpdateRequestsTotalCount + 1};
    values_.oemUpdateRequestsTotalCount = answer.request;
    answer.url = ResolveUrlTemplate(tracer_, *Make<RequestCounter>(answer.request),
                                    values_.oemScenarioTfuUrl.Get(), false);
    const string16_t resolved = ResolveUrlTemplate(tracer_, *Get<IParamResolver>(locator_), answer.url, true);
    if (resolved.empty()) {
        TUVA_TRACE(tracer_, 300) << "Resolved OEM url is empty, skip scenario";
        return std::nullopt;
    }
    TUVA_TRACE(tracer_, 700) << "Update url is: " << answer.url;
    std::uint32_t status = kNoDownloadStatus;
    const result_t result = downloader->DownloadHeadersOnly(resolved, status, answer.setup);
    if (Failed(result) || status != kDownloaded) {
        TUVA_TRACE(tracer_, 300) << "Failed to obtain the new version content info for OEM update, err: "
                                 << result << ", download result: " << status;
        return std::nullopt;
    }
    if (answer.setup.etag.empty()) {
        TUVA_TRACE(tracer_, 300) << "Got an empty etag on OEM content, skip it";
        return std::nullopt;
    }
    return answer;
}

bool OemCheck::IsUsable(const OemAnswer& answer) const {
    return !text::ToLowerAscii(answer.setup.contentType).starts_with("text/") &&
           answer.setup.etag != values_.oemContentCachedEtag.Get();
}

VersionContent OemCheck::Announce(const OemAnswer& answer) {
    const string8_t number = ToString(answer.request, {.width = 8, .base = 16, .fill = '0'});
    return {.announcement = {.contentId = number + "-501D-D00D-CA11-0FF1CE000000",
                             .distributiveUrl = answer.url,
                             .newProductNameInternal = u"Z4W"},
            .source = ContentSource::TfuConfig,
            .oemEtag = answer.setup.etag};
}

}  // namespace bl::product_update
