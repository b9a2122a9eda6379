// Sends the vendor statistics about the steps of updates and about stalled ones, but not in the OEM scenario.
#pragma once

#include <functional>
#include <mutex>

#include "bl/statistics/error_info_sender.h"
#include "blocking_conditions.h"
#include "tuva/guid.h"
#include "update_schedules.h"
#include "version_content.h"

namespace bl::product_update {

// The numbers are sent as the event type, so existing ones must keep their meaning.
enum class UpdateStep : std::uint32_t {
    Announced = 1,
    InstallationStarted = 2,
    PutOff = 3,
    Succeeded = 4,
    Failed = 5,
};

struct UpdateReport {
    // The default is 0, which is none of the steps, so the caller has to set it.
    UpdateStep step{};
    std::uint32_t errorCategory = 0;
    std::uint32_t errorCode = 0;
    // Sent as it is. Unlike the campaign ID, it has no fallback to the stored announcement.
    std::uint32_t applicationIdTo = 0;
    tuva::string16_t campaignId;  // empty: that of the current announcement
};

// The record of one step. Describe fills it just before sending, and the same object is used for
// the trace and for the sender.
struct ProductUpdateEvent {
    std::uint32_t eventType = 0, errorCategory = 0;
    tuva::string8_t machineId;
    std::uint8_t newProductId = 0;
    tuva::string8_t newProductFullVersion;
    std::uint32_t zivaId = 0;
    tuva::string8_t localization, localizationCustomization;
    tuva::string16_t partnerName;
    std::uint32_t osType = 0;
    std::uint32_t osMajorVer = 0, osMinorVer = 0, osBuildNumber = 0, osServicePackNumber = 0, osEdition = 0;
    std::uint32_t osProductType = 0;
    std::uint32_t osBits = 0;
    tuva::string16_t osAdditionalInfo;
    std::uint32_t applicationId = 0, pcType = 0;
    tuva::string8_t bringAFriendId;
    std::uint32_t applicationIdTo = 0, osEditionEx = 0;
    tuva::Guid TFUCampaignID{};
    std::uint32_t errorCode = 0;
    // Names the fields in the order of their declaration. A new field has to be added here too, or
    // the record's description won't include it.
    TUVA_RECORD(ProductUpdateEvent, 0x701E6B9A, eventType, errorCategory, machineId, newProductId,
                newProductFullVersion, zivaId, localization, localizationCustomization, partnerName, osType,
                osMajorVer, osMinorVer, osBuildNumber, osServicePackNumber, osEdition, osProductType, osBits,
                osAdditionalInfo, applicationId, pcType, bringAFriendId, applicationIdTo, osEditionEx,
                TFUCampaignID, errorCode)
};

// Thread-safe.
class UpdateStatistics {
public:
    // Keeps references, so the arguments must outlive this object. Nothing is sent or scheduled
    // until one of the methods below is called.
    UpdateStatistics(UpdateValues& values, const StoredContent& content, const BlockingConditionSet& blocking,
                     UpdateSchedules& schedules, statistics::IErrorInfoStatisticsSender& errors,
                     tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : values_(values),
          content_(content),
          blocking_(blocking),
          schedules_(schedules),
          errors_(errors),
          locator_(locator),
          tracer_(tracer) {}

    // --- Steps: sent after `CompleteStartup`, when the host accepts them. `force` doesn't wait for the host,
    // which may then drop them.
    void Send(UpdateReport report);
    void SendLaunchedOnNewVersion();
    void SendDeferred(bool force = false);
    // Call it once the other components can be used. It opens the queue for good and also reports
    // an operation that failed during an earlier update.
    void CompleteStartup();

    // --- Stalled updates: usually sent before state changes and daily, but only once for a final state
    void SendCurrentState();

private:
    // A record that waits, as a call that will build and send it.
    struct Deferred {
        // A view, not a copy: pass a literal or another text that outlives the queue. It appears
        // only in traces.
        std::string_view name;
        std::function<void()> send;
    };

    // Only appends to the queue. The caller decides whether to follow with SendDeferred.
    void Defer(std::string_view name, std::function<void()> send);
    // Asks the host, so it must be called without the lock.
    bool IsWanted() const;
    void SendRecord(const UpdateReport& report) const;
    ProductUpdateEvent Describe(const UpdateReport& report) const;
    void TraceRecord(const ProductUpdateEvent& event) const;
    // Bypasses the queue and sends at once. The result lets SendCurrentState decide whether to
    // remember the state.
    tuva::result_t SendState(ProductUpdateState state, std::string_view blockedBy) const;
    void SendFailedOperation();

    UpdateValues& values_;
    const StoredContent& content_;
    const BlockingConditionSet& blocking_;
    UpdateSchedules& schedules_;
    statistics::IErrorInfoStatisticsSender& errors_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;

    std::mutex mutex_;  // guards the rest
    // Goes from false to true in CompleteStartup and never back.
    bool started_ = false;
    // Oldest first. It is held in memory only, so records that are still waiting when the process
    // ends are lost.
    std::vector<Deferred> deferred_;
};

}  // namespace bl::product_update
