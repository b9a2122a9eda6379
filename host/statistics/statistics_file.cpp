#include "host/statistics/statistics_file.h"

#include "bl/agreements/acceptance_statistic.h"
#include "bl/agreements/feature_permission.h"
#include "host/framework/line_file.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "tuva/host/json.h"
#include "tuva/text.h"

namespace host {

using tuva::result_t;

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
    return LoadLines(path_);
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
        if (!IsWanted(streamId)) return tuva::sFalse;
        sender = tuva::Make<Sender>(*this, streamId);
        return tuva::sOk;
    });
}

result_t StatisticsFile::NeedToSend(std::u16string_view streamId) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] { return IsWanted(streamId) ? tuva::sOk : tuva::sFalse; });
}

// Checks the agreements outside the lock.
bool StatisticsFile::IsWanted(std::u16string_view streamId) const {
    using namespace licensing::agreements;
    const std::uint32_t id = tuva::StatisticsStreamId(tuva::text::Utf16ToUtf8(streamId));
    // The user's answers to agreements, even refusals, are reported without consent.
    if (id != static_cast<std::uint32_t>(AgreementAcceptanceStatistic::kSerId) &&
        tuva::Get<IFeatureAllowedChecker>(locator_)->IsFeatureAllowed(id) != tuva::sOk)
        return false;
    std::scoped_lock lock(mutex_);
    return !refused_.contains(streamId);
}

result_t StatisticsFile::Append(std::u16string_view streamId, tuva::anydescrptr_t structure) {
    return tuva::Guarded(tuva::ModuleTracer(),
                         [&] { return AppendJson(streamId, tuva::WriteObjectAsJson(locator_, structure)); });
}

result_t StatisticsFile::AppendJson(std::u16string_view streamId, std::string_view record) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        if (!IsWanted(streamId)) return tuva::sFalse;
        const tuva::string8_t line = tuva::text::Utf16ToUtf8(streamId) + " " + tuva::string8_t(record);
        std::scoped_lock lock(mutex_);
        if (Succeeded(sendResult_)) AppendLine(path_, line);
        return sendResult_;
    });
}

}  // namespace host
