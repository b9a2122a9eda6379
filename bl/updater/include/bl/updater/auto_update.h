// Settings and interfaces for automatic updates.
#pragma once

#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

inline constexpr tuva::ClassId kAutoUpdateClass{0x288A7440};
inline constexpr char16_t kAutoUpdateService[] = u"bl.AutoUpdate";

// All periods are in minutes.
struct AutoUpdateSettings {
    std::uint32_t successPeriod = 0, failurePeriod = 0;
    std::uint32_t reservedPeriod1 = 0, reservedPeriod2 = 0;
    bool followUpdaterPeriods = false;  // the updater's periods replace the first two
    TUVA_RECORD(AutoUpdateSettings, 0x6313A73D, successPeriod, failurePeriod, reservedPeriod1,
                reservedPeriod2, followUpdaterPeriods)
};

// Both interfaces return 0x80000046 for null settings.
struct IAutoUpdateConstruct : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCCF243A3};
    virtual tuva::result_t Construct(const AutoUpdateSettings* settings) = 0;
};
struct IAutoUpdateSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEBF4608F};
    virtual tuva::result_t SetSettings(const AutoUpdateSettings* settings) = 0;
    virtual tuva::result_t GetSettings(AutoUpdateSettings* settings) = 0;
};

struct UpdatePeriods {
    std::uint32_t successPeriod = 0, failurePeriod = 0;
};
struct IAutoUpdate : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x0467F56F};
    // Stores the periods that a server requests, if `followUpdaterPeriods` is set and neither is 0.
    virtual tuva::result_t NotifyUpdateAutoPeriod(const UpdatePeriods& periods) = 0;
};

struct IAutoUpdateInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC4A7A6E5};
    // Return the periods in the settings.
    virtual tuva::result_t GetSuccessPeriod(std::uint32_t& minutes) = 0;
    virtual tuva::result_t GetFailurePeriod(std::uint32_t& minutes) = 0;
    virtual tuva::result_t IsIdleUpdateNeeded() = 0;  // 1: no
    virtual tuva::result_t IsUpdateAuto(bool& isAuto) = 0;
    // Sets whether a new installation with reduced bases updates without the start delay.
    virtual tuva::result_t SetHandlesReducedBases(bool handles) = 0;
};

struct IAutoUpdateEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x782FB999};
    // Fired whenever the state was refreshed, even if it hasn't changed.
    virtual tuva::result_t OnUpdateAutoChanged(bool isAuto) = 0;
};
using IAutoUpdateEventsSubscription = tuva::ISubscriptionTo<IAutoUpdateEvents>;
static_assert(IAutoUpdateEventsSubscription::kIid == tuva::InterfaceId{0x041C7E93});

// Event that reschedules the next automatic update.
struct IUpdaterScheduleEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9FAA1937};
    virtual tuva::result_t OnUpdaterScheduleChanged() = 0;
};

}  // namespace product_platform
