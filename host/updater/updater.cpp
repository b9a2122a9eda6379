#include "updater.h"

#include "bl/product/task_profiles.h"
#include "bl/updater/auto_update.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/components_updater.h"
#include "bl/updater/legacy_events.h"
#include "bl/updater/update_check.h"
#include "bl/updater/update_controller.h"
#include "bl/updater/updater_events.h"
#include "host/framework/files.h"
#include "host/updatable_ui/product_modules_locks.h"
#include "host/updater/signatures.h"
#include "host/updater/update_index.h"
#include "hotfix_names.h"
#include "known_files.h"
#include "newest_index.h"
#include "replaced_files.h"
#include "source.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/thread_priority.h"
#include "winapi/machine/notices.h"
#include "winapi/sync.h"

namespace host::updater {
namespace {

using namespace ::updater;
using bl::product::TaskSessionState;
using tuva::Check;
using tuva::result_t;
using tuva::string16_t;

constexpr std::size_t kLargestSignature = 64 << 10;
constexpr std::uint32_t kGoodOutcome = 1, kBadOutcome = 2;

string16_t HeaderOf(const UpdaterClientIdentity& identity) {
    return tuva::text::Cast<string16_t>(
        "application=" + std::to_string(identity.applicationId) +
        "; request=" + std::to_string(identity.requestNumber) + "; installation=" +
        std::string(tuva::FormatGuid(identity.installationId)) + "; build=" + BuildOf(identity));
}

// Filters look like "app=vesp 21.26:componentid=A;B".
bool IsWanted(std::u16string_view component, std::u16string_view filters) {
    constexpr std::u16string_view kKey = u"componentid=";
    for (const std::u16string_view item : tuva::text::Split(filters, u":")) {
        if (!item.starts_with(kKey)) continue;
        for (const std::u16string_view name : tuva::text::Split(item.substr(kKey.size()), u";"))
            if (tuva::text::EqualsIgnoreCase(name, component)) return true;
    }
    return filters.empty();
}

FileRecord RecordOf(const UpdateFile& file, const string16_t& folder, const string16_t& component) {
    constexpr std::uint64_t kPerSecond = tuva::DateTime::kPerSecond;
    return {.fileName = file.name,
            .folder = folder,
            .marker = 1,
            .actions = file.actions,
            .restartDelay = std::min(file.restartDelay, ~std::uint64_t{0} / kPerSecond) * kPerSecond,
            .binaryReplaced = !file.hotfix.empty(),
            .componentName = file.hotfix.empty() ? component : file.hotfix};
}

// `move` installs the files, and restores the old ones if the check passed to it throws.
void InstallComponent(Host& host, const ComponentUpdate& update,
                      const std::function<void(const std::function<void()>&)>& move) {
    auto& listeners = host.Get<Events<IUpdateEvents>>();
    listeners.Fire(&IUpdateEvents::ComponentInstalling, update.componentName);
    auto modules = host.Get<ProductModulesLocks>().Hold();
    auto replacement = host.Get<Bases>().BeginReplacement();
    move([&] {
        result_t verdict = tuva::sOk;
        listeners.Fire([&](IUpdateEvents& listener) {
            if (Succeeded(verdict))
                verdict = tuva::Guarded(host.tracer.get(),
                                        [&] { return listener.CheckingComponentUpdate(update); });
        });
        if (Failed(verdict))
            throw tuva::ResultCodeException(verdict) << "the product rejects " << update.componentName;
    });
    replacement.reset();
    modules.reset();
    host.Get<Events<IUpdateProcessEvents>>().Fire(&IUpdateProcessEvents::OnComponentsUpdating, update);
    listeners.Fire(&IUpdateEvents::ComponentInstalled, update.componentName);
}

// The index contains no dates or properties of components.
struct OfferedComponent final : tuva::Implements<product_platform::IComponentInformation> {
    result_t GetComponentInformation(product_platform::ComponentInformation& component) override {
        component = {};
        return tuva::sOk;
    }
};

// All functions throw on failure, with 0x80000051 after a stop.
class UpdateRun {
public:
    UpdateRun(Host& host, const ost::UpdaterTaskSettings& task, const std::atomic<bool>& slow,
              std::stop_token stop)
        : host_(host), task_(task), slow_(slow), stop_(std::move(stop)) {
        FollowSpeed();
        FindSource();
        TellOfPeriods();
        TellStatistics(Statistics::ServerDateKnown);
    }
    ~UpdateRun() {
        std::ignore = TUVA_TRY(tracer(), known_.Flush());  // on failure, the next run reads some files again
        std::ignore = tuva::filesystem::RemoveAll(downloads_);
    }

