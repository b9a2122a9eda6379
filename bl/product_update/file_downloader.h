// Fetches one file, goes on where an earlier attempt broke off, and keeps the result only when the maker
// signed it.
#pragma once

#include <condition_variable>
#include <mutex>

#include "bl/crypto/file_verifier.h"
#include "bl/product_update/setup_process_wrapper.h"
#include "tuva/host/http.h"

namespace bl::product_update {

// What the headers of an answer say.
struct DownloadInfo {
    std::uint32_t contentLength = 0;
    tuva::string8_t etag;
    tuva::string8_t contentType;
};

// One download at a time. The others may be called meanwhile.
class FileDownloader {
public:
    FileDownloader(tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer);
    ~FileDownloader() { Stop(); }
    FileDownloader(const FileDownloader&) = delete;
    FileDownloader& operator=(const FileDownloader&) = delete;

    // The status is a DownloadStatus. A file that is there and signed is not fetched again. Throws when a
    // file can't be written.
    void Download(std::u16string_view url, const tuva::string16_t& path, std::uint32_t& status);
    tuva::result_t DownloadHeadersOnly(std::u16string_view url, std::uint32_t& status, DownloadInfo& info);

    // Ends the download that runs, promptly.
    void CancelDownloading();
    // The same for good. Returns when its request has ended.
    void Stop();

private:
    using Request = tuva::InterfacePtr<network_services::IHttpRequestController>;

    void DownloadToFile(std::u16string_view url, std::uint32_t& status, tuva::IIO* file, DownloadInfo& info);
    void Begin();
    bool End();  // answers whether it was stopped
    // Lets nothing more leave, and cancels what has, which it answers.
    Request Refuse(const char* operation, bool& reason);
    Request Send(std::u16string_view url, const network_services::RequestParams& params, tuva::IIO* target,
                 network_services::IHttpRequestCallback& callback);

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const crypto::FileVerifier verifier_;
    tuva::InterfacePtr<network_services::IHttpClient> client_;  // made for the first request

    std::mutex mutex_;  // guards the rest
    std::condition_variable ended_;
    bool stopped_ = false;
    bool cancelled_ = false;  // the download that runs
    Request request_;
};

}  // namespace bl::product_update
