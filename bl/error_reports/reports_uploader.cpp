#include "reports_uploader.h"

#include "bl/core/environment_url.h"
#include "bl/product/machine_id.h"
#include "bl/product/url_utils.h"
#include "dump_names.h"
#include "report_folders.h"
#include "send_failure.h"
#include "tuva/host/environment.h"
#include "tuva/scope_end.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"

namespace bl::error_reports {
namespace {

namespace fs = tuva::filesystem;
using namespace network_services;
using error_reporting::SendResult;
using tuva::result_t;
using tuva::string16_t;

constexpr std::uint32_t kConfigTimeoutMs = 10'000;
constexpr std::uint32_t kLargestConfig = 1 << 20;

SendResult SendResultOf(result_t failure) {
    constexpr std::uint32_t kFacility = 0x7FFF0000, kNetwork = 0x20010000;
    if (failure == tuva::eOperationCancelled) return SendResult::Canceled;
    if (failure == eCouldntResolveProxy) return SendResult::CantResolveProxy;
    if (failure == eProxyConnectNoAuth) return SendResult::ProxyWrongCrendentials;
    if (failure == tuva::eOperationTimeout || (Code(failure) & kFacility) == kNetwork)
        return SendResult::OtherNetworkError;
    return SendResult::CantSendInformationToFTP;
}

}  // namespace

ErrorReportsUploader::ErrorReportsUploader(tuva::ITracer* tracer, tuva::IServiceLocator& locator,
                                           string16_t hotfix, Progress progress)
    : tracer_(tracer),
      locator_(&locator),
      hotfix_(std::move(hotfix)),
      progress_(std::move(progress)),
      http_(locator, kErrorReportHttpClient, true) {}

bool ErrorReportsUploader::UploadDump(const ReportArchive& archive) {
    TUVA_TRACE(tracer_.get(), 700) << "Ready to send \"" << archive.path << "\" to DumpServer...";
    const DumpServerConfig config(DownloadDumpServerConfig());
    const auto environment = tuva::Get<tuva::IEnvironment>(*locator_);
    const auto product =
        DescribeProduct(tuva::GetEnvironmentString(environment.get(), u"%ProductVersion%"), hotfix_);
    string16_t url;
    if (const result_t code = config.CheckDumpServerConfig(product, archive.reportType, url); Failed(code)) {
        TUVA_TRACE(tracer_.get(), 700) << "File will not be uploaded due to dump server config, code "
                                       << tuva::trace::WriteHex32{Code(code)};
        return false;
    }
    UploadFile(url + MakeRemoteFileName(archive, u"dump.zip"), archive);
    return true;
}

void ErrorReportsUploader::UploadLog(const ReportArchive& archive, std::string_view baseUrl,
                                     std::u16string_view srfNumber) {
    TUVA_TRACE(tracer_.get(), 700) << "Ready to send \"" << archive.path << "\" to support...";
    string16_t number;  // encoded, so that the user's input stays one part of the path
    tuva::Check(pp::url_utils::EncodeUrlUtf16(srfNumber, number));
    UploadFile(tuva::text::Cast<string16_t>(baseUrl) + u"/" + number + u"/" +
                   MakeRemoteFileName(archive, u"log.zip"),
               archive);
}

void ErrorReportsUploader::UploadFeedback(const ReportArchive& archive, std::string_view baseUrl) {
    TUVA_TRACE(tracer_.get(), 700) << "Ready to send beta feedback \"" << archive.path << "\"";
    UploadFile(tuva::text::Cast<string16_t>(baseUrl) + u"/" + MakeRemoteFileName(archive, u"feedback.zip"),
               archive);
}

std::string ErrorReportsUploader::DownloadDumpServerConfig() {
    const string16_t url = GetDumpServerConfigUrl();
    if (url.empty()) throw tuva::CheckFailedException() << "Failed to get dumpserver config url";
    string16_t path;
    tuva::Check(MakeTempFilePath(u"dw", path));
    const tuva::AtScopeEnd cleanUp([&] { std::ignore = fs::DeleteFile(path); });
    {
        tuva::InterfacePtr<tuva::IIO> file;
        tuva::Check(fs::File::Open(path, fs::kWrite | fs::kShareRead, fs::Disposition::CreateNew, file));
        TUVA_TRACE(tracer_.get(), 700) << "Getting config from " << url;
        const RequestParams limits{.connectTimeoutMs = kConfigTimeoutMs, .timeoutMs = kConfigTimeoutMs};
        tuva::Check(Transfer(
            [&](Completion completion, ClientProgress progress) {
                http_.Get(url, file.get(), std::move(completion), std::move(progress), limits);
            },
            {}));
    }
    tuva::vector_t<std::uint8_t> content;
    tuva::Check(fs::LoadFileContents(path, content, kLargestConfig));
    return {content.begin(), content.end()};
}

string16_t ErrorReportsUploader::GetDumpServerConfigUrl() const {
    string16_t url;
    const result_t result = product_platform::ExpandEnvironmentUrl(*locator_, u"%DumpServerConfigUrl%", url);
    return Failed(result) || url.starts_with(u'%') ? string16_t() : url;
}

string16_t ErrorReportsUploader::MakeRemoteFileName(const ReportArchive& archive,
                                                    std::u16string_view baseName) const {
    std::uint64_t size = 0;
    tuva::Check(archive.file->GetSize(size));
    tuva::Check(size != 0);
    string16_t name = MakeReportFileName(tuva::ToString16(size) + u"." + GetIdentifierText(), baseName);
    std::erase_if(name, [](char16_t unit) { return unit == u'{' || unit == u'}'; });
    return name;
}

string16_t ErrorReportsUploader::GetIdentifierText() const {
    string16_t id;
    const auto machine = tuva::TryGet<product_platform::IMachineId>(*locator_);
    return machine && Succeeded(machine->GetMachineId(id)) ? id : string16_t();
}

void ErrorReportsUploader::UploadFile(const string16_t& url, const ReportArchive& archive) {
    TUVA_TRACE(tracer_.get(), 700) << "Uploading to \"" << url << "\"...";
    const result_t result = Transfer(
        [&](Completion completion, ClientProgress progress) {
            http_.Post(url, archive.file.get(), std::move(completion), std::move(progress));
        },
        progress_);
    if (Failed(result)) {
        TUVA_TRACE(tracer_.get(), 500) << "File upload failed, code " << result;
        throw SendingReportException(SendResultOf(result));
    }
    TUVA_TRACE(tracer_.get(), 700) << "File upload completed";
}

// The client's threads only update `state_`.
result_t ErrorReportsUploader::Transfer(
    const std::function<void(Completion completion, ClientProgress progress)>& start,
    const Progress& progress) {
    if (IsCancelled()) return tuva::eOperationCancelled;
    Update([](State& state) { state = {.cancelled = state.cancelled}; });
    start([this](result_t result, auto&, auto&) { Update([&](State& state) { state.result = result; }); },
          [this](std::uint64_t sent, std::uint64_t total, std::int32_t) {
              Update([&](State& state) { state.sent = sent, state.total = total; });
          });
    for (State told;;) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] {
            return state_.result || state_.cancelled != told.cancelled || state_.sent != told.sent;
        });
        const bool cancel = state_.cancelled && !told.cancelled;
        told = state_;
        lock.unlock();
        if (told.result) return *told.result;
        if (cancel) http_.Cancel();
        if (progress) progress(told.sent, told.total);
    }
}

void ErrorReportsUploader::Cancel() {
    Update([&](State& state) {
        if (!std::exchange(state.cancelled, true)) TUVA_TRACE(tracer_.get(), 700) << "Cancel uploading";
    });
}

bool ErrorReportsUploader::IsCancelled() const {
    std::scoped_lock lock(mutex_);
    return state_.cancelled;
}

template <class Change>
void ErrorReportsUploader::Update(Change change) {
    std::scoped_lock lock(mutex_);
    change(state_);
    changed_.notify_all();
}

}  // namespace bl::error_reports
