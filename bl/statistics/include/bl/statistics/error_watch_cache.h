// Sends reports of errors, dumps, and edited URLs. Error reports are cached until sending begins.
#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "bl/statistics/reports.h"
#include "bl/statistics/statistics_product_info.h"
#include "bl/statistics/statistics_sender.h"

namespace bl::statistics {

// Thread-safe. Doesn't hold its lock while sending.
class ErrorWatchCache {
public:
    static constexpr std::size_t kLimit = 1000;  // one more report starts sending

    ErrorWatchCache(tuva::IServiceLocator& locator, StatisticsProductInfo& productInfo)
        : locator_(&locator), productInfo_(productInfo) {}

    // Return 0x80000042 if the stream isn't wanted, and 0x8000004B if the report is cached or sending fails.
    tuva::result_t SendProductError(const std::function<void(ProductErrorInfo&)>& fill);
    tuva::result_t SendProductDump(const DumpInfo& dump);
    // Returns the host's result: 1 if the stream isn't wanted.
    tuva::result_t SendUrlChange(const UserUrlChange& change);

    // Sends a record of another type. Returns 0 even if its stream isn't wanted.
    template <tuva::Serializable Record>
    tuva::result_t SendIfWanted(const Record& record) const {
        Sender sender;
        if (CheckStream(DefaultStreamId(Record::kSerId), sender) != tuva::sOk) return tuva::sOk;
        return sender->Send({&record, &tuva::DescriptorOf<Record>()});
    }

    // Sends the cached reports, and stops caching.
    void Flush();

private:
    using Sender = tuva::InterfacePtr<tuva::IStatisticsStreamSender>;
    // Returns 0 if the stream is wanted. Traces all other results.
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
