// Interfaces and events for the start and stop of the product.
#pragma once

#include <memory>

#include "ostrel/error.h"
#include "ostrel/task_manager.h"
#include "tuva/events.h"
#include "tuva/vector.h"

namespace product_platform {

class factory_container;

// The module's product service, which the host controls.
struct IBlCoreService : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xEFC9C78F};
    // Creates all logics. `product` is the product's object in the older framework.
    virtual ost::error_t Start(ost::Object* product) = 0;
    virtual void DestroyLogic() = 0;
    virtual tuva::result_t Init(ost::ITaskManager* taskManager) = 0;
    // Like DestroyLogic, but resolves the logics' dependencies first only if Start has succeeded.
    virtual void DestroyLogicAtOnce() = 0;
    virtual std::size_t CountLogics() = 0;  // that still exist
};

struct IBlSettings : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xD0875A0A};
    virtual ost::error_t SetSettings(const ost::Serializable& settings) = 0;
    virtual ost::error_t GetSettings(ost::Serializable& settings) = 0;
};

// Requests from the task manager. 0x80027001 means that no logic handled the request.
struct ITmCallbacks : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3EED275C};
    virtual ost::error_t CustomizeSettings(std::string_view profile, ost::Serializable& settings,
                                           std::int32_t level, ost::CustomizeReason reason, void* extra) = 0;
    virtual ost::error_t QueryService(std::uint32_t a1, std::uint32_t a2, std::string_view service,
                                      void** out) = 0;
    // If `task` is null, this is a question to the user.
    virtual ost::error_t AskAction(const ost::cProfile* task, ost::ActionId action,
                                   ost::Serializable* information, ost::GuiId* gui,
                                   std::uint32_t* waitForGui) = 0;
    virtual ost::error_t FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3,
                                           std::uintptr_t a4, std::uintptr_t a5) = 0;
};

struct IObjectInitDone : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x63261D05};
    virtual ost::error_t PrepareObjectInitDone() = 0;
    virtual ost::error_t ObjectInitDone(std::shared_ptr<factory_container> container) = 0;
    virtual ost::error_t Stop() = 0;
};

enum class StartupType : std::uint32_t {
    Unknown = 0,
    NotFirstStartInSession = 1,  // a session lasts until a reboot
    FirstStartAfterReboot = 2,
    FirstStartAfterInstall = 3,
};

struct IBl : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x78C7CD86};
    virtual void GetStartKind(StartupType& kind) = 0;
    virtual bool IsInitMode() = 0;
    virtual bool IsStartAfterReboot() = 0;
    virtual bool IsStopping() = 0;
};

// An optional service of the host.
struct ILongRunObserver : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1AB5768A};
    // Called when the product stops normally, unless its start was completed in the last two minutes.
    virtual tuva::result_t OnLongRunEnded() = 0;
};

// --- Events, roughly in the order in which they are fired ---------------------------------------------

// All logics exist, but the product hasn't started yet.
struct IProductReadyEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7F0A13D9};
    virtual tuva::result_t OnProductReady() = 0;
};
struct ISetSettingsEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA6711ADA};
    virtual tuva::result_t OnSetSettings(const ost::Serializable& settings) = 0;
};
struct IStartupEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCDFA4100};
    virtual tuva::result_t OnStartup(bool firstStartInSession) = 0;
};
// All logics have received OnStartup.
struct IInitFinishedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA1D3C6CC};
    virtual tuva::result_t OnInitFinished() = 0;
};
struct IReadyForDelayedStartEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x14580CB6};
    virtual tuva::result_t OnReadyForDelayedStart() = 0;
};
struct IStartupDelayedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBD759B4F};
    virtual tuva::result_t OnStartupDelayed() = 0;
};
// Served by the product's lifecycle: begins the delayed part of the start.
struct IStartDelayedTasksEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xCFD3CCAD};
    virtual tuva::result_t OnStartDelayedTasks() = 0;
};
struct IDelayedTasksStartedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4438A75F};
    virtual tuva::result_t OnDelayedTasksStarted() = 0;
};
struct IProductSettingsChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7974AD5F};
    virtual tuva::result_t OnProductSettingsChanged(const ost::Serializable& before,
                                                    const ost::Serializable& now) = 0;
};
struct ITracesEnabledEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE0A669AC};
    virtual tuva::result_t OnTracesEnabled() = 0;
};
struct IBeforeGoingToStopEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x639775C8};
    virtual tuva::result_t OnBeforeGoingToStop() = 0;
};
struct IGoingToStopEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3483E482};
    virtual tuva::result_t OnGoingToStop() = 0;
};

}  // namespace product_platform
