// The long steps of an update, one after the other on a thread of their own: fetching the new version,
// installing it silently, and showing it to the user.
#pragma once

#include <atomic>
#include <memory>

#include "bl/product_update/setup_process_wrapper.h"
#include "bl/product_update/task_queue.h"

namespace bl::product_update {

// Made by std::make_shared. What was posted holds the task, and the task its sink, until it has run. So a
// sink that belongs to somebody else has to know when he is gone.
class ProductUpdateTask : public std::enable_shared_from_this<ProductUpdateTask> {
public:
    ProductUpdateTask(std::shared_ptr<ISetupEventsSink> sink, tuva::IServiceLocator& locator,
                      tuva::InterfacePtr<tuva::ITracer> tracer);
    ~ProductUpdateTask();

    // Before each of the three. Throws when there is no such service.
    void EnsureSetupProcessWrapper();

    // Ends with one OnDownloadEvent, unless it was cancelled before it began.
    tuva::result_t PostDownloadVerInfoOrDistr(std::u16string_view url, bool setupPresent, bool isBeta);
    // Ends with one OnInstallationStarted or OnInstallationStartFailed. With the first one there was a
    // process, and its result is where the setup leaves it; by then it may have ended.
    tuva::result_t PostStartInstallation(bool withOldDataDir, std::u16string_view campaignId, bool isBeta,
                                         bool withoutReboot, std::u16string_view extraArguments);
    // OnInteractiveSetupStarted follows when it does start.
    tuva::result_t PostStartInteractive(bool withOldDataDir, std::u16string_view extraArguments);

    // What runs ends promptly. Afterwards a new wrapper is needed.
    void CancelDownloading();
    // The same for good: what is posted from now on does nothing.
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
    mutable std::mutex mutex_;  // guards the wrapper
    tuva::InterfacePtr<ISetupProcessWrapper> wrapper_;
    TaskQueueHolder queue_;
};

}  // namespace bl::product_update
