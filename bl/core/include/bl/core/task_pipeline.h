// A logic's own queue: its tasks run off the caller's thread, but never two at once.
#pragma once

#include "bl/core/logic_base.h"

namespace product_platform {

class SequentialTaskPipeline {
public:
    explicit SequentialTaskPipeline(const LogicBase& owner);
    ~SequentialTaskPipeline();

    // 1 when the pipeline takes no tasks any more; the task is destroyed then.
    tuva::result_t PushTask(std::function<void()> task, const char* name = "");
    // These two answer 1 after Close. Waiting is not for the pipeline's own tasks, nor for the owner's
    // constructor: tasks begin after it.
    tuva::result_t WaitForAllTasks();
    tuva::result_t CancelQueuedTasks();

    // Refuses tasks from now on, and returns when those that were taken have run.
    tuva::result_t Shutdown();
    void Close();

private:
    tuva::InterfacePtr<tuva::IThreadPool> worker();

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<Construction> construction_;  // of the owner
    std::mutex mutex_;                                  // orders pushing against the end
    tuva::InterfacePtr<tuva::IThreadPool> worker_;
    bool shouldIgnoreNewTasks_ = false;
};

// What a logic that declares WithPipeline stands on. One that overrides Shutdown or Close calls these as
// well.
class LogicBaseWithPipeline : public LogicBase {
public:
    void Shutdown() override { std::ignore = pipeline_.Shutdown(); }
    void Close() override { pipeline_.Close(); }

protected:
    LogicBaseWithPipeline(Context context, const char* name)
        : LogicBase(std::move(context), name), pipeline_(*this) {}

    // Runs the task after those that were pushed before it. What it throws is traced, and goes no further.
    // The answer is 1, a success, when the logic is shut down and the task won't run.
    tuva::result_t PushSequentialTask(std::function<void()> task) {
        return pipeline_.PushTask(std::move(task));
    }
    // The name, a literal, stands in the traces of the task.
    tuva::result_t PushSequentialTask(const char* name, std::function<void()> task) {
        return pipeline_.PushTask(std::move(task), name);
    }
    SequentialTaskPipeline& pipeline() { return pipeline_; }

private:
    SequentialTaskPipeline pipeline_;
};

}  // namespace product_platform
