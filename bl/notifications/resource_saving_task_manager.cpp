// Refuses to start tasks while a mode suppresses them, and stops running ones for that time.
#include <algorithm>
#include <optional>
#include <set>

#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/notifications/task_saving.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string8_t;

constexpr std::uint32_t kStopTimeout = 10'000;  // milliseconds

bool IsRunning(const ost::cProfileBase& task) {
    return task.state == ost::TaskState::Starting || task.state == ost::TaskState::Running;
}

bool Suppresses(const TaskRule& rule, std::uint32_t selectors, std::string_view taskType,
                std::string_view profile) {
    const std::uint32_t common = rule.selectors & selectors;
    return (common != 0 && rule.taskType == taskType) ||
           ((common & kStopRunningTasks) && rule.taskType == profile);
}

class ResourceSavingTaskManager final
    : public Logic<ResourceSavingTaskManager, Serves<IResourceSavingTaskManager>,
                   CreatedBy<ITaskStartingEvent, IScheduledStartEvent>, Fires<ITaskSuppressedEvent>,
                   WithPipeline> {
public:
    static constexpr tuva::ClassId kClassId = kResourceSavingTaskManagerClass;
    static constexpr char kName[] = "ResourceSavingTaskManager";
    using Logic::Logic;

    result_t RegisterTask(std::string_view taskType, std::uint32_t value) override {
        TUVA_TRACE(tracer(), 700) << "Task " << taskType << " registered, " << value;
        return tuva::sOk;
    }
    result_t EnableMode(std::string_view mode) override { return Switch(mode, true); }
    result_t DisableMode(std::string_view mode) override { return Switch(mode, false); }

    result_t SetModeRules(std::string_view mode, const tuva::vector_t<TaskRule>& rules,
                          result_t cancelReason) override {
        return Guarded([&] {
            {
                std::scoped_lock lock(generalLock_);
                Mode& changed = modes_[string8_t(mode)];
                changed.rules = rules;
                changed.cancelReason = cancelReason;
                if (!changed.enabled) return;
            }
            ReviewTasks();
        });
    }

    result_t GetSuppressingModes(std::uint32_t selectors, std::string_view taskType, std::string_view profile,
                                 std::map<string8_t, result_t>& modes) override {
        return Guarded([&] {
            modes.clear();
            std::scoped_lock lock(generalLock_);
            for (const auto& [name, mode] : modes_) {
                const auto suppresses = [&](const TaskRule& rule) {
                    return Suppresses(rule, selectors, taskType, profile);
                };
                if (mode.enabled && std::ranges::any_of(mode.rules, suppresses))
                    modes.emplace(name, mode.cancelReason);
            }
        });
    }

    result_t OnTaskStarting(const ost::cProfileBase& task, const ost::cTaskStartInfo* start) override {
        const bool scheduled = start && start->scheduled;
        return FindRefusal(task, scheduled ? kRefuseScheduledStart : kRefuseDemandedStart)
            .value_or(tuva::sOk);
    }
    bool OnScheduledStart(const ost::cProfileBase& task, const ost::cTaskStartInfo*) override {
        return !FindRefusal(task, kRefuseScheduledStart);
    }

private:
    struct Mode {
        bool enabled = false;
        tuva::vector_t<TaskRule> rules;
        result_t cancelReason{};
    };

    result_t Switch(std::string_view mode, bool enabled) {
        return Guarded([&] {
            {
                std::scoped_lock lock(generalLock_);
                if (std::exchange(modes_[string8_t(mode)].enabled, enabled) == enabled) return;
            }
            TUVA_TRACE(tracer(), 700)
                << "Mode " << mode << " has been " << (enabled ? "enabled" : "disabled");
            ReviewTasks();
        });
    }

    std::map<string8_t, result_t> FindSuppressing(std::uint32_t selectors, const ost::cProfileBase& task) {
        std::map<string8_t, result_t> modes;
        tuva::Check(GetSuppressingModes(selectors, ost::ToUtf8(task.type), ost::ToUtf8(task.name), modes));
        return modes;
    }

    // If a mode refuses the start, reports this and returns the reason.
    std::optional<result_t> FindRefusal(const ost::cProfileBase& task, std::uint32_t selector) {
        const auto modes = FindSuppressing(selector, task);
        if (modes.empty()) return {};
        Fire(&ITaskSuppressedEvent::OnTaskSuppressed, ost::ToUtf8(task.type));
        return modes.begin()->second;
    }

    void ReviewTasks() {
        std::ignore = PushSequentialTask("ReviewTasks", [this] {
            ost::ITaskManager* const taskManager = context().container->GetTaskManager();
            ost::cProfileEx all;
            if (taskManager && Succeeded(taskManager->GetProfileInfo("Product", all)))
                Review(*taskManager, all);
        });
    }

    void Review(ost::ITaskManager& taskManager, const ost::cProfileEx& task) {
        const std::string name = ost::ToUtf8(task.name);
        if (IsRunning(task) && !FindSuppressing(kStopRunningTasks, task).empty()) {
            if (taskManager.SetProfileState(name, ost::TaskRequest::Stop, nullptr, 0, kStopTimeout) ==
                ost::sOk)
                stopped_.insert(name);
        } else if (stopped_.contains(name) &&
                   FindSuppressing(kStopRunningTasks | kRefuseDemandedStart, task).empty()) {
            stopped_.erase(name);
            std::ignore = taskManager.SetProfileState(name, ost::TaskRequest::StartByProduct, nullptr, 0, 0);
        }
        for (const ost::cProfileEx& child : task.children) Review(taskManager, child);
    }

    std::map<string8_t, Mode> modes_;
    std::set<std::string> stopped_;  // tasks stopped by this logic; used only on its pipeline
};

}  // namespace

extern const LogicRegistryRecord kResourceSavingTaskManager =
    LogicRegistryRecord::Of<ResourceSavingTaskManager>();

}  // namespace bl::notifications
