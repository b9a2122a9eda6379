// Holds back tasks to save power or paid traffic, and blocks the shutdown of Windows or the product.
#pragma once

#include <map>

#include "tuva/events.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace product_platform {

inline constexpr tuva::ClassId kResourceSavingTaskManagerClass{0xC8318128};
inline constexpr tuva::ClassId kPauseTasksInHibernationClass{0xAB59ADD3};

enum TaskSelectors : std::uint32_t {
    kStopRunningTasks = 1,
    kRefuseDemandedStart = 2,
    kRefuseScheduledStart = 4,
};

// Returned if a task isn't started because the machine sleeps or is in standby.
inline constexpr tuva::result_t eCancelledBySleep = tuva::Result(0xA1910008);

struct TaskRule {
    tuva::string8_t taskType;
    std::uint32_t value = 3;
    std::uint32_t selectors = 0;  // TaskSelectors
};

// Modes such as "PauseTasksInHibernation", each with rules for the tasks that it suppresses.
struct IResourceSavingTaskManager : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x7741BC69};
    virtual tuva::result_t RegisterTask(std::string_view taskType, std::uint32_t value) = 0;
    virtual tuva::result_t EnableMode(std::string_view mode) = 0;
    virtual tuva::result_t DisableMode(std::string_view mode) = 0;
    // Refused starts return `cancelReason`.
    virtual tuva::result_t SetModeRules(std::string_view mode, const tuva::vector_t<TaskRule>& rules,
                                        tuva::result_t cancelReason) = 0;
    virtual tuva::result_t GetSuppressingModes(std::uint32_t selectors, std::string_view taskType,
                                               std::string_view profile,
                                               std::map<tuva::string8_t, tuva::result_t>& modes) = 0;
};
struct ITaskSuppressedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xDE81D88C};
    virtual tuva::result_t OnTaskSuppressed(std::string_view taskType) = 0;
};
struct IPauseTasksInHibernation : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB719AB45};
    virtual tuva::result_t SetTasks(const tuva::vector_t<TaskRule>& tasks) = 0;
};

// Suspends the reputation client until Resume was called as often as Suspend.
struct IZephExecutionMode : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x42500BEE};
    virtual tuva::result_t Suspend() = 0;
    virtual tuva::result_t Resume() = 0;
};

// Asks Windows not to shut down until all objects from Block are released.
struct IShutdownBlocker : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x308A1115};
    virtual tuva::result_t Block(tuva::InterfacePtr<tuva::IObject>& block, std::uint32_t option) = 0;
};

enum class ExitReason : std::uint32_t { AskedByUi = 1, TellUiFirst = 2 };
struct ExitRequest {
    ExitReason reason{};
};
struct IExitSink : tuva::IObject {
    virtual tuva::result_t OnExit() = 0;
};
struct IExit : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x152B3ECD};
    virtual tuva::result_t Exit(const ExitRequest* request) = 0;  // 0x8000004F while locked
    virtual tuva::result_t Lock() = 0;                            // counted
    virtual tuva::result_t Unlock() = 0;
    virtual tuva::result_t Subscribe(IExitSink* sink) = 0;
    virtual tuva::result_t Unsubscribe(IExitSink* sink) = 0;
};

}  // namespace product_platform
