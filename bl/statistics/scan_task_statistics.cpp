#include "bl/statistics/scan_task_statistics.h"

#include <limits>
#include <mutex>

#include "bl/core/package.h"
#include "bl/core/service_persistent_storage.h"
#include "tuva/text.h"

namespace product_platform {
namespace {

using namespace tuva;

constexpr std::int64_t kEver = std::numeric_limits<std::int64_t>::max();

std::int64_t TimeOf(const TaskStatisticsStoreItem& item) {
    return static_cast<std::int64_t>(item.timestamp);
}

bool IsEarlier(const TaskStatisticsStoreItem& a, const TaskStatisticsStoreItem& b) {
    return TimeOf(a) != TimeOf(b) ? TimeOf(a) < TimeOf(b) : a.state < b.state;
}

class ScanTaskStatisticsStorage final : public Implements<IScanTaskStatisticsStorage> {
public:
    static constexpr ClassId kClassId{0x529AFF1C};

    explicit ScanTaskStatisticsStorage(IServiceLocator& locator)
        : sessions_(locator, "ScanTaskFeatureUsageStatistics") {}

    bool GetSessionsUpTo(std::int64_t, std::int64_t time, vector_t<Items>& sessions) override {
        vector_t<Items> found;
        ForEachUpTo(time, [&](const string8_t&, Items& items) {
            if (!items.empty()) found.push_back(std::move(items));
        });
        if (found.empty()) return false;
        sessions = std::move(found);
        return true;
    }
    bool GetAllSessions(vector_t<Items>& sessions) override { return GetSessionsUpTo(0, kEver, sessions); }

    bool AddItem(const TaskStatisticsStoreItem& item) override {
        const std::scoped_lock lock(mutex_);
        const string8_t key = ToString(item.session);
        auto record = sessions_.Load<TaskStatisticsStoreItems>(key).value_or(TaskStatisticsStoreItems());
        Items& items = record.items;
        const auto place = std::ranges::lower_bound(items, item, IsEarlier);
        if (place != items.end() && *place == item) return false;
        items.insert(place, item);
        sessions_.Save(key, record);
        return true;
    }

    bool RemoveSession(std::uint32_t session) override {
        const std::scoped_lock lock(mutex_);
        return sessions_.Remove(ToString(session), BlServicePersistentStorage::Key::Forget);
    }
    bool RemoveSessionsUpTo(std::int64_t time) override {
        bool removed = false;
        ForEachUpTo(time, [&](const string8_t& key, const Items&) {
            removed |= sessions_.Remove(key, BlServicePersistentStorage::Key::Forget);
        });
        return removed;
    }

private:
    template <class Action>
    void ForEachUpTo(std::int64_t time, Action action) {
        const std::scoped_lock lock(mutex_);
        for (const string8_t& key : sessions_.GetKeys()) {
            auto record = sessions_.Load<TaskStatisticsStoreItems>(key);
            const auto isLater = [&](const auto& item) { return TimeOf(item) > time; };
            if (record && std::ranges::none_of(record->items, isLater)) action(key, record->items);
        }
    }

    std::mutex mutex_;  // guards the rest
    BlServicePersistentStorage sessions_;
};

}  // namespace

extern const ServiceObject kScanTaskStorage = ServiceObject::Of<ScanTaskStatisticsStorage>();

}  // namespace product_platform