    // A component that fails doesn't prevent the update of the others.
    void UpdateComponents() {
        result_t first = tuva::sOk;
        for (const Component& component : index_.components) {
            if (!IsWanted(component.name, task_.settings.filters)) continue;
            const result_t result = tuva::Guarded(tracer(), [&] { UpdateIfNeeded(component); });
            if (result == tuva::eOperationCancelled) Check(result);
            if (Succeeded(first)) first = result;
        }
        if (Failed(first)) throw tuva::ResultCodeException(first, u"not all components are up to date");
        // The module also accepts some codes for failures, but nothing defines their meaning. So failures are
        // reported only as failures of the task.
        TellStatistics(Statistics::UpdateFetched);
        TellStatistics(Statistics::UpdateEnded, Statistics::kCompleted);
    }

private:
    using Statistics = bl::updater::BasesRebuildStatistics;

    tuva::ITracer* tracer() const { return host_.tracer.get(); }

    // Other threads change `slow_`; this thread applies it at its next step.
    void FollowSpeed() {
        if (!slow_) return lowPriority_.reset();
        if (!lowPriority_) lowPriority_.emplace(winapi::THREAD_PRIORITY_LOWEST);
    }

    // --- Folders

    string16_t Expand(std::u16string_view folder) const {
        const string16_t path = tuva::GetEnvironmentStringImpl(host_.environment.get(), folder);
        if (!tuva::filesystem::IsAbsolute(path))
            throw tuva::ResultCodeException(tuva::ePathNotFound) << "there is no folder " << folder;
        return PathWithin(path, {});
    }

    string16_t FolderOf(const UpdateFile& file) const {
        switch (file.folder) {
            case Folder::Bases:
                return Expand(u"%Bases%");
            case Folder::Data:
                return Expand(settings_.dataFolder);
            case Folder::Patches:
                return Expand(u"%PatchFolder%");
            case Folder::Product:
                return Expand(settings_.baseFolder);
        }
        throw tuva::InvalidArgumentException();
    }

    // --- The index of a source, and notifications to the module

    // Reports the first of several failures, because explicitly configured sources come first.
    void FindSource() {
        NewestIndex newest;
        result_t first = tuva::sOk;
        bool isOld = false;
        for (Source& source : sources_) {
            UpdateIndex index;
            const result_t result = tuva::Guarded(tracer(), [&] { index = FetchIndex(source); });
            TUVA_TRACE(tracer(), 700) << "updater\tIndex of " << source.ShownName() << ": " << result;
            if (result == tuva::eOperationCancelled) Check(result);
            if (Succeeded(first)) first = result;
            if (Failed(result)) continue;
            if (newest.Accept(index)) {
                index_ = std::move(index);
                return std::swap(source, sources_.front());
            }
            TUVA_TRACE(tracer(), 300) << "updater\tThe index is of " << index.date << ", but one of "
                                      << newest.date() << " was accepted before";
            isOld = true;
        }
        if (!isOld)
            throw tuva::ResultCodeException(Failed(first) ? first : tuva::eNotFound,
                                            u"no source has a valid index");
        winapi::Notice("The offered updates are older than the last ones, so nothing changes.");
        index_.date = newest.date();
    }

