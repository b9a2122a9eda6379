// Downloads the files of an offer, and uses each only after its checksum has matched.
#pragma once

#include "bl/http/http_client.h"
#include "index_rules.h"
#include "ui_update_storage.h"

namespace bl::updatable_ui {

struct UiUpdateOffer {
    tuva::string16_t contentId;
    tuva::string16_t indexUrl;
    tuva::string8_t indexChecksum;
    tuva::DateTime expirationDate = tuva::DateTime::Invalid();
};

// Handles one offer at a time. The callbacks run on a thread of the HTTP client, or within
// CheckRulesAndDownload.
class UpdatableUiDownloader {
public:
    struct Answers {
        std::function<void(tuva::result_t result, const UiUpdateOffer& offer, const UpdateIndex& index)>
            onIndex;
        // On failure, `text` contains the archive's address or the reason, or is empty.
        std::function<void(tuva::result_t result, const tuva::string16_t& text, const UiUpdateOffer& offer,
                           const FileNames& files)>
            onArchives;
    };

    UpdatableUiDownloader(tuva::IServiceLocator& locator, tuva::ITracer* tracer, Answers answers);

    void DownloadIndex(const UiUpdateOffer& offer);  // throws if it can't start
    void CheckRulesAndDownload(const UpdateIndex& index, const Circumstances& now);
    void Cancel() { client_.Cancel(); }

private:
    class TargetFile;

    void Download(const tuva::string16_t& url, const tuva::string16_t& path,
                  std::function<void(tuva::result_t)> done);
    void DownloadUpdate(tuva::result_t result, const std::shared_ptr<const UpdateIndex>& index,
                        std::size_t done);
    tuva::result_t VerifyAndExtract(const IndexEntry& entry) const;
    template <class Step>
    void AnswerFailures(Step step);
    void Answer(tuva::result_t result, const tuva::string16_t& text) const;

    tuva::IServiceLocator& locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const Answers answers_;

    // Changed only while no transfer is running.
    UiUpdateOffer offer_;
    std::optional<UiUpdateStorage> storage_;
    FileNames files_;  // from the archives so far

    product_platform::HttpClient client_;  // last member, because its destructor ends the callbacks
};

}  // namespace bl::updatable_ui
