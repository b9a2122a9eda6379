// Uploads archives to the vendor, one at a time.
#pragma once

#include <condition_variable>
#include <mutex>

#include "bl/http/http_client.h"
#include "report_archives.h"

namespace bl::error_reports {

// A failed upload throws `SendingReportException`. Earlier failures throw other exceptions.
class ErrorReportsUploader {
public:
    using Progress = std::function<void(std::uint64_t sent, std::uint64_t total)>;

    // `progress` is called on the thread that uploads.
    ErrorReportsUploader(tuva::ITracer* tracer, tuva::IServiceLocator& locator, tuva::string16_t hotfix,
                         Progress progress);

    // Returns false if the vendor doesn't want such reports.
    bool UploadDump(const ReportArchive& archive);
    void UploadLog(const ReportArchive& archive, std::string_view baseUrl, std::u16string_view srfNumber);
    void UploadFeedback(const ReportArchive& archive, std::string_view baseUrl);

    // Callable on any thread. Aborts the current transfer and prevents new ones.
    void Cancel();
    bool IsCancelled() const;

private:
    struct State {
        bool cancelled = false;
        std::uint64_t sent = 0, total = 0;
        std::optional<tuva::result_t> result;
    };

    std::string DownloadDumpServerConfig();
    tuva::string16_t GetDumpServerConfigUrl() const;
    tuva::string16_t MakeRemoteFileName(const ReportArchive& archive, std::u16string_view baseName) const;
    tuva::string16_t GetIdentifierText() const;
    void UploadFile(const tuva::string16_t& url, const ReportArchive& archive);

    using Completion = product_platform::HttpClient::Completion;
    using ClientProgress = product_platform::HttpClient::Progress;
    tuva::result_t Transfer(const std::function<void(Completion completion, ClientProgress progress)>& start,
                            const Progress& progress);
    template <class Change>
    void Update(Change change);

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::string16_t hotfix_;
    const Progress progress_;

    mutable std::mutex mutex_;  // guards `state_`
    std::condition_variable changed_;
    State state_;

    product_platform::HttpClient http_;  // must be the last member, because its threads change `state_`
};

}  // namespace bl::error_reports