    UpdateIndex FetchIndex(const Source& source) const {
        std::string text, signature;
        fetcher_.Fetch(source, settings_.indexFile, kLargestIndex, [&](auto piece) { text += piece; });
        fetcher_.Fetch(source, settings_.indexFile + kSignatureSuffix, kLargestSignature,
                       [&](auto piece) { signature += piece; });
        if (!CheckDetachedSignature(text, signature).IsGood())
            throw tuva::ResultCodeException(tuva::eInvalidSignature,
                                            u"the publisher hasn't signed the index");
        return ReadIndex(text);
    }

    // The update continues even if the module can't be notified.
    void TellOfPeriods() const {
        if (index_.successPeriod == 0 && index_.failurePeriod == 0) return;
        if (const auto product = tuva::TryGet<product_platform::IAutoUpdate>(*host_.locator))
            std::ignore = TUVA_TRY(
                tracer(), product->NotifyUpdateAutoPeriod({index_.successPeriod, index_.failurePeriod}));
    }

    void TellStatistics(Statistics::Event event, std::uint32_t resultCode = 0) const {
        using namespace product_platform;
        const Statistics record{event, resultCode, index_.date};
        std::ignore = tuva::Guarded(tracer(), [&] {
            return tuva::Get<ILegacyEventSinkStub>(*host_.locator)
                ->SendEvent({u"Updater", u"Updater"}, LegacyEventData::Of(record));
        });
    }

    // --- Components

    // The module stores hotfix names only when a run ends, and upgrades delete them. So installed hotfixes
    // without a stored name are reported again.
    void UpdateIfNeeded(Component component) {
        ComponentUpdate unnamed{.componentName = component.name};
        std::erase_if(component.files, [&](const UpdateFile& file) {
            if (IsUnwantedPatch(file)) return true;
            if (IsNeeded(file)) return false;
            if (!file.hotfix.empty() && !hotfixes_.Has(file.hotfix))
                unnamed.files.push_back(RecordOf(file, FolderOf(file), component.name));
            return true;
        });
        if (!unnamed.files.empty())
            host_.Get<Events<IUpdateProcessEvents>>().Fire(&IUpdateProcessEvents::OnComponentsUpdating,
                                                           unnamed);
        if (!component.files.empty() && !IsSkipped(component)) Update(component);
    }

    bool IsSkipped(const Component& component) const {
        const auto checker = tuva::Get<product_platform::IComponentsUpdateChecker>(*host_.locator);
        const result_t answer = checker->ShouldUpdateComponent(tuva::text::Utf16ToUtf8(component.name),
                                                               nullptr, *tuva::Make<OfferedComponent>());
        Check(answer);
        return answer != tuva::sOk;
    }

    bool IsUnwantedPatch(const UpdateFile& file) const {
        return !task_.settings.updatePatches && tuva::filesystem::MatchPathWithMask(file.name, u"*.msp");
    }

    bool IsNeeded(const UpdateFile& file) {
        const string16_t path = PathWithin(FolderOf(file), file.name);
        if (!task_.settings.verifyLocalFiles && known_.Has(path, file.sha256) &&
            tuva::filesystem::IsExists(path) != tuva::sFalse)
            return false;
        const bool current = IsOnDisk(file, path);
        current ? known_.Note(path, file.sha256) : known_.Forget(path);
        return !current;
    }

    bool IsOnDisk(const UpdateFile& file, const string16_t& path) {
        tuva::InterfacePtr<tuva::IIO> local;
        const result_t opened = OpenToRead(path, local);
        if (IsMissing(opened)) return false;
        Check(opened);
        std::uint64_t size = 0;
        Check(local->GetSize(size));
        if (size != file.size) return false;
        Sha256 hash;
        ReadInPieces(*local,
                     [&](std::string_view piece) { CheckStop(stop_), FollowSpeed(), hash.Add(piece); });
        return hash.Finish() == file.sha256;
    }

