/*
 * Stores the usage events of each feature and sends them to the server in packets. Append numbers
 * an event and stores it. ResendOldData, SendByTimeout and SendDataByChangeLicense walk the stored
 * features through ForEachFeature and pass each to SendAll or SendByPartial, which load the
 * events, hand them to SendRecord and remove what was sent. One mutex covers the sending switch,
 * the license, the numbering and the stored events from loading to removal. Nothing is sent before
 * SetEnabled(true).
 */
#include "feature_usage_data_helper.h"

#include <charconv>

#include "bl/core/custom_build_info.h"
#include "feature_usage_records.h"
#include "tuva/host/environment.h"
#include "tuva/host/storage.h"
#include "tuva/text.h"
#include "tuva/wildcard.h"
#include "tuva/windows/environment.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string8_t;
using tuva::trace::WriteHex32;

// Settings in a feature's stored record are found by these exact texts, so a renamed constant no
// longer matches what earlier runs stored.
constexpr char kSendByPartial[] = "SendByPartial";
constexpr char kSendByTimeout[] = "SendByTimeout";
constexpr char kSkipSendByStartup[] = "SkipSendByStartup";

// Accepts only a whole decimal number that fits 32 bits. "1000" gives 1000, while "12x" leaves an
// unread rest, "-1" has no digit at the start and "4294967296" overflows, so these give nullopt.
std::optional<std::uint32_t> ParseNumber(std::string_view text) {
    std::uint32_t number = 0;
    const auto [rest, error] = std::from_chars(text.begin(), text.end(), number);
    return error == std::errc() && rest == text.end() ? std::optional(number) : std::nullopt;
}

// The storage reports failures by false or by exceptions.
template <class Call>
bool Worked(tuva::ITracer* tracer, Call call) {
    return tuva::Guarded(tracer, [&] { return call() ? tuva::sOk : tuva::sFalse; }) == tuva::sOk;
}

}  // namespace

