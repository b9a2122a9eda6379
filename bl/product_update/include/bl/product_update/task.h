// Runs the long steps of an update one after another on their own thread: downloading the new version,
// installing it silently, and showing it to the user.
#pragma once

#include <atomic>
#include <memory>

#include "bl/product_update/setup_process_wrapper.h"
#include "bl/product_update/task_queue.h"

namespace bl::product_update {

// Create this with std::make_shared. Posted steps keep the task and its sink alive until they have run, so
// the sink may outlive the objects that it uses.
class ProductUpdateTask : public std::enable_shared_from_this<ProductUpdateTask> {
public:
    ProductUpdateTask(std::shared_ptr<ISetupEventsSink> sink, tuva::IServiceLocator& locator,
                      tuva::InterfacePtr<tuva::ITracer> tracer);
    ~ProductUpdateTask();

    // Call this before each `Post` function. Throws if the service is missing.
    void EnsureSetupProcessWrapper();

    // Ends with one `OnDownloadEvent`, unless it is canceled before it begins.
    tuva::result_t PostDownloadVerInfoOrDistr(std::u16string_view url, bool setupPresent, bool isBeta);
    // Ends with one `OnInstallationStarted` or `OnInstallationStartFailed`. In the first case, the setup
    // stores its own result, and may already have ended.
    tuva::result_t PostStartInstallation(bool withOldDataDir, std::u16string_view campaignId, bool isBeta,
                                         bool withoutReboot, std::u16string_view extraArguments);
    // `OnInteractiveSetupStarted` follows if the setup starts.
    tuva::result_t PostStartInteractive(bool withOldDataDir, std::u16string_view extraArguments);

    // Promptly ends the current step. Call `EnsureSetupProcessWrapper` before the next one.
    void CancelDownloading();
    // Also prevents all later steps.
    void Stop();

private:
    tuva::InterfacePtr<ISetupProcessWrapper> Wrapper() const;
    tuva::InterfacePtr<ISetupProcessWrapper> TakeWrapper();
    void DownloadVerInfoOrDistr(std::u16string_view url, bool setupPresent, bool isBeta);
    tuva::result_t StartInstallation(bool withOldDataDir, std::u16string_view campaignId, bool isBeta,
                                     bool withoutReboot, std::u16string_view extraArguments,
                                     std::uint32_t& processId);
    void StartInteractive(bool withOldDataDir, std::u16string_view extraArguments);

    const std::shared_ptr<ISetupEventsSink> sink_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::atomic<bool> stopped_ = false;
    mutable std::mutex mutex_;  // guards `wrapper_`
    tuva::InterfacePtr<ISetupProcessWrapper> wrapper_;
    TaskQueueHolder queue_;
};

}  // namespace bl::product_update
