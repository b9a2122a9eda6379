// The setups of a new version: this product fetches one, has it show the version, and installs it; the user
// may start one too. What becomes of them are events of the update's machine.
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

// Who started a setup. That decides where its result is, and what it means.
enum class SetupKind {
    Silent,        // the product, to install the new version
    ByUser,        // the user interface
    Presentation,  // the product, to show the new version
};

// A setup that an earlier run of the product has started.
enum class LastSetup { Runs, HasEnded, Vanished };  // the last one without a result

// For the machine's thread, unless it says otherwise.
class Setups {
public:
    // What they get of the logic whose part they are.
    struct Owner {
        UpdateMachine& machine;  // hears what becomes of them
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

    // Each ends with an event, but a presentation may end without a choice.
    void StartDownload();
    void ShowVersion();
    void StartInstallation();

    void CancelDownload();
    void Stop();     // all that runs, promptly
    void Release();  // the same, and what it still says is not heard any more
    void RemoveDistributive();
    bool IsMissing() const;  // what was fetched

    // When a setup has ended its result counts, also if that was before.
    void WatchInstallation(std::uint32_t processId);
    // Any thread. One at a time: the numbers come from outside.
    void WatchUsersSetup(std::uint32_t processId);

    // False when it has left none that can be read.
    bool ProcessResult(SetupKind kind);
    // The same for a setup of the last run. One that still goes on is watched.
    LastSetup FollowLastRun(SetupKind kind);
    // Both take the result away, from which the product also learns that it was upgraded.
    void TakePendingResult();  // of the setup that the user had started
    void TakeStoredResult();   // of whatever setup brought this version

private:
    class Events;
    using Event = tuva::windows::Event;

    // What the check of a setup says that was fetched.
    enum Verdict : std::uint32_t { kFits = 0, kOtherVersion = 4, kOtherProduct = 5, kUnreadable = 6 };

    tuva::ITracer* tracer() const { return owner_.tracer; }
    tuva::IServiceLocator& locator() const { return owner_.locator; }

    ProductUpdateTask& GetTask();
    void FinishDownload(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info);
    Verdict CheckDownloaded(const tuva::string16_t& path);
    Verdict CheckVersion(const tuva::string16_t& version);

    // Of a numbered setup only as long as it isn't released.
    void Watch(std::uint32_t processId, SetupKind kind, std::optional<std::uint32_t> number = {},
               std::shared_ptr<Event> givenUp = nullptr);
    bool AwaitExit(std::uint32_t processId, const Event* givenUp) const;

    bool ProcessResult(SetupKind kind, const UpdateRegistryLocation& location);
    void Report(const SetupResult& result);

    const Owner owner_;
    UpdateValues& values_;
    const bool isBeta_;
    std::shared_ptr<ProductUpdateTask> task_;
    std::uint32_t number_ = 0;  // of the task
    bool isFileUnfit_ = false;  // the fetched one

    std::mutex mutex_;  // guards the last member
    std::shared_ptr<Event> usersSetupGivenUp_;
};

}  // namespace bl::product_update
