// A logic's own task queue. Tasks run one at a time, in the background.
#pragma once

#include "bl/core/logic_base.h"

namespace product_platform {

class SequentialTaskPipeline {
public:
    explicit SequentialTaskPipeline(const LogicBase& owner);
    ~SequentialTaskPipeline();

    // Returns 1 and destroys the task if the pipeline no longer accepts tasks.
    tuva::result_t PushTask(std::function<void()> task, const char* name = "");
    // Both return 1 after Close. Don't wait in the pipeline's own tasks, or in the owner's constructor: tasks
    // start only after it.
    tuva::result_t WaitForAllTasks();
    tuva::result_t CancelQueuedTasks();

    // Refuses new tasks, and waits until the accepted ones have run.
    tuva::result_t Shutdown();
    void Close();

private:
    tuva::InterfacePtr<tuva::IThreadPool> worker();

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<Construction> construction_;  // of the owner
    std::mutex mutex_;                                  // guards the rest
    tuva::InterfacePtr<tuva::IThreadPool> worker_;
    bool shouldIgnoreNewTasks_ = false;
};

// Base class of logics that declare WithPipeline. Overrides of Shutdown and Close must call these, too.
class LogicBaseWithPipeline : public LogicBase {
public:
    void Shutdown() override { std::ignore = pipeline_.Shutdown(); }
    void Close() override { pipeline_.Close(); }

protected:
    LogicBaseWithPipeline(Context context, const char* name)
        : LogicBase(std::move(context), name), pipeline_(*this) {}

    // Runs the task after all earlier ones, and traces its exceptions. Returns 1, which is a success, if the
    // logic is shut down and the task won't run.
    tuva::result_t PushSequentialTask(std::function<void()> task) {
        return pipeline_.PushTask(std::move(task));
    }
    // The task's traces contain `name`, which must be a literal.
    tuva::result_t PushSequentialTask(const char* name, std::function<void()> task) {
        return pipeline_.PushTask(std::move(task), name);
    }
    SequentialTaskPipeline& pipeline() { return pipeline_; }

private:
    SequentialTaskPipeline pipeline_;
};

}  // namespace product_platform