    // Any source will do, because the signed index contains the file's size and hash.
    void Download(const UpdateFile& file, const string16_t& path) const {
        result_t first = tuva::sOk;
        for (const Source& source : sources_) {
            const result_t result = tuva::Guarded(tracer(), [&] { DownloadFrom(source, file, path); });
            if (Succeeded(result)) return;
            TUVA_TRACE(tracer(), 300) << "updater\tNo " << file.name << " from " << source.ShownName();
            if (result == tuva::eOperationCancelled) Check(result);
            if (Succeeded(first)) first = result;
        }
        throw tuva::ResultCodeException(first) << "no source has a valid " << file.name;
    }

    void DownloadFrom(const Source& source, const UpdateFile& file, const string16_t& path) const {
        FileWriter copy(path);
        fetcher_.Fetch(source, LocationOf(file), file.size, [&](std::string_view piece) { copy.Add(piece); });
        if (copy.size() != file.size || copy.Finish() != file.sha256)
            throw tuva::ResultCodeException(tuva::eInvalidSignature)
                << "the index describes a different " << file.name;
    }

    void Update(const Component& component) {
        ComponentUpdate update{.componentName = component.name};
        std::vector<ReplacedFiles::Move> moves;
        for (const UpdateFile& file : component.files) {
            FollowSpeed();
            const string16_t folder = FolderOf(file);
            moves.push_back({PathWithin(downloads_, tuva::ToString16(moves.size())),
                             PathWithin(folder, file.name), file.actions,
                             hotfixes_.Has(file.hotfix) ? u"" : file.hotfix});
            update.files.push_back(RecordOf(file, folder, component.name));
            Download(file, moves.back().from);
        }
        CheckStop(stop_);

        FollowSpeed();
        Check(known_.Flush());
        InstallComponent(host_, update,
                         [&](const auto& check) { replaced_.Replace(component.name, moves, check); });
        for (std::size_t i = 0; i < moves.size(); ++i) known_.Note(moves[i].to, component.files[i].sha256);
        TUVA_TRACE(tracer(), 700) << "updater\tUpdated " << component.name << ", files: " << moves.size();
    }

