// Events that pass the task manager's notifications and questions to the logics.
#pragma once

#include "ostrel/records/profile.h"
#include "ostrel/task_manager.h"
#include "tuva/events.h"
#include "tuva/structure.h"

namespace product_platform {

// --- Tasks --------------------------------------------------------------------------------------------

inline bool HasFinished(const ost::cProfileBase& task) {
    using enum ost::TaskState;
    return task.state == Stopped || task.state == Completed || task.state == Failed;
}

// In the next four events, `start` may be null.
struct ITaskStartingEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x927B0B20};
    // The first failure prevents the start.
    virtual tuva::result_t OnTaskStarting(const ost::cProfileBase& task,
                                          const ost::cTaskStartInfo* start) = 0;
};
struct ITaskStartDecidedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDA445B43};
    virtual tuva::result_t OnTaskStartDecided(const ost::cProfileBase& task, const ost::cTaskStartInfo* start,
                                              tuva::result_t decision) = 0;
};
struct IScheduledStartEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBDF9D8BC};
    // The task starts only if all subscribers return true.
    virtual bool OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) = 0;
};
struct IScheduledStartDecidedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x007949A6};
    virtual tuva::result_t OnScheduledStartDecided(const ost::cProfileBase& task,
                                                   const ost::cTaskStartInfo* start, bool allowed) = 0;
};

struct ITaskStateChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF9783FCE};
    virtual tuva::result_t OnTaskStateChanged(const ost::cProfileBase& task) = 0;
};
// Fired when a task has stopped, completed, or failed.
struct ITaskFinishedOrBasesUpdatedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x90B9C5BA};
    virtual tuva::result_t OnTaskFinishedOrBasesUpdated(const ost::cProfileBase& task) = 0;
};

struct IProfileMessage1002Event : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB949B824};
    virtual tuva::result_t OnProfileMessage1002(const ost::cProfileBase& profile) = 0;
};
struct IProfileMessage1003Event : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEBE5FA25};
    virtual tuva::result_t OnProfileMessage1003(const ost::cProfileBase& profile) = 0;
};
struct IProfileModifiedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x816B16DB};
    virtual tuva::result_t OnProfileModified(const ost::cProfileBase& profile) = 0;
};
struct IProfileSettingsChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x96CC6D04};
    virtual tuva::result_t OnProfileSettingsChanged(const ost::cProfileBase& profile) = 0;
};
struct IProfileMessage1009Event : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x493D672A};
    virtual tuva::result_t OnProfileMessage1009(const ost::cProfileBase& profile) = 0;
};

struct IFilterTaskMessageEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x65CB392A};
    virtual tuva::result_t OnFilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3,
                                               std::uintptr_t a4, std::uintptr_t a5) = 0;
};
struct ITmServiceRequestEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA799358A};
    // Return 0x80027001 for an unknown service. The first other result counts.
    virtual ost::error_t OnServiceRequest(std::string_view service, void** out) = 0;
};

// --- Settings: subscribers may change those that aren't const -----------------------------------------

struct ICustomizeSettingsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1089CD62};
    virtual tuva::result_t OnCustomizeSettings(std::string_view profile, ost::Serializable& settings,
                                               std::int32_t level, ost::CustomizeReason reason,
                                               void* extra) = 0;
};
struct ICustomizeNamedSettingsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE0B508C7};
    virtual tuva::result_t OnCustomizeNamedSettings(std::string_view profile,
                                                    ost::Serializable& settings) = 0;
};
struct ICustomizeProfileEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9394618B};
    virtual tuva::result_t OnCustomizeProfile(ost::cProfileBase& profile) = 0;
};
// Fired before a service of the host starts with these settings.
struct ICustomizeServiceSettingsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5716C89F};
    virtual tuva::result_t OnCustomizeServiceSettings(std::u16string_view service,
                                                      tuva::any_struct_t& settings) = 0;
};
struct IServiceSettingsNotificationEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x54F2E6F7};
    virtual tuva::result_t OnServiceSettingsNotification(std::uint32_t a, std::uint32_t b) = 0;
};
struct ISettingsChangedRelayEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC34C73D1};
    virtual tuva::result_t OnSettingsChanged(tuva::ClassId service, const tuva::any_struct_t& settings) = 0;
};

// --- Questions to the user ----------------------------------------------------------------------------

struct ILegacyAskActionEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x582B0050};
    // Return 0x80027001 to leave the question to others. The first other result counts.
    virtual ost::error_t OnAskAction(ost::ActionId action, ost::Serializable* information) = 0;
};

// An alert passes through these events in this order.
struct IAlertDefaultActionChangeEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB4F6435D};
    // Returns true if it changed the default action; later subscribers aren't asked then.
    virtual bool OnChangeDefaultAction(ost::ActionId action, ost::Serializable& alert) = 0;
};
struct IAlertShowDecisionEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x728C0726};
    // If a subscriber returns false, the alert is shown only if IAlertDefaultActionEvent finds no answer.
    virtual bool OnDecideToShow(ost::ActionId action, ost::Serializable& alert) = 0;
};
struct IAlertDefaultActionEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBE39DC0C};
    // Returns true if it answered the alert, which then isn't shown.
    virtual bool OnTakeDefaultAction(ost::ActionId action, ost::Serializable& alert) = 0;
};
struct IAlertAppearanceEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xF7C82FD3};
    // `gui` is the alert's user interface, or null. Set `waitForGui` to make the alert wait for one.
    virtual tuva::result_t OnAdjustAppearance(ost::Serializable& alert, ost::ActionId action, ost::GuiId* gui,
                                              bool& waitForGui) = 0;
};
struct IAlertShowingEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC43AC8A9};
    virtual tuva::result_t OnAlertShowing(ost::Serializable& alert, ost::ActionId action) = 0;
};
struct IAlertShownToGuiEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA2E2F478};
    // Receives cancelable alerts as a whole. The other events receive only the alert inside.
    virtual tuva::result_t OnAlertShownToGui(ost::Serializable& alert, ost::GuiId* gui) = 0;
};

// --- For callers that act in place of the task manager ------------------------------------------------

struct ITmEvents : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x21AD69B0};
    virtual tuva::result_t OnTaskStarting(const ost::cProfileBase& task,
                                          const ost::cTaskStartInfo* start) = 0;
    virtual tuva::result_t OnScheduledStart(const ost::cProfileBase& task,
                                            const ost::cTaskStartInfo* start) = 0;
};

// The result for an alert that isn't shown, because a subscriber answered it.
inline constexpr tuva::result_t kAlertDecided = tuva::Result(0x21910001);

struct ITmAlertCallbacks : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x693AAB69};
    virtual tuva::result_t AskAction(ost::Serializable& alert, ost::ActionId action, ost::GuiId* gui,
                                     std::uint32_t* waitForGui) = 0;
};

}  // namespace product_platform
