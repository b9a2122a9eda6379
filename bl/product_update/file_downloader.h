// Downloads a file, resumes interrupted downloads, and rejects files that the vendor hasn't signed.
#pragma once

#include <condition_variable>
#include <mutex>

#include "bl/crypto/file_verifier.h"
#include "bl/product_update/setup_process_wrapper.h"
#include "tuva/host/http.h"

namespace bl::product_update {

struct DownloadInfo {
    std::uint32_t contentLength = 0;
    tuva::string8_t etag;
    tuva::string8_t contentType;
};

// Supports one download at a time. `CancelDownloading` and `Stop` can be called meanwhile.
class FileDownloader {
public:
    FileDownloader(tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer);
    ~FileDownloader() { Stop(); }
    FileDownloader(const FileDownloader&) = delete;
    FileDownloader& operator=(const FileDownloader&) = delete;

    // `status` is a DownloadStatus, which is kDownloadFailed if writing fails. Keeps an existing signed file.
    // Throws if the file can't be opened.
    void Download(std::u16string_view url, const tuva::string16_t& path, std::uint32_t& status);
    tuva::result_t DownloadHeadersOnly(std::u16string_view url, std::uint32_t& status, DownloadInfo& info);

    // Promptly ends the current download.
    void CancelDownloading();
    // Also prevents later downloads. Returns when the current request has ended.
    void Stop();

private:
    using Request = tuva::InterfacePtr<network_services::IHttpRequestController>;

    void DownloadToFile(std::u16string_view url, std::uint32_t& status, tuva::IIO* file, DownloadInfo& info);
    void Begin();
    bool End();  // returns whether `Stop` was called
    // Prevents new requests while `reason` is set. Cancels the current one and returns it.
    Request Refuse(const char* operation, bool& reason);
    Request Send(std::u16string_view url, const network_services::RequestParams& params, tuva::IIO* target,
                 network_services::IHttpRequestCallback& callback);

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const crypto::FileVerifier verifier_;
    tuva::InterfacePtr<network_services::IHttpClient> client_;

    std::mutex mutex_;  // guards the rest
    std::condition_variable ended_;
    bool stopped_ = false;
    bool cancelled_ = false;  // applies to the current download
    Request request_;
};

}  // namespace bl::product_update
