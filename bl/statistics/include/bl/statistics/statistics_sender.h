// How a record leaves the product: the host is asked whether its stream is wanted, and then takes it.
#pragma once

#include <mutex>

#include "tuva/host/statistics.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

// The stream of a record that names none: "0xae69ae6", without leading zeros.
tuva::string16_t DefaultStreamId(tuva::SerId type);

// Asks once in its life, whatever the answer is. Any thread: later callers wait for that answer.
class StatisticsSendChecker {
public:
    explicit StatisticsSendChecker(tuva::IServiceLocator& locator) : locator_(&locator) {}

    void NeedToSend(std::u16string_view streamId);
    // The same; an empty id stands for the stream of this type.
    void EnsureChecked(std::u16string_view streamId, tuva::SerId type);

    // After one of these. Null: the stream is not wanted.
    tuva::IStatisticsStreamSender* sender() const { return sender_.get(); }

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    std::mutex mutex_;  // guards the rest
    bool checked_ = false;
    tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender_;
};

// Asks anew for every record. 0x8000006B: the stream is not wanted.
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
