// Statistics of feature usage. A control stores the events of one feature. They are sent at the next start at
// the latest (but see IProtectionUsageControl). Recording returns 1 if the user hasn't allowed it.
#pragma once

#include "tuva/structure.h"

namespace product_platform {

struct IFeatureUsageControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAD1A328C};
    virtual tuva::result_t AddEvent(std::u16string_view key, std::u16string_view value) = 0;
    // Sends the recorded events. Returns 1 if there are none, and 0x80000063 before the delayed start and
    // during the stop.
    virtual tuva::result_t Finish() = 0;
};

struct IStructuredFeatureUsageControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7140A254};
    virtual tuva::result_t AddData(std::u16string_view source, std::u16string_view action,
                                   tuva::anydescrptr_t data) = 0;
    virtual tuva::result_t Finish() = 0;  // as above
};

// Sends its events after every 24 hours without a restart, after successful update checks, and whenever 32 KB
// have accumulated.
struct IProtectionUsageControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x6A8787CB};
    // `source` and `action` are the user interface's numbers. With a tracking ID, the event also contains the
    // calling user's number.
    virtual tuva::result_t AddUiStatistic(std::uint32_t source, std::uint32_t action,
                                          std::u16string_view trackingId, const tuva::any_struct_t& data) = 0;
};

// If the data of AddUiStatistic contains this record at any depth, a view of the item is counted.
struct UiViewIdentity {
    tuva::string8_t BusinessIdentifier;
    TUVA_RECORD(UiViewIdentity, 0xF7C37626, BusinessIdentifier)
};

enum class ViewAge : std::uint32_t { Day = 0, Week = 1, Month = 2, Year = 3, Older = 4, Never = 5 };

struct IUiTechnicalStatisticsControl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0DE09BA1};
    virtual tuva::result_t GetViewAge(std::string_view id, ViewAge& age) = 0;  // of the last view
    virtual tuva::result_t GetViewCounter(std::string_view id,
                                          std::uint32_t& counter) = 0;  // returns 1 if never seen
};

struct IFeatureUsageControlFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA7DE4FBE};
    virtual tuva::result_t CreateControl(std::u16string_view feature,
                                         tuva::InterfacePtr<IFeatureUsageControl>& control) = 0;
    virtual tuva::result_t CreateProtectionUsageControl(
        std::u16string_view feature, tuva::InterfacePtr<IProtectionUsageControl>& control) = 0;
    virtual tuva::result_t CreateStructuredFeatureUsageControl(
        std::u16string_view feature, tuva::InterfacePtr<IStructuredFeatureUsageControl>& control) = 0;
    virtual tuva::result_t CreateUiTechnicalStatisticsControl(
        tuva::InterfacePtr<IUiTechnicalStatisticsControl>& control) = 0;
};

}  // namespace product_platform
