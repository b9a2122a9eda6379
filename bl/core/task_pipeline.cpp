#include "bl/core/task_pipeline.h"

#include "bl/core/thread_pool.h"
#include "construction.h"

namespace product_platform {
namespace {

using tuva::result_t;

class SequentialTask final : public tuva::Implements<tuva::IRunnable> {
public:
    SequentialTask(tuva::InterfacePtr<tuva::ITracer> tracer, std::shared_ptr<Construction> construction,
                   std::function<void()> task, const char* name)
        : tracer_(std::move(tracer)),
          construction_(std::move(construction)),
          task_(std::move(task)),
          name_(name) {}

    int Run() override {
        if (!construction_->AdmitTask()) return 0;
        Trace(700, "Begin");
        try {
            task_();
        } catch (...) {
            Trace(300, "Exception");
            std::ignore = tuva::handle_current_exception(tracer_.get());
        }
        Trace(700, "Completed");
        return 0;
    }

private:
    void Trace(std::uint32_t level, const char* what) const {
        const bool named = *name_ != '\0';
        TUVA_TRACE(tracer_.get(), level)
            << (named ? "[" : "") << name_ << (named ? "]\t" : "") << "[Pipeline]\t#" << this << " " << what;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const std::shared_ptr<Construction> construction_;
    const std::function<void()> task_;
    const char* const name_;
};

}  // namespace

SequentialTaskPipeline::SequentialTaskPipeline(const LogicBase& owner)
    : tracer_(owner.tracer()),
      construction_(owner.construction_),
      worker_(CreateThreadPool(
          *owner.context().locator,
          {.maximumThreads = 1, .idleTimeout = 0xFFFFFFFF, .stackSize = 0, .waitAtEnd = false})) {
    TUVA_TRACE(tracer_.get(), 700) << "SequentialTaskPipeline " << this;
}

SequentialTaskPipeline::~SequentialTaskPipeline() {
    TUVA_TRACE(tracer_.get(), 700) << "~SequentialTaskPipeline " << this;
    Close();
}

result_t SequentialTaskPipeline::PushTask(std::function<void()> task, const char* name) {
    const auto runnable =
        tuva::Make<SequentialTask>(tracer_, construction_, std::move(task), name ? name : "");
    std::scoped_lock lock(mutex_);
    const bool ignored = shouldIgnoreNewTasks_ || !worker_;
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\t#" << runnable.get() << " "
                                   << (ignored
                                           ? "New task has been ignored, because shouldIgnoreNewTasks is true"
                                           : "Received new task");
    return ignored ? tuva::sFalse : worker_->AddTask(runnable.get());
}

result_t SequentialTaskPipeline::WaitForAllTasks() {
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tWaitForAllTasks begin";
    const auto held = worker();
    const result_t result = held ? held->WaitForAllTasks() : tuva::sFalse;
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tWaitForAllTasks end";
    return result;
}

result_t SequentialTaskPipeline::CancelQueuedTasks() {
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tCancelQueuedTasks begin";
    const auto held = worker();
    const result_t result = held ? held->CancelQueuedTasks() : tuva::sFalse;
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tCancelQueuedTasks end";
    return result;
}

result_t SequentialTaskPipeline::Shutdown() {
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tShutdown begin";
    {
        std::scoped_lock lock(mutex_);
        shouldIgnoreNewTasks_ = true;
    }
    const result_t result = WaitForAllTasks();
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tShutdown end";
    return result;
}

void SequentialTaskPipeline::Close() {
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tClose begin";
    tuva::InterfacePtr<tuva::IThreadPool> released;  // outside the lock: releasing it waits for a task
    {
        std::scoped_lock lock(mutex_);
        released = std::move(worker_);
    }
    released.reset();
    TUVA_TRACE(tracer_.get(), 700) << "[Pipeline]\tClose end";
}

tuva::InterfacePtr<tuva::IThreadPool> SequentialTaskPipeline::worker() {
    std::scoped_lock lock(mutex_);
    return worker_;
}

}  // namespace product_platform
