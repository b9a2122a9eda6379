// Where statistics go instead of the reputation network: one file of the machine, for all senders. A line is
// the id of a stream, a blank, and the record as JSON. The user's agreements decide which streams are wanted.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "tuva/host/statistics.h"
#include "tuva/service_locator.h"

namespace host {

class Host;

// host.Get<StatisticsFile>(). Any thread.
class StatisticsFile final
    : public tuva::Implements<tuva::IZephSendChecker, tuva::IStatisticsSendChecker,
                              tuva::IStatisticsStreamChecker2, tuva::IStatisticsStreamFilter> {
public:
    explicit StatisticsFile(Host& host);

    // What was sent on this machine, the oldest first. Throws when the file can't be read.
    std::vector<std::string> Lines() const;

    // For who has its record as JSON already, in one line. 1: the stream is not wanted any more.
    tuva::result_t AppendJson(std::u16string_view streamId, std::string_view record);

    // For tests, and for this run of the service.
    void Refuse(std::u16string_view streamId, bool refused = true);
    void SetSendResult(tuva::result_t result);  // with a failure nothing is written
    void SetFilter(std::u16string_view streamId, std::u16string_view filter);

    tuva::result_t GetSender(std::u16string_view streamId, IZephAdditionalInfoProvider* additionalInfo,
                             tuva::InterfacePtr<tuva::IStatisticsStreamSender>& sender) override;
    tuva::result_t NeedToSend(std::u16string_view streamId,
                              tuva::InterfacePtr<tuva::IStatisticsStreamSender>& sender) override {
        return GetSender(streamId, nullptr, sender);
    }
    tuva::result_t NeedToSend(std::u16string_view streamId) override;
    tuva::result_t GetFilter(std::u16string_view streamId, tuva::string16_t& filter) override;

private:
    class Sender;

    bool IsWanted(std::u16string_view streamId) const;
    tuva::result_t Append(std::u16string_view streamId, tuva::anydescrptr_t structure);

    tuva::IServiceLocator& locator_;
    const tuva::string16_t path_;
    mutable std::mutex mutex_;  // guards the file too
    std::set<std::u16string, std::less<>> refused_;
    std::map<std::u16string, std::u16string, std::less<>> filters_;
    tuva::result_t sendResult_ = tuva::sOk;
};

}  // namespace host
