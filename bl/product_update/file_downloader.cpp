#include "file_downloader.h"

#include "bl/http/http_client_factory.h"
#include "tuva/host/file_factory.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/url.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/protected_folder.h"
#include "tuva/windows/silence_guard.h"
#include "winapi/files.h"

namespace bl::product_update {

using namespace tuva;
using network_services::HttpMethod;
using network_services::HttpResponse;

namespace {

// Read this only after the request has ended.
struct Response final : Implements<network_services::IHttpRequestCallback> {
    result_t OnCompleted(std::u16string_view, const HttpResponse& answer) override {
        response = answer;
        return End(sOk);
    }
    result_t OnFailed(std::u16string_view, result_t error) override { return End(error); }
    result_t End(result_t how) { return result = how, guard.End(); }

    result_t result = eUnspecifiedError;
    HttpResponse response;
    windows::SilenceGuard guard;
};

// A stream that begins at the current end of a file, so that the client appends the body.
class OffsetStream final : public Implements<IIO> {
public:
    OffsetStream(IIO& file, InterfacePtr<Response> response) : file_(&file), response_(std::move(response)) {
        Check(file.Seek(SeekOrigin::End, 0, &base_));
    }

    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        return file_->Read(buffer, size, read);
    }
    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        response_->guard.Hear();
        return file_->Write(buffer, size, written);
    }
    result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
        if (origin == SeekOrigin::Begin) offset += static_cast<std::int64_t>(base_);
        return FromBase(file_->Seek(origin, offset, position), position);
    }
    result_t Tell(std::uint64_t& position) override { return FromBase(file_->Tell(position), &position); }
    result_t GetSize(std::uint64_t& size) override { return FromBase(file_->GetSize(size), &size); }
    result_t SetSize(std::uint64_t size) override { return file_->SetSize(base_ + size); }
    result_t Flush() override { return file_->Flush(); }

private:
    result_t FromBase(result_t result, std::uint64_t* position) const {
        if (Succeeded(result) && position) *position -= base_;
        return result;
    }

    const InterfacePtr<IIO> file_;
    const InterfacePtr<Response> response_;
    std::uint64_t base_ = 0;
};

void ReadHeader(std::string_view name, const string8_t& value, DownloadInfo& info) {
    if (text::EqualsIgnoreCase(name, "Content-Length")) {
        info.contentLength = text::LeadingNumber<std::uint32_t>(text::Cast<string16_t>(value));
    } else if (text::EqualsIgnoreCase(name, "ETag")) {
        info.etag = value;
    } else if (text::EqualsIgnoreCase(name, "Content-Type")) {
        info.contentType = value;
    }
}

}  // namespace

FileDownloader::FileDownloader(IServiceLocator& locator, InterfacePtr<ITracer> tracer)
    : locator_(&locator), tracer_(tracer), verifier_(locator, std::move(tracer)) {}

void FileDownloader::Download(std::u16string_view url, const string16_t& path, std::uint32_t& status) {
    status = kNoDownloadStatus;
    Begin();
    TUVA_TRACE(tracer_.get(), 700) << "Start downloading from " << network::ServerOf(url) << " to " << path;
    const windows::Handle folder = filesystem::HoldProtectedFolderOf(path);
    const bool existed = filesystem::IsExists(path) == sOk;
    if (existed && verifier_.VerifyFile(path)) {
        status = kDownloaded;
        return;
    }
    {
        InterfacePtr<IIO> file;
        DownloadInfo info;
        Check(Get<IFileFactory>(*locator_, IFileFactory::kKey)
                  ->OpenFile(path, IFileFactory::kWrite, winapi::FILE_SHARE_READ,
                             existed ? winapi::OPEN_ALWAYS : winapi::CREATE_ALWAYS,
                             winapi::FILE_ATTRIBUTE_NORMAL, file));
        DownloadToFile(url, status, file.get(), info);
    }
    if (status == kDownloaded && !verifier_.VerifyFile(path)) {
        status = kBadSignature;
        Check(filesystem::DeleteFile(path));
    }
}