    Host& host_;
    const ost::UpdaterTaskSettings& task_;
    const std::atomic<bool>& slow_;
    std::optional<tuva::windows::ThreadPriorityScope> lowPriority_;
    const std::stop_token stop_;
    const tuva::UpdaterFacadeSettings settings_ = tuva::Cast<tuva::UpdaterFacadeSettings>(
        host_.services->GetStartSettings(u"UpdaterFacadeProxyFactory"));
    // Used only by this run, and deleted when it ends.
    const string16_t downloads_ =
        PathWithin(Expand(settings_.downloadFolder.empty() ? settings_.tempFolder : settings_.downloadFolder),
                   u"update");
    const Fetcher fetcher_{*host_.locator, HeaderOf(AskForIdentity(host_)), stop_};
    const HotfixNames hotfixes_{*host_.locator};  // names from this run are added when it ends
    ReplacedFiles replaced_;
    KnownFiles known_;
    std::vector<Source> sources_ = ListSources(task_, *host_.locator);  // the source of the index comes first
    UpdateIndex index_;
};

// Doesn't report hotfixes to listeners, because they would add them again.
void RollBackComponents(Host& host, const std::stop_token& stop) {
    ReplacedFiles replaced;
    HotfixNames hotfixes(*host.locator);
    KnownFiles known;
    const auto components = replaced.List();
    if (components.empty())
        throw tuva::ResultCodeException(tuva::eNotFound, u"there are no files to restore");
    for (const auto& [name, entries] : components) {
        CheckStop(stop);
        ComponentUpdate update{.componentName = name};
        for (const ReplacedFiles::Entry& entry : entries) {
            const UpdateFile file{.name = string16_t(tuva::filesystem::GetFileName(entry.path)),
                                  .actions = entry.actions};
            update.files.push_back(RecordOf(file, tuva::filesystem::GetParentPath(entry.path), name));
            known.Forget(entry.path);
        }
        Check(known.Flush());
        InstallComponent(host, update, [&](const auto& check) { replaced.RollBack(name, check); });
        for (const ReplacedFiles::Entry& entry : entries) hotfixes.Remove(entry.hotfix);
        TUVA_TRACE(host.tracer.get(), 700)
            << "updater\tRolled back " << name << ", files: " << entries.size();
    }
}

void TellOfEnd(Host& host, std::string_view task, result_t result) {
    const bool good = Succeeded(result);
    host.Get<Events<IUpdateProcessEvents>>().Fire(&IUpdateProcessEvents::OnUpdateFinished, good);
    if (task == product_platform::kUpdaterTask)  // a rollback contacts no server
        host.Get<Events<IUpdateCheckInfoEvents>>().Fire(
            &IUpdateCheckInfoEvents::OnUpdateCheckInfo, result,
            UpdateCheckInfo{UpdateCheckResult{good ? kGoodOutcome : kBadOutcome, result}});
    const auto reason = good                                  ? TaskSessionState::kFinished
                        : result == tuva::eOperationCancelled ? TaskSessionState::kStopped
                                                              : TaskSessionState::kMalfunction;
    host.Get<Events<IUpdaterTaskStateEvent>>().Fire(&IUpdaterTaskStateEvent::OnTaskStateChanged, 0, task, 0,
                                                    TaskSessionState{TaskSessionState::kOver, reason});
}

}  // namespace

ost::error_t Updater::Run(const ost::Serializable* settings, std::stop_token stop) {
    const std::unique_lock alone(running_, std::try_to_lock);
    if (!alone) return ost::eNotReady;
    std::optional<UpdateRun> run;
    result_t result = tuva::Guarded(host_.tracer.get(), [&] {
        const auto* const task = dynamic_cast<const ost::UpdaterTaskSettings*>(settings);
        if (!task) throw tuva::ResultCodeException(tuva::eWrongSettingsType);
        slow_ = task->settings.useLowIoMode;
        run.emplace(host_, *task, slow_, stop);
    });
    // Also fired without a source. Otherwise, listeners would handle the previous run again at the end.
    host_.Get<Events<IUpdateProcessEvents>>().Fire(&IUpdateProcessEvents::OnUpdateStarted);
    if (run) result = tuva::Guarded(host_.tracer.get(), [&] { run->UpdateComponents(); });
    run.reset();
    TellOfEnd(host_, product_platform::kUpdaterTask, result);
    return ost_tuva::TuvaResultToOstrelError(result);
}

void Updater::ChangeSettings(const ost::Serializable& settings) {
    if (const auto* const task = dynamic_cast<const ost::UpdaterTaskSettings*>(&settings))
        slow_ = task->settings.useLowIoMode;
}

ost::error_t Updater::RollBack(std::stop_token stop) {
    const std::unique_lock alone(running_, std::try_to_lock);
    if (!alone) return ost::eNotReady;
    host_.Get<Events<IUpdateProcessEvents>>().Fire(&IUpdateProcessEvents::OnUpdateStarted);
    const result_t result = tuva::Guarded(host_.tracer.get(), [&] { RollBackComponents(host_, stop); });
    TellOfEnd(host_, product_platform::kRollbackTask, result);
    return ost_tuva::TuvaResultToOstrelError(result);
}

UpdaterClientIdentity AskForIdentity(Host& host) {
    tuva::any_struct_t identity;
    if (const result_t result = tuva::Get<IUpdaterIdentity>(*host.locator)->GetClientIdentity(identity);
        Failed(result))
        throw tuva::ResultCodeException(result, u"the installation has no identity");
    return tuva::Cast<UpdaterClientIdentity>(identity);
}

std::string BuildOf(const UpdaterClientIdentity& identity) {
    return tuva::text::Join(identity.buildNumber, ".",
                            [](std::uint32_t part) { return std::to_string(part); });
}

}  // namespace host::updater
