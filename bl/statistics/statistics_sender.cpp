#include "bl/statistics/statistics_sender.h"

#include "tuva/text.h"

namespace bl::statistics {

using tuva::result_t;
using tuva::trace::WriteHex32;

tuva::string16_t DefaultStreamId(tuva::SerId type) {
    return u"0x" + tuva::ToString16(static_cast<std::uint32_t>(type), {.base = 16});
}

void StatisticsSendChecker::NeedToSend(std::u16string_view streamId) {
    std::scoped_lock lock(mutex_);  // also held while asking the host: others need the result
    if (std::exchange(checked_, true)) return;

    const auto tracer = tuva::TryGet<tuva::ITracer>(*locator_);
    tuva::InterfacePtr<tuva::IStatisticsSendChecker> transport;
    if (const result_t found = tuva::GetInterfaceNoThrow(*locator_, transport); Failed(found)) {
        TUVA_TRACE(tracer.get(), 300) << "stat_check\tStruct streamId=" << streamId
                                      << "; failed to get IStatisticsSendChecker " << WriteHex32{Code(found)};
        return;
    }
    tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender;
    const result_t wanted = transport->NeedToSend(streamId, sender);
    TUVA_TRACE(tracer.get(), 800) << "stat_check\tStruct streamId=" << streamId << "; NeedToSend returned "
                                  << WriteHex32{Code(wanted)};
    if (wanted == tuva::sOk) sender_ = std::move(sender);
}

void StatisticsSendChecker::EnsureChecked(std::u16string_view streamId, tuva::SerId type) {
    if (streamId.empty()) return NeedToSend(DefaultStreamId(type));
    NeedToSend(streamId);
}

result_t StatisticsSender::SendStructure(std::u16string_view streamId, tuva::anydescrptr_t record) const {
    return tuva::Guarded(tracer_.get(), [&] {
        StatisticsSendChecker checker(*locator_);
        checker.EnsureChecked(streamId, record.descriptor->id);
        if (!checker.sender()) return tuva::eNotInitialized;

        const result_t sent = checker.sender()->Send(record);
        if (Succeeded(sent)) return tuva::sOk;
        TUVA_TRACE(tracer_.get(), 300)
            << "stat\tFailed to send streamId=" << (streamId.empty() ? u"default" : streamId)
            << " statistics via ZEPH transport";
        return sent;
    });
}

}  // namespace bl::statistics
