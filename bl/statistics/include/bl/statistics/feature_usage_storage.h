// Stores events of feature usage until they are sent, and settings and views permanently.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

struct FeatureUsageStatisticsActions {
    tuva::string8_t name;
    tuva::vector_t<tuva::string8_t> actions;
    TUVA_RECORD(FeatureUsageStatisticsActions, 0xBA8F5D94, name, actions)
};
struct FeatureUsageSettingsItem {
    tuva::string8_t Name;
    tuva::string8_t Value;
    TUVA_RECORD(FeatureUsageSettingsItem, 0xB962961B, Name, Value)
};
struct FeatureUsageStatisticsSettings {
    tuva::string8_t name;
    tuva::vector_t<FeatureUsageSettingsItem> settings;
    TUVA_RECORD(FeatureUsageStatisticsSettings, 0x222DCFDD, name, settings)
};
struct FeatureUsageViewStatistics {
    tuva::string8_t id;
    std::uint64_t timestamp = 0;  // seconds since 1970
    std::uint32_t counter = 0;
    TUVA_RECORD(FeatureUsageViewStatistics, 0x79CEF287, id, timestamp, counter)
};

// Actions and settings use the name of their feature as key. Lengths are totals of all actions of a feature.
// The Load functions return false if the record doesn't exist, and leave the result unchanged. Failed writes
// throw.
struct IFeatureUsageStatisticsStorage : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8F0D2A22};

    virtual bool GetActionKeys(tuva::vector_t<tuva::string8_t>& keys) = 0;
    virtual bool LoadActions(std::string_view key, FeatureUsageStatisticsActions& actions) = 0;
    virtual bool LoadActionsWithLength(std::string_view key, FeatureUsageStatisticsActions& actions,
                                       std::uint32_t& length) = 0;
    virtual bool SaveActions(const FeatureUsageStatisticsActions& actions, std::uint32_t& length) = 0;
    virtual tuva::result_t AppendAction(std::string_view key, std::string_view action,
                                        std::uint32_t& length) = 0;
    virtual bool RemoveActions(std::string_view key) = 0;  // GetActionKeys still returns the key
    virtual std::uint32_t GetActionsLength(std::string_view key) = 0;

    virtual bool LoadSettings(std::string_view key, FeatureUsageStatisticsSettings& settings) = 0;
    virtual tuva::result_t SetSetting(std::string_view key, const FeatureUsageSettingsItem& item) = 0;
    virtual bool RemoveSetting(std::string_view key, std::string_view name) = 0;

    virtual std::uint32_t NextActionSequence() = 0;

    // Loads the view with the ID in the record.
    virtual bool LoadViewStatistics(FeatureUsageViewStatistics& statistics) = 0;
    // Counts a view at the current time.
    virtual tuva::result_t RecordView(FeatureUsageViewStatistics& statistics) = 0;
};

}  // namespace product_platform
