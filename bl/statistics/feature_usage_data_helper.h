// Stores and sends the events of all features.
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

// Thread-safe. The lock is held while events are read, sent, and removed, so that none is sent twice and no
// new one is lost.
class FeatureUsageDataHelper {
public:
    static constexpr std::uint32_t kChunkSize = 32768;

    FeatureUsageDataHelper(tuva::IServiceLocator& locator, tuva::ITracer* tracer);

    tuva::IServiceLocator& locator() const { return *locator_; }
    tuva::ITracer* tracer() const { return tracer_.get(); }
    product_platform::IFeatureUsageStatisticsStorage& storage() const { return *storage_; }

    bool IsAllowed(std::string_view feature) const;  // according to the user's agreements

    // --- Recording
    const tuva::string8_t& sessionId() const { return sessionId_; }
    // Stores the text that `format` creates with the next number for `id`. `size` receives the total size of
    // the feature's events. Returns 1 if recording is no longer allowed.
    tuva::result_t Append(std::string_view feature, const tuva::string8_t& id,
                          const std::function<tuva::string8_t(std::uint32_t sequence)>& format,
                          std::uint32_t& size);
    void ClearHistory();  // removes the events of all features

    // --- Sending
    void SetEnabled(bool enabled);
    void SendInChunksAndDaily(std::string_view feature);  // changes the feature's settings

    tuva::result_t SendAll(std::string_view feature);
    void SendByPartial(std::string_view feature, std::uint32_t limit, std::uint32_t size);

    // Process all features that have events, even if one fails.
    void ResendOldData();
    void SendByTimeout();
    void SendDataByChangeLicense(const tuva::Guid& license);

private:
    using Events = std::span<const tuva::string8_t>;

    void ForEachFeature(const std::function<void(std::string_view feature, std::uint32_t size)>& send);
    std::optional<tuva::string8_t> GetSetting(std::string_view feature, std::string_view name,
                                              const char* whenUnreadable);
    std::optional<std::uint32_t> GetChunkLimit(std::string_view feature);

    // Called with the lock held:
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
