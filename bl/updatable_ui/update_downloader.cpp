#include "update_downloader.h"

#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "zip_extraction.h"

namespace bl::updatable_ui {

using namespace tuva::filesystem;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;

// Closes the file at the end of the transfer, although the host may keep its reference a little longer.
class UpdatableUiDownloader::TargetFile final : public tuva::Implements<tuva::IIO> {
public:
    explicit TargetFile(const string16_t& path) {
        tuva::Check(File::Open(path, kWrite, Disposition::CreateNew, file_));
    }
    void Close() { file_.reset(); }

    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        return file_->Read(buffer, size, read);
    }
    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override {
        return file_->Write(buffer, size, written);
    }
    result_t Seek(tuva::SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
        return file_->Seek(origin, offset, position);
    }
    result_t Tell(std::uint64_t& position) override { return file_->Tell(position); }
    result_t GetSize(std::uint64_t& size) override { return file_->GetSize(size); }
    result_t SetSize(std::uint64_t size) override { return file_->SetSize(size); }
    result_t Flush() override { return file_->Flush(); }

private:
    InterfacePtr<tuva::IIO> file_;
};

UpdatableUiDownloader::UpdatableUiDownloader(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                             Answers answers)
    : locator_(locator),
      tracer_(tracer),
      answers_(std::move(answers)),
      client_(locator, network_services::kAlternateHttpClient, /*verifyCertificates=*/true) {}

void UpdatableUiDownloader::Download(const string16_t& url, const string16_t& path,
                                     std::function<void(result_t)> done) {
    const auto file = tuva::Make<TargetFile>(path);
    client_.Get(
        url, file.get(),
        [file, done = std::move(done)](result_t result, auto&, auto&) {
            file->Close();
            done(result);
        },
        [](auto...) {});
}

void UpdatableUiDownloader::DownloadIndex(const UiUpdateOffer& offer) {
    offer_ = offer;
    files_.clear();
    storage_.emplace(locator_, tracer_.get(), offer.contentId);
    storage_->Create();
    TUVA_TRACE(tracer_.get(), 700) << "Downloading index file for from " << offer.indexUrl << " to "
                                   << storage_->indexFile();
    // The checksum shows whether the transfer succeeded.
    Download(offer.indexUrl, storage_->indexFile(), [this](result_t) {
        UpdateIndex index;
        const result_t result =
            tuva::Guarded(tracer_.get(), [&] { return storage_->ReadIndex(offer_.indexChecksum, index); });
        if (Succeeded(result)) {
            TUVA_TRACE(tracer_.get(), 700) << "Download index " << offer_.indexUrl << " completed";
        } else {
            TUVA_TRACE(tracer_.get(), 300) << "Failed to read index, rc " << result;
        }
        answers_.onIndex(result, offer_, index);
    });
}

void UpdatableUiDownloader::CheckRulesAndDownload(const UpdateIndex& index, const Circumstances& now) {
    AnswerFailures([&] {
        string16_t error;
        if (CheckRules(index, now, error))
            return DownloadUpdate(tuva::sOk, std::make_shared<const UpdateIndex>(index), 0);
        TUVA_TRACE(tracer_.get(), 300) << "Can't apply update by rules: " << error;
        Answer(tuva::eUnspecifiedError, error);
    });
}

// Called to start the first download, and then with the result of each. All archives use the same file, one
// after another.
void UpdatableUiDownloader::DownloadUpdate(result_t result, const std::shared_ptr<const UpdateIndex>& index,
                                           std::size_t done) {
    const auto& archives = index->updateFiles;
    if (done > 0) {
        const IndexEntry& last = archives[done - 1];
        if (Succeeded(result)) result = VerifyAndExtract(last);
        if (Failed(result)) return Answer(result, last.source);
        for (const EntryFileInfo& file : last.modules) files_.push_back(file.filename);
    }
    if (done == archives.size()) return Answer(tuva::sOk, {});

    const string16_t path = storage_->dataFile();
    const result_t deleted = DeleteFile(path);
    if (Failed(deleted) && deleted != tuva::eFileNotFound) return Answer(deleted, {});
    TUVA_TRACE(tracer_.get(), 700) << "Downloading update from " << archives[done].source << " to " << path;
    Download(archives[done].source, path, [this, index, done](result_t transferred) {
        AnswerFailures([&] { DownloadUpdate(transferred, index, done + 1); });
    });
}

result_t UpdatableUiDownloader::VerifyAndExtract(const IndexEntry& entry) const {
    const string16_t archive = storage_->dataFile(), folder = storage_->extractedFolder();
    if (!storage_->HasData(entry.checksum)) {
        TUVA_TRACE(tracer_.get(), 700) << "Data for " << entry.source << " invalid signature";
        return tuva::eInvalidSignature;
    }
    TUVA_TRACE(tracer_.get(), 700) << "Extracting update from " << archive << " to " << folder;
    if (!UnzipToFolder(tracer_.get(), archive, folder)) {
        TUVA_TRACE(tracer_.get(), 300) << "Failed to extract update from " << archive << " to " << folder;
        return tuva::eUnspecifiedError;
    }
    const result_t complete = storage_->VerifyFiles(folder, entry.modules);
    return Failed(complete) ? complete : storage_->VerifyPrograms(entry.modules);
}

// Reports exceptions as failures. Otherwise, the state would stay `Downloading` until the next start.
template <class Step>
void UpdatableUiDownloader::AnswerFailures(Step step) {
    try {
        step();
    } catch (const std::exception& error) {
        const result_t result = tuva::handle_current_exception(tracer_.get());
        string16_t text;  // without the call stack
        std::ignore = tuva::text::Utf8ToUtf16(tuva::text::Split(error.what(), "\n").front(), text);
        Answer(result == tuva::eExceptionHasNoResultCode ? tuva::eUnspecifiedError : result, text);
    }
}

void UpdatableUiDownloader::Answer(result_t result, const string16_t& text) const {
    answers_.onArchives(result, text, offer_, files_);
}

}  // namespace bl::updatable_ui
