#include "bl/core/logic.h"
#include "bl/ipm/news.h"
#include "bl/ipm/user_preferences.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using tuva::DateTime;
using tuva::result_t;

// Limits the server's number to 10,000 years, and the result to valid times.
DateTime InHours(std::int32_t hours) {
    constexpr std::int32_t kForAges = 10'000 * 365 * 24;
    constexpr std::int64_t kTicksPerHour = 36'000'000'000;
    const auto now = static_cast<std::int64_t>(DateTime::Now().ticks());
    const std::int64_t then = now + std::clamp(hours, -kForAges, kForAges) * kTicksPerHour;
    return DateTime(static_cast<std::uint64_t>(std::max<std::int64_t>(then, 0)));
}

class IpmRepeatableContentMarker final
    : public Logic<IpmRepeatableContentMarker, ManagedByHost, Requires<IIpmUserPreferencesPersistentStorage>,
                   Publishes<IIpmRepeatableContentMarker>> {
public:
    static constexpr tuva::ClassId kClassId{0x40737162};
    static constexpr char kName[] = "IpmRepeatableContentMarker";
    using Logic::Logic;

    result_t MarkNeverShowAgain(std::string_view contentId, std::string_view userSid) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700)
                << "Content with id '" << contentId << "' will be never show again for user " << userSid;
            return PreferencesOf(userSid)->MarkAsNeverShowAgain(contentId);
        });
    }

    result_t MarkItemAsRead(const GenericNewsItem& item, std::string_view userSid,
                            DateTime& nextReadTime) override {
        return Guarded([&] {
            const auto preferences = PreferencesOf(userSid);
            TUVA_TRACE(tracer(), 700)
                << "MarkItemAsRead for user " << userSid << " item contentId: " << item.contentId;
            DateTime next = DateTime::Invalid();
            if (item.repeatPeriod != 0 && item.repeatCount != 0) {
                std::uint32_t current = 0;
                std::ignore = preferences->GetReadRepeatCount(item.contentId, current);
                if (current < item.repeatCount) next = InHours(item.repeatPeriod);
                TUVA_TRACE(tracer(), 700)
                    << "Repeat period " << item.repeatPeriod << ", repeat count " << item.repeatCount
                    << ", current repeat " << current << ", next read time " << next;
            }
            const result_t marked =
                TUVA_TRY(tracer(), preferences->MarkIpmContentAsReadUntil(item.contentId, next));
            if (Succeeded(marked)) nextReadTime = next;
            return marked;
        });
    }

private:
    tuva::InterfacePtr<IIpmUserPreferences> PreferencesOf(std::string_view userSid) {
        tuva::InterfacePtr<IIpmUserPreferences> preferences;
        tuva::Check(Get<IIpmUserPreferencesPersistentStorage>().GetUserPreferences(userSid, preferences));
        return preferences;
    }
};

}  // namespace

extern const LogicRegistryRecord kRepeatableContentMarker =
    LogicRegistryRecord::Of<IpmRepeatableContentMarker>();

}  // namespace bl::ipm
