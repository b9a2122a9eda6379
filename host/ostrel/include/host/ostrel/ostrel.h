// The older framework in the service process: objects, messages, and the task manager, which stores profiles
// and schedules.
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

// Runs the tasks of one type, each on its own thread.
class TaskRunner {
public:
    virtual ~TaskRunner() = default;
    // Returns the task's result; eOperationCancelled counts as stopped. Must end soon after a stop request.
    virtual ost::error_t Run(const ost::Serializable* settings, std::stop_token stop) = 0;
    // Applies new settings to running tasks.
    virtual void ChangeSettings(const ost::Serializable&) {}
};

struct OstrelOptions {
    tuva::IServiceLocator* locator = nullptr;  // must outlive the framework
    tuva::string16_t store;                    // file for profiles and schedules
};

class OstrelFramework {
public:
    explicit OstrelFramework(const OstrelOptions& options);
    ~OstrelFramework();

    ost::Root& root();
    ost::ITaskManager& taskManager();

    // Call these before the product starts.
    void AddRunner(std::string type, std::shared_ptr<TaskRunner> runner);
    void AddProfile(std::string_view parent, ost::cProfileEx profile);

    // Creates and starts the module's objects. The module must have registered its classes, and its core must
    // know the task manager. If the init mode interrupts the start, it continues after
    // ITaskManager::Initialize.
    ost::error_t StartProduct(void* configuration);
    // Stops the product, then ends its tasks, and stores everything. The destructor also calls it.
    void StopProduct();

    // Waits until all due schedules that can fire have been delivered. Returns false at the deadline.
    bool AwaitDue(Deadline deadline = Deadline::max());
    // Waits until this runner has no running tasks, and the product has been notified. Returns false at the
    // deadline.
    bool AwaitRuns(const TaskRunner& runner, Deadline deadline);

    // Stops a running task and reports it as failed. Returns sFalse if it isn't running.
    ost::error_t FailTask(const std::string& name);
    void EnableSchedules(bool enabled);  // only the module's schedules
    // Adds the services through which the module finds the framework. Close the locator before the framework
    // ends.
    void AddServices(ServiceLocator& locator);

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace host
