#include "setups.h"

#include "bl/core/custom_build_info.h"
#include "bl/product_update/startup_resources.h"
#include "switches.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/process.h"
#include "tuva/windows/remove.h"
#include "update_machine.h"
#include "winapi/processes.h"

namespace bl::product_update {

using tuva::result_t;
using tuva::string16_t;

// Forwards the events of a setup, unless the logic has been destroyed or has released the setup.
class Setups::Events final : public ISetupEventsSink {
public:
    Events(Setups& setups, std::uint32_t number)
        : setups_(setups), life_(setups.owner_.life), number_(number) {}

    void OnSetupDownloaded() override { Tell(SetupDownloaded()); }
    result_t OnDownloadEvent(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info) override {
        Do([=](Setups& setups) { setups.FinishDownload(status, errorCode, info); });
        return tuva::sOk;
    }
    void OnInstallationStartFailed(result_t result) override { Tell(InstStartFailed{result}); }
    void OnInstallationStarted(std::uint32_t processId) override { Tell(InstStartSucceeded{processId}); }
    void OnInstallationLogs(const tuva::vector_t<string16_t>& paths) override {
        Tell(InstallationLogs{paths});
    }
    void OnInteractiveSetupStarted(std::uint32_t processId) override {
        Do([=](Setups& setups) { setups.Watch(processId, SetupKind::Presentation, setups.number_); });
    }

private:
    template <class Event>
    void Tell(Event event) {
        Do([event](Setups& setups) { setups.owner_.machine.Post(event); });
    }
    void Do(std::function<void(Setups&)> action) {
        const auto alive = life_.lock();
        if (!alive) return;
        setups_.owner_.machine.Post(Work{[&setups = setups_, number = number_, action = std::move(action)] {
            if (number == setups.number_) action(setups);
        }});
    }

