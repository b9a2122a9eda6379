// Keeps the events of all features, and sends them by the rules that are stored with each.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "bl/agreements/feature_permission.h"
#include "bl/statistics/feature_usage_storage.h"
#include "bl/statistics/statistics_sender.h"
#include "tuva/guid.h"

namespace bl::statistics {

// Any thread. Its lock is held from reading events, through sending them, until they are removed: none is
// sent twice, and none that comes meanwhile is lost.
class FeatureUsageDataHelper {
public:
    static constexpr std::uint32_t kChunkSize = 32768;

    FeatureUsageDataHelper(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    tuva::IServiceLocator& locator() const { return *locator_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }
    product_platform::IFeatureUsageStatisticsStorage& storage() const { return *storage_; }

    bool IsAllowed(std::string_view feature) const;  // by the user's agreements

    // --- Recording
    const tuva::string8_t& sessionId() const { return sessionId_; }
    // Stores the text that `format` makes with the next number of this id; `size` is then that of all the
    // feature's events. 1 when it is no longer allowed.
    tuva::result_t Append(std::string_view feature, const tuva::string8_t& id,
                          const std::function<tuva::string8_t(std::uint32_t sequence)>& format,
                          std::uint32_t& size);
    void ClearHistory();  // removes the events of every feature

    // --- Sending
    void SetEnabled(bool enabled);
    void SendInChunksAndDaily(std::string_view feature);  // from now on

    tuva::result_t SendAll(std::string_view feature);
    void SendByPartial(std::string_view feature, std::uint32_t limit, std::uint32_t size);

    // For every feature that has events. A failure of one doesn't hinder the others.
    void ResendOldData();
    void SendByTimeout();
    void SendDataByChangeLicense(const tuva::Guid& license);

private:
    using Events = std::span<const tuva::string8_t>;

    void ForEachFeature(const std::function<void(std::string_view feature, std::uint32_t size)>& send);
    std::optional<tuva::string8_t> GetSetting(std::string_view feature, std::string_view name,
                                              const char* whenUnreadable);
    std::optional<std::uint32_t> GetChunkLimit(std::string_view feature);

    // Under the lock:
    bool IsReady(const char* caller) const;
    std::size_t SendChunks(std::string_view feature, Events events, std::uint32_t limit);
    tuva::result_t SendRecord(std::string_view feature, Events events);
    void Remove(std::string_view feature, const char* caller);

    bool IsBlocked(std::string_view feature, std::u16string_view streamId) const;
    tuva::string8_t JoinEvents(Events events) const;
    std::uint32_t GetZivaId() const;
    std::uint32_t GetApplicationId() const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<product_platform::IFeatureUsageStatisticsStorage> storage_;
    const tuva::InterfacePtr<licensing::agreements::IFeatureAllowedChecker> permission_;
    const StatisticsSender sender_;
    const tuva::string8_t sessionId_ = tuva::FormatGuid(tuva::NewGuid());

    std::mutex mutex_;  // guards the rest
    bool enabled_ = false;
    tuva::Guid license_{};
    std::map<tuva::string8_t, std::uint32_t> sequences_;
};

}  // namespace bl::statistics