result_t FileDownloader::DownloadHeadersOnly(std::u16string_view url, std::uint32_t& status,
                                             DownloadInfo& info) {
    status = kNoDownloadStatus;
    Begin();
    return Guarded(tracer_.get(), [&] { DownloadToFile(url, status, nullptr, info); });
}

void FileDownloader::DownloadToFile(std::u16string_view url, std::uint32_t& status, IIO* file,
                                    DownloadInfo& info) {
    network_services::RequestParams params;
    std::uint64_t sizeBefore = 0;
    if (file) Check(file->GetSize(sizeBefore));
    if (sizeBefore != 0) params.headers.push_back({u"Range", u"bytes=" + ToString16(sizeBefore) + u"-"});
    params.headers.push_back({u"Cache-Control", u"no-cache"});
    if (!client_)
        client_ = product_platform::HttpClientFactory::CreateHttpClient(*locator_,
                                                                        network_services::kDefaultHttpClient);
    const auto response = Make<Response>();
    const InterfacePtr<IIO> target = file ? Make<OffsetStream>(*file, response) : nullptr;

    if (const Request request = Send(url, params, target.get(), *response)) {
        if (!response->guard.AwaitEnd()) std::ignore = request->Cancel();
        const result_t waited = request->Wait();
        TUVA_TRACE(tracer_.get(), 700) << "Wait result: " << waited;
    }
    if (End()) return;
    if (Failed(response->result)) {
        status = kDownloadFailed;
        return;
    }
    const HttpResponse& answer = response->response;
    TUVA_TRACE(tracer_.get(), 700) << "Status code: " << answer.status;
    for (const auto& [name, value] : answer.headers) {
        TUVA_TRACE(tracer_.get(), 700) << "Header: " << name << ", value: " << value;
        ReadHeader(name, value, info);
    }
    constexpr int kOk = 200, kPartialContent = 206, kNotFound = 404, kRangeNotSatisfiable = 416;
    const bool isBody = answer.status == kOk || answer.status == kPartialContent;
    if (file && !isBody) Check(file->SetSize(sizeBefore));  // remove the error page
    status = isBody || answer.status == kRangeNotSatisfiable ? kDownloaded
             : answer.status == kNotFound                    ? kDistributiveNotFound
                                                             : kDownloadFailed;
}

void FileDownloader::Begin() {
    const std::scoped_lock lock(mutex_);
    cancelled_ = false;
}

FileDownloader::Request FileDownloader::Send(std::u16string_view url,
                                             const network_services::RequestParams& params, IIO* target,
                                             network_services::IHttpRequestCallback& callback) {
    const HttpMethod method = target ? HttpMethod::Get : HttpMethod::Head;
    // Held while the request starts, so that `Refuse` can't miss it.
    const std::scoped_lock lock(mutex_);
    if (stopped_ || cancelled_) return nullptr;
    Check(client_->Start(url, params, &method, nullptr, target, &callback, request_));
    return request_;
}

bool FileDownloader::End() {
    Request ended;  // destroyed after the lock is released
    const std::scoped_lock lock(mutex_);
    std::swap(ended, request_);
    ended_.notify_all();
    return stopped_;
}

FileDownloader::Request FileDownloader::Refuse(const char* operation, bool& reason) {
    TUVA_TRACE(tracer_.get(), 700) << "FileDownloader::" << operation;
    Request request;
    {
        const std::scoped_lock lock(mutex_);
        reason = true;
        request = request_;
    }
    if (request) {
        const result_t cancelled = request->Cancel();
        TUVA_TRACE(tracer_.get(), 700)
            << "FileDownloader::" << operation << " request cancel res: " << cancelled;
    }
    return request;
}

void FileDownloader::CancelDownloading() {
    Refuse("CancelDownloading", cancelled_);
}

void FileDownloader::Stop() {
    if (!Refuse("Stop", stopped_)) return;
    std::unique_lock lock(mutex_);
    ended_.wait(lock, [this] { return !request_; });
}

}  // namespace bl::product_update
