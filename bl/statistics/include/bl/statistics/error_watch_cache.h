// Sends reports of errors, dumps and edited addresses. Those of errors wait in memory until sending begins.
#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "bl/statistics/reports.h"
#include "bl/statistics/statistics_product_info.h"
#include "bl/statistics/statistics_sender.h"

namespace bl::statistics {

// Any thread; nothing is sent under its lock.
class ErrorWatchCache {
public:
    static constexpr std::size_t kLimit = 1000;  // one more, and sending begins by itself

    ErrorWatchCache(tuva::IServiceLocator& locator, StatisticsProductInfo& productInfo)
        : locator_(&locator), productInfo_(productInfo) {}

    // 0x80000042: the stream is not wanted. 0x8000004B: not sent, also when it only waits.
    tuva::result_t SendProductError(const std::function<void(ProductErrorInfo&)>& fill);
    tuva::result_t SendProductDump(const DumpInfo& dump);
    // What the host answers: 1 when the stream is not wanted.
    tuva::result_t SendUrlChange(const UserUrlChange& change);

    // A record of any other type; 0 also when its stream is not wanted.
    template <tuva::Serializable Record>
    tuva::result_t SendIfWanted(const Record& record) const {
        Sender sender;
        if (CheckStream(DefaultStreamId(Record::kSerId), sender) != tuva::sOk) return tuva::sOk;
        return sender->Send({&record, &tuva::DescriptorOf<Record>()});
    }

    // Sends what waits. Nothing waits from now on.
    void Flush();

private:
    // 0: the stream is wanted. Any other answer is traced.
    using Sender = tuva::InterfacePtr<tuva::IStatisticsStreamSender>;
    tuva::result_t CheckStream(std::u16string_view streamId, Sender& sender) const;
    CommonInfo GetCommonInfo() const;
    bool Store(const ProductErrorInfo& record);
    void SendCached(ProductErrorInfo& record) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    StatisticsProductInfo& productInfo_;

    std::mutex mutex_;  // guards the rest
    bool closed_ = false;
    std::vector<ProductErrorInfo> cache_;
};

}  // namespace bl::statistics
