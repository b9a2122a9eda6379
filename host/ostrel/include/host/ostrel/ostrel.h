// The older framework's side of the service process: its objects and messages, and the task manager with the
// profiles, tasks and schedules that it keeps over restarts.
#pragma once

#include <memory>
#include <stop_token>

#include "host/framework/thread_pool.h"
#include "ostrel/root.h"
#include "ostrel/task_manager.h"
#include "tuva/service_locator.h"

namespace ost {
struct cProfileEx;
}

namespace host {

class ServiceLocator;

// Carries out the tasks of one type, each on a thread of its own.
class TaskRunner {
public:
    virtual ~TaskRunner() = default;
    // A failure is the result of the task; "cancelled" counts as stopped. Ends soon after a request to stop.
    virtual ost::error_t Run(const ost::Serializable* settings, std::stop_token stop) = 0;
    // Other settings for the tasks that run.
    virtual void ChangeSettings(const ost::Serializable&) {}
};

struct OstrelOptions {
    tuva::IServiceLocator* locator = nullptr;  // lives longer
    tuva::string16_t store;                    // the file of profiles and schedules
};

class OstrelFramework {
public:
    explicit OstrelFramework(const OstrelOptions& options);
    ~OstrelFramework();

    ost::Root& root();
    ost::ITaskManager& taskManager();

    // Before the product starts.
    void AddRunner(std::string type, std::shared_ptr<TaskRunner> runner);
    void AddProfile(std::string_view parent, ost::cProfileEx profile);

    // Makes the module's objects and tells them to start. The module has registered its classes, and its core
    // knows the task manager. On the first run after an installation the start goes on when the product has
    // called ITaskManager::Initialize.
    ost::error_t StartProduct(void* configuration);
    // Ends tasks, then the product, and stores everything. Called by the destructor too.
    void StopProduct();

    // Returns when the schedules that are due have been delivered; false at the deadline.
    bool AwaitDue(Deadline deadline = Deadline::max());
    // The same until no task of this runner is under way, and the product has heard of its end.
    bool AwaitRuns(const TaskRunner& runner, Deadline deadline);

    // Stops a running task, and its end counts as a failure. sFalse: it doesn't run.
    ost::error_t FailTask(const std::string& name);
    void EnableSchedules(bool enabled);  // those of the module
    // The services that lead the module here; the locator is closed before the framework ends.
    void AddServices(ServiceLocator& locator);

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace host
