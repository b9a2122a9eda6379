// Writes all statistics to a file on the machine instead of sending them to the reputation network. Each line
// has the ID of a stream, a space, and the record as JSON. The user's agreements decide which streams are
// accepted.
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

// Returned by host.Get<StatisticsFile>(). Thread-safe.
class StatisticsFile final
    : public tuva::Implements<tuva::IZephSendChecker, tuva::IStatisticsSendChecker,
                              tuva::IStatisticsStreamChecker2, tuva::IStatisticsStreamFilter> {
public:
    explicit StatisticsFile(Host& host);

    // Returns the sent records, oldest first. Throws if the file can't be read.
    std::vector<std::string> Lines() const;

    // For records that are already one line of JSON. Returns 1 if the stream isn't accepted.
    tuva::result_t AppendJson(std::u16string_view streamId, std::string_view record);

    // For tests. These settings last until the service stops.
    void Refuse(std::u16string_view streamId, bool refused = true);
    void SetSendResult(tuva::result_t result);  // if this is a failure, nothing is written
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
    mutable std::mutex mutex_;  // also guards the file
    std::set<std::u16string, std::less<>> refused_;
    std::map<std::u16string, std::u16string, std::less<>> filters_;
    tuva::result_t sendResult_ = tuva::sOk;
};

}  // namespace host
