// Fetches one file, goes on where an earlier attempt broke off, and takes the result only when the maker
// signed it.
#pragma once

#include <memory>
#include <mutex>

#include "bl/product_update/setup_process_wrapper.h"
#include "tuva/host/http.h"
#include "tuva/host/module_info.h"
#include "tuva/service_locator.h"
#include "tuva/windows/sync.h"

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
    ~FileDownloader();
    FileDownloader(const FileDownloader&) = delete;
    FileDownloader& operator=(const FileDownloader&) = delete;

    // The status is a DownloadStatus. A file that is there and signed is not fetched again.
    tuva::result_t Download(std::u16string_view url, std::u16string_view path, std::uint32_t& status);
    tuva::result_t DownloadHeadersOnly(std::u16string_view url, std::uint32_t& status, DownloadInfo& info);

    // Ends the download that runs, promptly.
    void CancelDownloading();
    // The same for good. Returns when it has ended.
    void Stop();

private:
    class Response;
    void DownloadToFile(std::u16string_view url, std::uint32_t& status, tuva::IIO* file, DownloadInfo& info);

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IFileTrustChecker> fileTrustChecker_;
    tuva::windows::Event requestDone_;
    std::mutex mutex_;  // guards the members below
    bool stopped_ = false;
    tuva::InterfacePtr<network_services::IHttpRequestController> request_;
};

}  // namespace bl::product_update