// A new helper records but doesn't send: enabled_ is false, so SendAll returns eNotReady while
// Append already stores events.
FeatureUsageDataHelper::FeatureUsageDataHelper(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
    : locator_(&locator),
      tracer_(tracer),
      storage_(tuva::Get<IFeatureUsageStatisticsStorage>(locator)),
      permission_(tuva::Get<licensing::agreements::IFeatureAllowedChecker>(locator)),
      sender_(locator) {}

bool FeatureUsageDataHelper::IsAllowed(std::string_view feature) const {
    const std::uint32_t kind = GetStatisticsKind(feature).id;
    // Anything but sOk, including a failure code of the checker, counts as a refusal.
    if (permission_->IsFeatureAllowed(kind) == tuva::sOk) return true;
    TUVA_TRACE(tracer(), 700) << "FeatureUsageStatistics with name \"" << feature
                              << "\" (iid:" << WriteHex32{kind}
                              << ") is not allowed by AgreementsManager (probably you shall accept marketing "
                                 "too). TrackingId will not be appended now";
    return false;
}

// --- Recording ----------------------------------------------------------------------------------------

result_t FeatureUsageDataHelper::Append(std::string_view feature, const string8_t& id,
                                        const std::function<string8_t(std::uint32_t)>& format,
                                        std::uint32_t& size) {
    // Numbering and storing share one lock, so events with the same ID are stored in the order of
    // their numbers, and none is added between the loading and the removal of a send.
    std::scoped_lock lock(mutex_);
    // The user may have refused since the caller checked, and the history may already be cleared.
    if (!IsAllowed(feature)) return tuva::sFalse;
    // A new ID starts at 0. The counter belongs to the ID, not to the feature, so features that
    // record under one ID share its numbers. A number is used up even if the storage then fails,
    // which leaves a gap.
    const string8_t text = format(sequences_[id]++);
    TUVA_TRACE(tracer(), 700) << "Add query with featureName=\"" << feature << "\" value=\"" << text << "\"";
    return storage_->AppendAction(feature, text, size);
}

void FeatureUsageDataHelper::ClearHistory() {
    // Waits for a running send, so that SendByPartial can't write unsent events back after they
    // were cleared here.
    std::scoped_lock lock(mutex_);
    tuva::vector_t<string8_t> features;
    storage_->GetActionKeys(features);
    for (const string8_t& feature : features) {
        TUVA_TRACE(tracer(), 700) << "Clear history with featureName=\"" << feature << "\"";
        Remove(feature, "Clear history");
    }
}

// Having nothing to remove isn't a failure.
void FeatureUsageDataHelper::Remove(std::string_view feature, const char* caller) {
    if (Succeeded(tuva::Guarded(tracer(), [&] { storage_->RemoveActions(feature); }))) return;
    TUVA_TRACE(tracer(), 300) << caller << ": error by removing statistics from persistent storage, name=\""
                              << feature << "\"";
}

// --- Sending ------------------------------------------------------------------------------------------

void FeatureUsageDataHelper::SetEnabled(bool enabled) {
    TUVA_TRACE(tracer(), 700) << (enabled ? "Enable" : "Disable");
    // Disabling waits for a running send. Once SetEnabled(false) has returned, SendAll and
    // SendByPartial stop at IsReady.
    std::scoped_lock lock(mutex_);
    enabled_ = enabled;
}

bool FeatureUsageDataHelper::IsReady(const char* caller) const {
    if (!enabled_) TUVA_TRACE(tracer(), 700) << caller << "Is not ready statistics module";
    return enabled_;
}

result_t FeatureUsageDataHelper::SendAll(std::string_view feature) {
    std::scoped_lock lock(mutex_);
    if (!IsReady("SendAll: ")) return tuva::eNotReady;
    FeatureUsageStatisticsActions stored;
    if (!storage_->LoadActions(feature, stored) || stored.actions.empty()) {
        TUVA_TRACE(tracer(), 300) << "SendAll: feature is missed, featureName=\"" << feature << "\"";
        return tuva::sFalse;
    }
    // One packet takes all the events, whatever their size. If SendRecord throws, Remove isn't
    // reached either, and the events stay stored for a later attempt.
    const result_t result = SendRecord(feature, stored.actions);
    if (Failed(result)) {
        TUVA_TRACE(tracer(), 300) << "SendAll: error on send of statistics, result=\""
                                  << WriteHex32{Code(result)} << "\"";
        return result;
    }
    Remove(feature, "SendAll");
    return result;
}

void FeatureUsageDataHelper::SendByPartial(std::string_view feature, std::uint32_t limit,
                                           std::uint32_t size) {
    // Decides by the caller's size, before locking or loading anything. With a limit of 32768,
    // 10000 bytes stay stored, while exactly 32768 are sent.
    if (limit > size) {
        TUVA_TRACE(tracer(), 700) << "SendByPartial: Is not need send statistics";
        return;
    }
    std::scoped_lock lock(mutex_);
    if (!IsReady("SendByPartial: ")) return;
    FeatureUsageStatisticsActions stored;
    auto& events = stored.actions;
    // From here on, size is the length just loaded, as events may have been added since the caller
    // read its value.
    if (!storage_->LoadActionsWithLength(feature, stored, size) || events.empty()) {
        TUVA_TRACE(tracer(), 300) << "SendByPartial: feature is missed, featureName=\"" << feature << "\"";
        return;
    }
    TUVA_TRACE(tracer(), 700) << "SendByPartial: Readed from base " << size << " bytes on " << events.size()
                              << " items";

    const std::size_t sent = SendChunks(feature, events, limit);
    if (sent == events.size()) return Remove(feature, "SendByPartial");
    if (sent == 0) return;
    // Chunks are sent from the front, so the sent events are a prefix. If 2 of 5 were sent, the
    // last 3 are written back, under the same lock as the loading, so that no event added
    // meanwhile is overwritten.
    events.erase(events.begin(), events.begin() + static_cast<std::ptrdiff_t>(sent));
    if (Worked(tracer(), [&] { return storage_->SaveActions(stored, size); })) return;
    TUVA_TRACE(tracer(), 300) << "SendByPartial: error by rewriting statistics on persistent storage, name=\""
                              << feature << "\"";
}

// Returns the number of events sent. A chunk ends with the event that exceeds the limit.
std::size_t FeatureUsageDataHelper::SendChunks(std::string_view feature, Events events, std::uint32_t limit) {
    std::size_t sent = 0;
    while (sent < events.size()) {
        std::size_t end = sent;
        // bytes starts at 0, so a chunk gets at least one event and the outer loop advances, even
        // if that event alone exceeds the limit. With a limit of 100 and events of 60, 50 and 30
        // bytes, the first chunk takes two, as 60 is within the limit and 110 isn't. The second
        // holds the 30.
        for (std::size_t bytes = 0; end < events.size() && bytes <= limit;) bytes += events[end++].size();
        // Guarded turns an exception into a result. Otherwise the count of sent events would be
        // lost, and the chunks already delivered would stay stored and be sent again.
        const result_t result =
            tuva::Guarded(tracer(), [&] { return SendRecord(feature, events.subspan(sent, end - sent)); });
        if (Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "SendByPartial: error on send of statistics, result=\""
                                      << WriteHex32{Code(result)} << "\"";
            break;
        }
        sent = end;
        TUVA_TRACE(tracer(), 700) << "SendByPartial: sended " << sent << " of " << events.size()
                                  << " items with featureName=" << feature;
    }
    return sent;
}

// --- All features -------------------------------------------------------------------------------------

void FeatureUsageDataHelper::ResendOldData() {
    // The skip setting wins over the chunk setting. A feature with a chunk limit keeps its events
    // stored if they are smaller than the limit; one without is sent whole.
    ForEachFeature([&](std::string_view feature, std::uint32_t size) {
        if (GetSetting(feature, kSkipSendByStartup, "Not need skip send statistics") == "1") {
            TUVA_TRACE(tracer(), 700) << "ResendOldData: ckip send of statistics, name=\"" << feature << "\"";
        } else if (const auto limit = GetChunkLimit(feature)) {
            TUVA_TRACE(tracer(), 700)
                << "ResendOldData: send by partial statistics, name=\"" << feature << "\"";
            SendByPartial(feature, *limit, size);
        } else {
            const result_t result = SendAll(feature);
            TUVA_TRACE(tracer(), 700) << "ResendOldData: send with rc=\"" << WriteHex32{Code(result)} << "\"";
        }
    });
}

void FeatureUsageDataHelper::SendByTimeout() {
    ForEachFeature([&](std::string_view feature, std::uint32_t size) {
        if (!GetSetting(feature, kSendByTimeout, "Not need send by timeout statistics")) return;
        if (const auto limit = GetChunkLimit(feature)) {
            TUVA_TRACE(tracer(), 700)
                << "SendByTimeout: send by partial statistics, name=\"" << feature << "\"";
            SendByPartial(feature, *limit, size);
        }
        const result_t result = SendAll(feature);
        TUVA_TRACE(tracer(), 700) << "SendByTimeout: send with rc=\"" << WriteHex32{Code(result)} << "\"";
    });
}

void FeatureUsageDataHelper::SendDataByChangeLicense(const tuva::Guid& license) {
    {
        // The block releases the lock before ForEachFeature, which takes it again. The license is
        // set first so that the packets below carry it, and it stays for later sends.
        std::scoped_lock lock(mutex_);
        license_ = license;
    }
    ForEachFeature([&](std::string_view feature, std::uint32_t) {
        const result_t result = SendAll(feature);
        TUVA_TRACE(tracer(), 700) << "SendDataByChangeLicense: send with rc=\"" << WriteHex32{Code(result)}
                                  << "\"";
    });
}

void FeatureUsageDataHelper::ForEachFeature(
    const std::function<void(std::string_view, std::uint32_t)>& send) {
    tuva::vector_t<string8_t> features;
    // The lock lives only until the end of this if statement. It must be free in the loop, because
    // send leads to SendAll or SendByPartial, which lock the mutex themselves. While sending is
    // disabled, the list stays empty.
    if (std::scoped_lock lock(mutex_); IsReady("")) storage_->GetActionKeys(features);
    for (const string8_t& feature : features) {
        std::ignore = tuva::Guarded(tracer(), [&] {
            // The storage keeps a feature's name after its events are removed.
            if (const std::uint32_t size = storage_->GetActionsLength(feature)) send(feature, size);
        });
    }
}

// --- Settings -----------------------------------------------------------------------------------------

void FeatureUsageDataHelper::SendInChunksAndDaily(std::string_view feature) {
    // The settings are stored, so they also apply to later runs. Each call sets the limit back to
    // 32768.
    tuva::Check(storage_->SetSetting(feature, {kSendByPartial, tuva::ToString(kChunkSize)}));
    tuva::Check(storage_->SetSetting(feature, {kSendByTimeout, "86400"}));
}

std::optional<string8_t> FeatureUsageDataHelper::GetSetting(std::string_view feature, std::string_view name,
                                                            const char* whenUnreadable) {
    FeatureUsageStatisticsSettings stored;
    // Traces only if the record can't be loaded. A record that lacks the setting gives nullopt
    // silently.
    if (!Worked(tracer(), [&] { return storage_->LoadSettings(feature, stored); })) {
        TUVA_TRACE(tracer(), 700) << whenUnreadable << ", name=\"" << feature << "\"";
        return std::nullopt;
    }
    const auto found = std::ranges::find(stored.settings, name, &FeatureUsageSettingsItem::Name);
    return found == stored.settings.end() ? std::nullopt : std::optional(found->Value);
}

std::optional<std::uint32_t> FeatureUsageDataHelper::GetChunkLimit(std::string_view feature) {
    const auto text = GetSetting(feature, kSendByPartial, "Not need send by partial statistics");
    if (!text) return std::nullopt;
    // The setting's presence alone turns chunks on. "1000" gives a limit of 1000, while "0" and
    // "abc" give kChunkSize, so the result is never 0.
    const std::uint32_t limit = ParseNumber(*text).value_or(0);
    return limit != 0 ? limit : kChunkSize;
}

// --- Packets ------------------------------------------------------------------------------------------

// Events that the server's filter excludes, or that the user has refused since, count as sent.
result_t FeatureUsageDataHelper::SendRecord(std::string_view feature, Events events) {
    // sOk makes SendAll and SendByPartial remove the events, so those of a refused feature don't
    // stay in the storage.
    if (!IsAllowed(feature)) return tuva::sOk;
    const std::u16string_view streamId = GetStatisticsKind(feature).streamId;
    if (IsBlocked(feature, streamId)) {
        TUVA_TRACE(tracer(), 700) << "Feature '" << feature
                                  << "' statistics sending blocked by streamId=" << streamId;
        return tuva::sOk;
    }
    // license_ is read without locking here, because the callers already hold the mutex.
    return sender_.Send(streamId, packet::FeatureUsageStatistics{.feature = string8_t(feature),
                                                                 .eventsJson = JoinEvents(events),
                                                                 .zivaId = GetZivaId(),
                                                                 .licenseID = license_,
                                                                 .appId = GetApplicationId()});
}

bool FeatureUsageDataHelper::IsBlocked(std::string_view feature, std::u16string_view streamId) const {
    tuva::InterfacePtr<tuva::IStatisticsStreamFilter> filters;
    tuva::Check(tuva::GetInterfaceNoThrow(*locator_, filters));
    tuva::string16_t filter;
    if (Failed(filters->GetFilter(streamId, filter))) return false;
    TUVA_TRACE(tracer(), 800) << "Features by streamId=" << streamId << "; filter: " << filter;
    const auto name = tuva::text::Cast<tuva::string16_t>(feature);
    // The filter is a list of masks separated by semicolons, and one match is enough: u"A;B" is
    // tried as A, then as B.
    return std::ranges::any_of(tuva::text::Split(filter, u";"),
                               [&](std::u16string_view mask) { return tuva::WildcardMatch(name, mask); });
}

// Inserts the events as stored. Parses each only to ensure that the result is JSON.
string8_t FeatureUsageDataHelper::JoinEvents(Events events) const {
    const auto parser = tuva::Get<tuva::IJsonStorageFactory2>(*locator_);
    string8_t json = R"({"Context":{)";
    // The index counts within this packet, so the keys start at "0000" again in each chunk.
    for (std::size_t i = 0; i < events.size(); ++i) {
        tuva::InterfacePtr<tuva::IStorage> parsed;
        tuva::Check(parser->OpenJsonStorage(tuva::CreateIOFromCopy(events[i]).get(), true, parsed));
        json += i == 0 ? "\"" : ",\"";
        tuva::Append(json, i, {.width = 4, .fill = '0'});
        json.append("\":").append(events[i]);
    }
    json += "}}";
    TUVA_TRACE(tracer(), 700) << "Serialized json as " << json;
    return json;
}

std::uint32_t FeatureUsageDataHelper::GetZivaId() const {
    // Without a plain number in the variable, the packet carries 0 instead of failing.
    const auto id = ParseNumber(
        tuva::GetEnvironmentString(tuva::TryGet<tuva::IEnvironment>(*locator_).get(), "%ZivaId%"));
    if (!id) TUVA_TRACE(tracer(), 500) << "Can't receive ziva id from environment";
    return id.value_or(0);
}

std::uint32_t FeatureUsageDataHelper::GetApplicationId() const {
    tuva::InterfacePtr<ICustomBuildInfoProvider> customBuildInfoProvider;
    tuva::Check(tuva::GetInterfaceNoThrow(*locator_, customBuildInfoProvider));
    std::uint32_t realAppId = 0;
    if (Succeeded(TUVA_TRY(tracer(), customBuildInfoProvider->GetApplicationId(realAppId)))) return realAppId;
    TUVA_TRACE(tracer(), 300) << "failed to get product id";
    return 0;
}

}  // namespace bl::statistics
