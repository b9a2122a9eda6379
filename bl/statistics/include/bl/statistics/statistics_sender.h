// Sends records through the host if it wants their streams.
#pragma once

#include <mutex>

#include "tuva/host/statistics.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

// Returns the default stream of a record type: "0xae69ae6", without leading zeros.
tuva::string16_t DefaultStreamId(tuva::SerId type);

// Asks the host only once, whatever the answer. Thread-safe: later callers wait for that answer.
class StatisticsSendChecker {
public:
    explicit StatisticsSendChecker(tuva::IServiceLocator& locator) : locator_(&locator) {}

    void NeedToSend(std::u16string_view streamId);
    // The same; an empty ID selects the default stream of this type.
    void EnsureChecked(std::u16string_view streamId, tuva::SerId type);

    // Returns null before the check, and if the stream isn't wanted.
    tuva::IStatisticsStreamSender* sender() const { return sender_.get(); }

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    std::mutex mutex_;  // guards the rest until the check is done
    bool checked_ = false;
    tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender_;
};

// Asks the host for every record. Returns 0x8000006B if the stream isn't wanted.
class StatisticsSender {
public:
    explicit StatisticsSender(tuva::IServiceLocator& locator)
        : locator_(&locator), tracer_(tuva::Get<tuva::ITracer>(locator)) {}

    template <tuva::Serializable T>
    tuva::result_t Send(std::u16string_view streamId, const T& record) const {
        return SendStructure(streamId, {&record, &tuva::DescriptorOf<T>()});
    }
    template <tuva::Serializable T>
    tuva::result_t Send(const T& record) const {
        return Send({}, record);
    }

private:
    tuva::result_t SendStructure(std::u16string_view streamId, tuva::anydescrptr_t record) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace bl::statistics
