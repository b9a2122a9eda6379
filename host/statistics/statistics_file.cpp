#include "host/statistics/statistics_file.h"

#include "host/framework/files.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "tuva/host/json.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"

namespace host {
namespace {

using tuva::Check;
using tuva::result_t;

// A kill may have left half a line, whose sender was never told that it had worked.
std::uint64_t EndOfLastLine(tuva::IIO& file) {
    std::uint64_t end = 0;
    Check(file.GetSize(end));
    for (; end > 0; --end) {
        char last = 0;
        std::uint32_t read = 0;
        Check(file.Seek(tuva::SeekOrigin::Begin, static_cast<std::int64_t>(end - 1), nullptr));
        Check(file.Read(&last, 1, read));
        if (last == '\n') break;
    }
    return end;
}

// Its last byte makes it a line: one that isn't whole doesn't count.
void AppendLine(std::u16string_view path, std::string_view line) {
    using namespace tuva::filesystem;
    tuva::InterfacePtr<tuva::IIO> file;
    Check(File::Open(path, kRead | kWrite | kShareRead, Disposition::OpenAlways, file));
    const std::uint64_t end = EndOfLastLine(*file);
    Check(file->SetSize(end));
    Check(file->Seek(tuva::SeekOrigin::Begin, static_cast<std::int64_t>(end), nullptr));
    std::uint32_t written = 0;
    Check(file->Write(line.data(), static_cast<std::uint32_t>(line.size()), written));
    if (written != line.size()) throw tuva::ResultCodeException(tuva::eOutOfSpace);
}

}  // namespace

class StatisticsFile::Sender final : public tuva::Implements<tuva::IStatisticsStreamSender> {
public:
    Sender(StatisticsFile& file, std::u16string_view streamId) : file_(&file), streamId_(streamId) {}

    result_t Send(tuva::anydescrptr_t structure) override { return file_->Append(streamId_, structure); }

private:
    const tuva::InterfacePtr<StatisticsFile> file_;
    const std::u16string streamId_;
};

StatisticsFile::StatisticsFile(Host& host)
    : locator_(*host.locator), path_(PathIn(kDataFolder, u"statistics.txt")) {}

std::vector<std::string> StatisticsFile::Lines() const {
    std::scoped_lock lock(mutex_);
    tuva::string8_t content;
    if (const result_t loaded = LoadFile(path_, content); loaded != tuva::eFileNotFound) Check(loaded);
    const auto lines = tuva::text::Split(content, "\n");
    return {lines.begin(), lines.end() - 1};
}

void StatisticsFile::Refuse(std::u16string_view streamId, bool refused) {
    std::scoped_lock lock(mutex_);
    if (refused) {
        refused_.emplace(streamId);
    } else {
        refused_.erase(std::u16string(streamId));
    }
}

void StatisticsFile::SetSendResult(result_t result) {
    std::scoped_lock lock(mutex_);
    sendResult_ = result;
}

void StatisticsFile::SetFilter(std::u16string_view streamId, std::u16string_view filter) {
    std::scoped_lock lock(mutex_);
    filters_[std::u16string(streamId)] = filter;
}

result_t StatisticsFile::GetFilter(std::u16string_view streamId, tuva::string16_t& filter) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(mutex_);
        const auto found = filters_.find(streamId);
        if (found == filters_.end()) return tuva::eNotFound;
        filter = found->second;
        return tuva::sOk;
    });
}

result_t StatisticsFile::GetSender(std::u16string_view streamId, IZephAdditionalInfoProvider*,
                                   tuva::InterfacePtr<tuva::IStatisticsStreamSender>& sender) {
    sender.reset();
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(mutex_);
        if (refused_.contains(streamId)) return tuva::sFalse;
        sender = tuva::Make<Sender>(*this, streamId);
        return tuva::sOk;
    });
}

result_t StatisticsFile::Append(std::u16string_view streamId, tuva::anydescrptr_t structure) {
    return tuva::Guarded(tuva::ModuleTracer(),
                         [&] { return AppendJson(streamId, tuva::WriteObjectAsJson(locator_, structure)); });
}

result_t StatisticsFile::AppendJson(std::u16string_view streamId, std::string_view record) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const tuva::string8_t line = tuva::text::Utf16ToUtf8(streamId) + " " + tuva::string8_t(record) + "\n";
        std::scoped_lock lock(mutex_);
        if (Succeeded(sendResult_)) AppendLine(path_, line);
        return sendResult_;
    });
}

}  // namespace host
