/*
 * Keeps three kinds of records in the service's persistent storage: the events of each feature,
 * its settings, and counters of views. Events and settings are found by feature name, views by
 * their ID. A change loads a whole record, alters it in memory and saves it back under one mutex,
 * so that simultaneous changes don't overwrite each other. Reported lengths are the bytes of the
 * event texts, which callers compare with their sending limits.
 */
#include "bl/statistics/feature_usage_storage.h"

#include <mutex>

#include "bl/core/package.h"
#include "bl/core/service_persistent_storage.h"

namespace product_platform {
namespace {

using namespace tuva;

// Counts only the event texts, not the keys and braces added for sending: texts of 60 and 50 bytes
// give 110.
std::uint32_t LengthOf(const FeatureUsageStatisticsActions& record) {
    std::size_t length = 0;
    for (const string8_t& action : record.actions) length += action.size();
    return static_cast<std::uint32_t>(length);
}

class FeatureUsageStatisticsStorage final : public Implements<IFeatureUsageStatisticsStorage> {
public:
    static constexpr ClassId kClassId{0x2C18C5D5};

    explicit FeatureUsageStatisticsStorage(IServiceLocator& locator)
        : views_(locator, "FeatureUsageViewStatisticsSettingsNodeName"),
          settings_(locator, "FeatureUsageSettings"),
          actions_(locator, "FeatureUsageStatistics") {}

    bool GetActionKeys(vector_t<string8_t>& keys) override {
        const std::scoped_lock lock(mutex_);
        // Includes features whose events were removed, as RemoveActions keeps the key.
        const std::vector<string8_t> found = actions_.GetKeys();
        keys.assign(found.begin(), found.end());
        return !keys.empty();
    }
    bool LoadActions(std::string_view key, FeatureUsageStatisticsActions& actions) override {
        return Load(actions_, key, actions);
    }
    bool LoadActionsWithLength(std::string_view key, FeatureUsageStatisticsActions& actions,
                               std::uint32_t& length) override {
        if (!Load(actions_, key, actions)) return false;
        length = LengthOf(actions);
        return true;
    }
    bool SaveActions(const FeatureUsageStatisticsActions& actions, std::uint32_t& length) override {
        const std::scoped_lock lock(mutex_);
        // The key is the name inside the record, so a caller must pass a record that carries its
        // feature's name.
        actions_.Save(actions.name, actions);
        length = LengthOf(actions);
        return true;
    }
    result_t AppendAction(std::string_view key, std::string_view action, std::uint32_t& length) override {
        const std::scoped_lock lock(mutex_);
        // The first event of a feature creates its record. The lock spans load and save, as two
        // appends that loaded the same record would otherwise lose one event.
        auto record = LoadOrNamed<FeatureUsageStatisticsActions>(actions_, key);
        record.actions.emplace_back(action);
        actions_.Save(key, record);
        length = LengthOf(record);
        return sOk;
    }
    bool RemoveActions(std::string_view key) override {
        const std::scoped_lock lock(mutex_);
        return actions_.Remove(key, BlServicePersistentStorage::Key::Keep);
    }
    std::uint32_t GetActionsLength(std::string_view key) override {
        FeatureUsageStatisticsActions record;
        return Load(actions_, key, record) ? LengthOf(record) : 0;
    }

    bool LoadSettings(std::string_view key, FeatureUsageStatisticsSettings& settings) override {
        return Load(settings_, key, settings);
    }
    result_t SetSetting(std::string_view key, const FeatureUsageSettingsItem& item) override {
        const std::scoped_lock lock(mutex_);
        auto record = LoadOrNamed<FeatureUsageStatisticsSettings>(settings_, key);
        // Replaces the value of a known name, so that this method doesn't add a second entry for
        // it.
        const auto known = std::ranges::find(record.settings, item.Name, &FeatureUsageSettingsItem::Name);
        if (known != record.settings.end()) {
            known->Value = item.Value;
        } else {
            record.settings.push_back(item);
        }
        settings_.Save(key, record);
        return sOk;
    }
    bool RemoveSetting(std::string_view key, std::string_view name) override {
        const std::scoped_lock lock(mutex_);
        auto record = settings_.Load<FeatureUsageStatisticsSettings>(key);
        // A missing record and a missing name both give false, and neither causes a save.
        if (!record || std::erase_if(record->settings, [&](auto& item) { return item.Name == name; }) == 0)
            return false;
        settings_.Save(key, *record);
        return true;
    }

    std::uint32_t NextActionSequence() override {
        const std::scoped_lock lock(mutex_);
        return actions_.NextSequence();
    }

    bool LoadViewStatistics(FeatureUsageViewStatistics& statistics) override {
        return Load(views_, string8_t(statistics.id), statistics);
    }
    result_t RecordView(FeatureUsageViewStatistics& statistics) override {
        const std::scoped_lock lock(mutex_);
        // Only the ID is taken from the caller's record. The count continues from the stored one,
        // and the caller gets the new count and time after the save.
        auto record = views_.Load<FeatureUsageViewStatistics>(statistics.id);
        if (!record) record = FeatureUsageViewStatistics{.id = statistics.id};
        ++record->counter;
        record->timestamp = static_cast<std::uint64_t>(DateTime::Now().ToEpochSeconds());
        views_.Save(statistics.id, *record);
        statistics.counter = record->counter;
        statistics.timestamp = record->timestamp;
        return sOk;
    }

private:
    template <class Record>
    bool Load(const BlServicePersistentStorage& store, std::string_view key, Record& record) {
        // Takes the lock itself, so methods that already hold it call the store directly:
        // std::mutex can't be locked twice by one thread. The caller's record changes only if
        // something is found.
        const std::scoped_lock lock(mutex_);
        auto found = store.Load<Record>(key);
        if (found) record = std::move(*found);
        return found.has_value();
    }
    template <class Record>
    static Record LoadOrNamed(const BlServicePersistentStorage& store, std::string_view key) {
        // Expects the caller to hold the lock. A new record gets its name here, because
        // SaveActions later uses that name as the key.
        auto found = store.Load<Record>(key);
        return found ? std::move(*found) : Record{.name = string8_t(key)};
    }

    std::mutex mutex_;  // guards the rest
    BlServicePersistentStorage views_, settings_, actions_;
};

}  // namespace

extern const ServiceObject kFeatureUsageStorage = ServiceObject::Of<FeatureUsageStatisticsStorage>();

}  // namespace product_platform
