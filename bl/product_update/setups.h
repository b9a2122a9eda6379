// Downloads the setup of a new version, and uses it to show and install the version. Also watches setups that
// the user starts. The results are events of the update machine.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "bl/product_update/task.h"
#include "result_location.h"
#include "setup_result.h"
#include "tuva/windows/sync.h"
#include "update_events.h"
#include "update_statistics.h"

namespace bl::product_update {

class UpdateMachine;

// Initiator of a setup. This determines where the result is, and what it means.
enum class SetupKind {
    Silent,        // the product, to install the new version
    ByUser,        // the user interface
    Presentation,  // the product, to show the new version
};

// State of a setup that was started during an earlier run of the product.
enum class LastSetup { Runs, HasEnded, Vanished };  // Vanished: ended without a result

// Not thread-safe unless noted otherwise.
class Setups {
public:
    struct Owner {
        UpdateMachine& machine;
        UpdateValues& values;
        const StoredContent& content;
        UpdateStatistics& statistics;
        tuva::IServiceLocator& locator;
        tuva::ITracer* tracer;
        const tuva::windows::Event& stop;
        std::function<void(std::function<void()> task)> runTask;
        std::weak_ptr<void> life;  // a setup may outlive the logic
    };
    explicit Setups(Owner owner);

    // Downloads and installations end with an event. A presentation may end without a choice.
    void StartDownload();
    void ShowVersion();
    void StartInstallation();

    void CancelDownload();
    void Stop();     // promptly ends all steps, but not the setup's process
    void Release();  // also ignores further events of these steps
    void RemoveDistributive();
    bool IsMissing() const;  // the downloaded setup

    // Processes the result when the setup ends, or immediately if it already has.
    void WatchInstallation(std::uint32_t processId);
    // Can be called on any thread. Watches only the latest process, so that callers can't use up all threads.
    void WatchUsersSetup(std::uint32_t processId);

    // Returns false if there is no readable result.
    bool ProcessResult(SetupKind kind);
    // Does the same for a setup of the last run, or watches it if it is still running.
    LastSetup FollowLastRun(SetupKind kind);
    // Both remove the result, which `AfterUpgrade::Decide` must read first.
    void TakePendingResult();  // of a setup that the user started
    void TakeStoredResult();   // of the setup that installed this version

private:
    class Events;
    using Event = tuva::windows::Event;

    // Results of checking a downloaded setup.
    enum Verdict : std::uint32_t { kFits = 0, kOtherVersion = 4, kOtherProduct = 5, kUnreadable = 6 };

    tuva::ITracer* tracer() const { return owner_.tracer; }
    tuva::IServiceLocator& locator() const { return owner_.locator; }

    ProductUpdateTask& GetTask();
    void FinishDownload(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info);
    Verdict CheckDownloaded(const tuva::string16_t& path);
    Verdict CheckVersion(const tuva::string16_t& version);

    // If `number` is set, ignores the result once the task with this number is released.
    void Watch(std::uint32_t processId, SetupKind kind, std::optional<std::uint32_t> number = {},
               std::shared_ptr<Event> givenUp = nullptr);
    bool AwaitExit(std::uint32_t processId, const Event* givenUp) const;

    bool ProcessResult(SetupKind kind, const UpdateRegistryLocation& location);
    void Report(const SetupResult& result);

    const Owner owner_;
    UpdateValues& values_;
    const bool isBeta_;
    std::shared_ptr<ProductUpdateTask> task_;
    std::uint32_t number_ = 0;  // of the current task
    bool isFileUnfit_ = false;  // the downloaded setup can't be used

    std::mutex mutex_;  // guards `usersSetupGivenUp_`
    std::shared_ptr<Event> usersSetupGivenUp_;
};

}  // namespace bl::product_update