    Setups& setups_;  // valid while the logic exists
    const std::weak_ptr<void> life_;
    const std::uint32_t number_;
};

Setups::Setups(Owner owner)
    : owner_(std::move(owner)),
      values_(owner_.values),
      isBeta_(tuva::GetEnvironmentStringFromLocator(&owner_.locator, u"%ProductStatus%") == u"beta") {}

// --- Running setups

ProductUpdateTask& Setups::GetTask() {
    if (!task_) {
        task_ = std::make_shared<ProductUpdateTask>(std::make_shared<Events>(*this, ++number_), locator(),
                                                    tuva::InterfacePtr(tracer()));
    }
    task_->EnsureSetupProcessWrapper();
    return *task_;
}

void Setups::StartDownload() {
    // An unsuitable setup is signed, so it wouldn't be replaced. Until now, its process may have locked it.
    if (std::exchange(isFileUnfit_, false)) RemoveDistributive();
    const result_t started = tuva::Guarded(tracer(), [&] {
        return GetTask().PostDownloadVerInfoOrDistr(values_.distributiveUrl.Get(), values_.isSetupDownloaded,
                                                    isBeta_);
    });
    if (Failed(started)) owner_.machine.Post(DownloadFinished{kNoDownloadStatus, Code(started)});
}

void Setups::ShowVersion() {
    // Remove the answer to an earlier presentation.
    std::ignore = PrepareUpdateStorageKey(locator());
    std::ignore = tuva::Guarded(tracer(), [&] {
        return GetTask().PostStartInteractive(values_.useSettingsFromInstalledVersion,
                                              values_.distributiveExecutionArguments.Get());
    });
}

void Setups::StartInstallation() {
    const result_t started = tuva::Guarded(tracer(), [&] {
        return GetTask().PostStartInstallation(values_.useSettingsFromInstalledVersion,
                                               values_.contentId.Get(), isBeta_, values_.isTfuWithoutReboot,
                                               values_.distributiveExecutionArguments.Get());
    });
    if (Failed(started)) owner_.machine.Post(InstStartFailed{started});
}

void Setups::CancelDownload() {
    if (task_) task_->CancelDownloading();
}
void Setups::Stop() {
    if (task_) task_->Stop();
}
void Setups::Release() {
    ++number_;
    if (const auto task = std::exchange(task_, nullptr)) task->Stop();
}

void Setups::RemoveDistributive() {
    values_.isSetupDownloaded = false;
    string16_t path = tuva::GetEnvironmentStringFromLocator(&locator(), u"%Temp%");
    if (path.empty()) {
        TUVA_TRACE(tracer(), 300) << "Can't remove the distributive: no temporary folder";
        return;
    }
    tuva::filesystem::PathAppend(path, u"Setup");
    const result_t result = tuva::filesystem::RemoveAll(path);
    TUVA_TRACE(tracer(), 700) << "Removed distr, path: " << path << ", res: " << result;
}

bool Setups::IsMissing() const {
    return tuva::filesystem::IsExists(values_.setupPath.Get()) == tuva::sFalse;
}

// --- Checking downloads

void Setups::FinishDownload(std::uint32_t status, std::uint32_t errorCode, const SetupInfo& info) {
    TUVA_TRACE(tracer(), 700) << "OnDownloadDistributiveFinished, result: " << status;
    if (status == kDownloaded) {
        status = kUnreadable;
        std::ignore = tuva::Guarded(tracer(), [&] { status = CheckDownloaded(info.distrPath); });
        isFileUnfit_ = status != kFits;
        if (status == kFits) {
            values_.isDistributiveDownloaded = true;
            values_.setupPath = info.distrPath;
            values_.setupSize = info.distrSize;
        }
    }
    owner_.machine.Post(DownloadFinished{status, errorCode});
}

// Checks whether the downloaded setup is the announced one.
Setups::Verdict Setups::CheckDownloaded(const string16_t& path) {
    const auto resources = tuva::Get<IStartupResourcesExtractor>(locator());
    string16_t version, product;
    tuva::Check(resources->GetStartupVersion(path, version));
    tuva::Check(resources->GetStartupString(path, product));
    if (const Verdict found = CheckVersion(version); found != kFits) return found;
    const string16_t expected = values_.newProductNameInternal;
    if (!expected.empty() && product == expected) return kFits;
    TUVA_TRACE(tracer(), 300) << "Got internal product name " << product << ", but expected " << expected;
    return kOtherProduct;
}

Setups::Verdict Setups::CheckVersion(const string16_t& version) {
    if (owner_.content.IsOemScenario()) {
        values_.newVersion = version;
        const string16_t running = GetEnvironmentStringOrThrow(locator(), u"%ProductVersion%");
        if (ParseVersion(running) < ParseVersion(version)) return kFits;
        TUVA_TRACE(tracer(), 300) << "Got version " << version << ", but expected a newer one";
        return kOtherVersion;
    }
    if (IsProductUpdateTestMode(locator())) return kFits;
    const string16_t expected = values_.newVersion;
    if (!expected.empty() && ParseVersion(expected) == ParseVersion(version)) return kFits;
    TUVA_TRACE(tracer(), 300) << "Got version " << version << ", but expected " << expected;
    return kOtherVersion;
}

// --- Waiting for setups

void Setups::WatchInstallation(std::uint32_t processId) {
    Watch(processId, SetupKind::Silent);
}

void Setups::WatchUsersSetup(std::uint32_t processId) {
    const auto givenUp = std::make_shared<Event>();
    tuva::Check(givenUp->Create(false));
    std::shared_ptr<Event> earlier;
    {
        const std::scoped_lock lock(mutex_);
        earlier = std::exchange(usersSetupGivenUp_, givenUp);
    }
    if (earlier) std::ignore = earlier->Set();
    Watch(processId, SetupKind::ByUser, std::nullopt, givenUp);
}

void Setups::Watch(std::uint32_t processId, SetupKind kind, std::optional<std::uint32_t> number,
                   std::shared_ptr<Event> givenUp) {
    owner_.runTask([=, this] {
        if (!AwaitExit(processId, givenUp.get())) return;
        owner_.machine.Post(Work{[=, this] {
            if (number && number != number_) {
                // The next start must not process the result of an offer that has ended.
                if (!owner_.content.Exists()) MakeSetupResultLocation(locator()).RemoveRegistryNode();
                return;
            }
            if (!ProcessResult(kind))
                owner_.machine.Post(InstallFinished{.wasSilent = kind == SetupKind::Silent});
        }});
    });
}

// Returns false if the product stops, `givenUp` is signaled, or a running process can't be opened.
bool Setups::AwaitExit(std::uint32_t processId, const Event* givenUp) const {
    using namespace winapi;
    TUVA_TRACE(tracer(), 700) << "Setup pid: " << processId;
    const tuva::windows::Handle process(OpenProcess(SYNCHRONIZE, FALSE, processId));
    if (!process) {
        const DWORD error = GetLastError();
        TUVA_TRACE(tracer(), 300) << "Failed to open process pid " << processId << ": " << error;
        return error == ERROR_INVALID_PARAMETER;  // the process has ended
    }
    const HANDLE events[] = {process.get(), owner_.stop.get(), givenUp ? givenUp->get() : HANDLE()};
    const DWORD met = WaitForMultipleObjects(givenUp ? 3 : 2, events, FALSE, INFINITE);
    if (met == WAIT_OBJECT_0) {
        TUVA_TRACE(tracer(), 700) << "Process finished, pid: " << processId;
    } else {
        TUVA_TRACE(tracer(), 700) << "Stop event";
    }
    return met == WAIT_OBJECT_0;
}

// --- Results

bool Setups::ProcessResult(SetupKind kind) {
    return ProcessResult(kind, kind == SetupKind::Silent ? MakeProductRegistryLocation(locator())
                                                         : MakeSetupResultLocation(locator()));
}

bool Setups::ProcessResult(SetupKind kind, const UpdateRegistryLocation& location) {
    constexpr std::uint32_t kInstallChosen = 0xE001003D;
    UpdateMachine& machine = owner_.machine;
    const auto result = ReadSetupResult(location, tracer());
    if (!result) return false;
    // A later start would mistake the answer for a failed installation.
    if (kind == SetupKind::Presentation) std::ignore = PrepareUpdateStorageKey(locator());
    TUVA_TRACE(tracer(), 700) << "Err cat: " << result->errorCategory << ", err code: " << result->errorCode
                              << ", was silent: " << result->wasSilent
                              << ", is retriable: " << result->isErrorRetriable
                              << ", is agreement wizard: " << (kind == SetupKind::Presentation)
                              << ", was installed from NC: " << result->wasStartedFromNC
                              << ", was OEM update scenario: " << result->wasOemUpdateScenario;
    if (!result->isErrorRetriable) {
        if (kind == SetupKind::Presentation) {
            result->errorCode == kInstallChosen ? machine.Post(NewVerScreenUpdBtn())
                                                : machine.Post(RemindMeLater());
            return true;
        }
        Report(*result);
        values_.lastUpdateErrorCat = result->errorCategory;
        values_.lastErrorTimeUtc = tuva::DateTime::Now();
    }
    machine.Post(InstallFinished{.wasSilent = kind == SetupKind::Silent,
                                 .errorCategory = result->errorCategory,
                                 .retryNotCounted = result->isErrorRetriable});
    return true;
}

void Setups::Report(const SetupResult& result) {
    UpdateReport report{.errorCategory = result.errorCategory, .errorCode = result.errorCode};
    if (result.errorCategory == SetupResult::kSuccess) {
        report.step = UpdateStep::Succeeded;
        report.campaignId = GetInstalledByTfuCampaignId(locator());
        const auto build = tuva::Get<ICustomBuildInfoProvider>(locator());
        if (Failed(build->GetApplicationId(report.applicationIdTo))) report.applicationIdTo = 0;
    } else {
        report.step = UpdateStep::Failed;
        report.campaignId = values_.contentId;
        report.applicationIdTo = values_.appIdTo;
        if (result.errorCategory != SetupResult::kNotInstalled) values_.isUpdateFailed = true;
    }
    owner_.statistics.Send(std::move(report));
}

LastSetup Setups::FollowLastRun(SetupKind kind) {
    // Look for the process before reading the result, in case the setup ends in between.
    const auto running = tuva::windows::ListProcessesByImagePath(values_.setupPath.Get());
    if (ProcessResult(kind)) return LastSetup::HasEnded;
    if (running.empty()) return LastSetup::Vanished;
    kind == SetupKind::Silent ? WatchInstallation(running.front()) : WatchUsersSetup(running.front());
    return LastSetup::Runs;
}

void Setups::TakePendingResult() {
    if (FollowLastRun(SetupKind::ByUser) != LastSetup::Runs)
        MakeSetupResultLocation(locator()).RemoveRegistryNode();
}

void Setups::TakeStoredResult() {
    for (const UpdateRegistryLocation& location : GetSetupResultLocations(locator())) {
        if (!ProcessResult(SetupKind::ByUser, location)) continue;
        location.RemoveRegistryNode();
        break;
    }
    values_.isForceUpdateInProgress = u"0";
}

}  // namespace bl::product_update
