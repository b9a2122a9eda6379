#include "bl/statistics/error_watch_cache.h"

#include "bl/statistics/statistics_sender.h"
#include "tuva/text.h"

namespace bl::statistics {
namespace {

using tuva::ModuleTracer;
using tuva::result_t;

constexpr char16_t kErrorStream[] = u"ErrorWatch";
constexpr char16_t kHangStream[] = u"ErrorWatch_TfuHangReason";
constexpr std::uint32_t kHangErrorType = 10;

// Unlike the usual check, treats 1 as a failure.
bool IsZero(result_t result, const char* expression,
            std::source_location where = std::source_location::current()) {
    if (result == tuva::sOk) return true;
    TUVA_TRACE(ModuleTracer(), 300) << where.file_name() << ":" << where.line() << "(" << expression
                                    << "),((tuva::sOk) == _result) failed: result = " << result;
    return false;
}

template <tuva::Serializable T>
result_t Send(tuva::IStatisticsStreamSender& sender, const T& record) {
    return sender.Send({&record, &tuva::DescriptorOf<T>()});
}

}  // namespace

result_t ErrorWatchCache::SendProductError(const std::function<void(ProductErrorInfo&)>& fill) {
    return tuva::Guarded(ModuleTracer(), [&] {
        Sender sender;
        if (CheckStream(kErrorStream, sender) != tuva::sOk) return tuva::eNotSupported;
        ProductErrorInfo record;
        record.common_info = GetCommonInfo();
        fill(record);
        return Store(record) || Failed(Send(*sender, record)) ? tuva::eUnspecifiedError : tuva::sOk;
    });
}

result_t ErrorWatchCache::SendProductDump(const DumpInfo& dump) {
    return tuva::Guarded(ModuleTracer(), [&] {
        Sender sender;
        if (CheckStream(DefaultStreamId(ProductDumpInfo::kSerId), sender) != tuva::sOk)
            return tuva::eNotSupported;
        const ProductDumpInfo record{.common_info = GetCommonInfo(), .dump_info = dump};
        return Failed(Send(*sender, record)) ? tuva::eUnspecifiedError : tuva::sOk;
    });
}

result_t ErrorWatchCache::SendUrlChange(const UserUrlChange& change) {
    TUVA_TRACE(ModuleTracer(), 700) << "Try send url change stat: url: " << change.url
                                    << ", edit: " << change.editAction << ", action: " << change.urlAction
                                    << ", in bases: " << change.inBases;
    return tuva::Guarded(ModuleTracer(), [&] {
        Sender sender;
        const result_t wanted = CheckStream(DefaultStreamId(UserUrlChange::kSerId), sender);
        return IsZero(wanted, "NeedToSend(sender)") ? Send(*sender, change) : wanted;
    });
}

void ErrorWatchCache::Flush() {
    std::vector<ProductErrorInfo> records;
    {
        std::scoped_lock lock(mutex_);
        closed_ = true;
        records.swap(cache_);
    }
    if (records.empty()) return;
    TUVA_TRACE(ModuleTracer(), 700) << "Going to send " << records.size() << " Error Watch statistic items";
    for (ProductErrorInfo& record : records)
        std::ignore = tuva::Guarded(ModuleTracer(), [&] { SendCached(record); });
}

result_t ErrorWatchCache::CheckStream(std::u16string_view streamId, Sender& sender) const {
    tuva::InterfacePtr<tuva::IStatisticsSendChecker> checker;
    result_t rc = tuva::GetInterfaceNoThrow(*locator_, checker);
    if (Succeeded(rc)) rc = checker->NeedToSend(streamId, sender);
    IsZero(rc, "rc");
    return rc;
}

CommonInfo ErrorWatchCache::GetCommonInfo() const {
    std::ignore = productInfo_.UpdateDynamicData();
    const StatisticsProductInfo::Data product = productInfo_.Get();
    return {.os_version = tuva::text::Utf16ToUtf8(product.osVersion),
            .os_sp = tuva::text::Utf16ToUtf8(product.servicePack),
            .product_localization = product.localization,
            .machine_id = {product.machineId.begin(), product.machineId.end()},
            .date_time = tuva::DateTime::Now()};
}

// Returns false if the caller must send the record.
bool ErrorWatchCache::Store(const ProductErrorInfo& record) {
    {
        std::scoped_lock lock(mutex_);
        TUVA_TRACE(ModuleTracer(), 700) << "Try store Error Watch statistic item in cache";
        if (closed_) return false;
        if (cache_.size() < kLimit) return cache_.push_back(record), true;
        TUVA_TRACE(ModuleTracer(), 700)
            << "Cache limit is reached but sending is not enabled yet, send Error Watch statistic as-is";
        closed_ = true;
    }
    Flush();
    return false;
}

void ErrorWatchCache::SendCached(ProductErrorInfo& record) const {
    Sender sender;
    if (CheckStream(record.error_info.error_type == kHangErrorType ? kHangStream : kErrorStream, sender) !=
        tuva::sOk) {
        TUVA_TRACE(ModuleTracer(), 700) << "Cached statistics item send skipped according to Zeph decision";
        return;
    }
    record.common_info = GetCommonInfo();
    const result_t sent = Send(*sender, record);
    TUVA_TRACE(ModuleTracer(), 700) << "Sent cached statistics via ZEPH transport with result "
                                    << tuva::trace::WriteHex32{Code(sent)};
}

}  // namespace bl::statistics
