// Tells the maker of new product states, failed tasks, the updater's errors and crashes after an update, and
// sends what other logics have to report. Everything runs on the thread that brings it.
#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_sync_data.h"
#include "bl/core/scheduler.h"
#include "bl/error_reports/dump_events.h"
#include "bl/notifications/product_states.h"
#include "bl/statistics/browser_statistics.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/statistics/error_watch_cache.h"
#include "bl/statistics/feature_usage.h"
#include "bl/statistics/statistics_sender.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/legacy_events.h"
#include "bl/updater/update_state.h"
#include "ostrel/records/profile.h"
#include "scrub_url.h"
#include "tuva/expect.h"
#include "tuva/host/bases_info.h"
#include "tuva/host/url_categorizer.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using error_reporting::IErrorReportingEvents;
using tuva::DateTime;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;
using tuva::string8_t;
using tuva::trace::WriteHex32;

constexpr std::uint32_t kFirstScanSchedule = 0xA30BC22A;
constexpr Schedule::Duration kFirstScanAfterStart = 300s, kFirstScanAfterProtection = 5s;
constexpr Schedule::Duration kDumpsAfterUpdate = 24h;

enum ErrorType : std::uint32_t {
    kProductState = 1,
    kFailedProfile = 4,
    kUpdaterError = 5,
    kSafeBankingError = 6
};

constexpr char kProtection[] = "Protection";
constexpr ost::TaskState kSwitchedOff{0xD0};
constexpr std::string_view kUnreportedStates[] = {"ProductGamingMode",  "ProductLightDndMode",
                                                  "ProductFullDndMode", "NotImportantTasksDisabled",
                                                  "TasksMalfunction",   "AntiSpamNeedTraining"};

using UpdaterMessage = updater::BasesRebuildStatistics;
constexpr std::uint32_t kUpdaterErrorCodesForErrorInfo[] = {0x85DC0006, 0x05DC000B, 0x05DC000C, 0x85DC000E,
                                                            0x85DC0011, 0x85DC0015, 0x85DC0016, 0x85DC001C,
                                                            0x85DC001D, 0x85DC001E, 0x85DC0026, 0x05DC0027};

std::uint32_t LevelOf(result_t result) {
    return Failed(result) ? 300 : 700;
}

DateTime OrZero(DateTime time) {
    return time.IsValid() ? time : DateTime();
}

bool IsWellFormed(std::u16string_view text) {
    for (tuva::text::Utf16CharConverter characters(text); !characters.AtEnd();)
        if (characters.Decode() == U'\uFFFD') return false;
    return true;
}

class StatisticsLogic final
    : public Logic<StatisticsLogic, Requires<IScheduler, IUpdateState, IFeatureUsageControlFactory>,
                   Uses<tuva::IAVBasesInfoProvider2, tuva::IUrlCanonicalizer, tuva::UrlCategorizer>,
                   Serves<IPasswordEventStatistics, ISafeBrowserStatistics, IErrorInfoStatisticsSender>,
                   Listens<ILegacyEventSinkStubEvents, IErrorReportingEvents>,
                   CreatedBy<IProductStateChangedEvent, IStartupEvent, IGoingToStopEvent, ISetSettingsEvent,
                             IProductSettingsChangedEvent, IScheduledEvent, IInitFinishedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x18C79D60};
    static constexpr char kName[] = "stat";

    explicit StatisticsLogic(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<ILegacyEventSinkStubEvents>(&legacyEvents_);
        AddConnection(this->context().dispatcher->RegisterHandler(
            MessageDispatcher::Mode::Listening, MessageDispatcher::Target::TaskManager,
            ost::MessageClass::Profiles,
            [this](const ost::Message& message) {
                const auto* const profile = ost::Cast<ost::cProfileBase>(message.record());
                if (profile && message.id == ost::kProfileStateChanged)
                    std::ignore = Guarded([&] { OnProfileStateChanged(*profile); });
                return ost::sOk;
            },
            GetWeakSelf()));
    }

    // --- What other logics report

    result_t SendErrorInfo(const ErrorInfo& error) override {
        return Answer([&] { return CompleteAndSend(error); });
    }

    result_t SendPasswordEvent(std::uint8_t scenarioEvent) override {
        return Guarded([&] { return SendIfWanted(PasswordEvent{scenarioEvent}); });
    }

    result_t SendSafeBankingError(std::uint32_t code, std::uint32_t detail) override {
        return Answer([&] {
            const result_t sent = SendErrorEvent(
                {.error_type = kSafeBankingError, .error_system = code, .error_detail = detail});
            TUVA_TRACE(tracer(), LevelOf(sent))
                << "SafeBanking error code (" << WriteHex32{code} << ") and detail (" << detail
                << ") was sent. Status: " << WriteHex32{Code(sent)};
            return sent;
        });
    }

    result_t SendUserUrlChange(std::string_view url, std::uint32_t editAction,
                               std::uint32_t urlAction) override {
        return SendUrlChange(url, {},
                             {.editAction = editAction, .urlAction = urlAction, .isPersistentChange = true});
    }

    result_t SendUserUrlChangeWithReferer(std::string_view url, std::string_view referer,
                                          std::uint32_t urlAction, bool keep,
                                          bool isPersistentChange) override {
        return SendUrlChange(url, referer,
                             {.editAction = keep ? 0u : 1u,
                              .urlAction = urlAction,
                              .changeInitiator = 1,
                              .isPersistentChange = isPersistentChange});
    }

    result_t SendSafeBrowserLaunch(const SafeBrowserLaunchInfo& info) override {
        return Answer([&] {
            const bool launched = info.launchResult >= 0;
            const SafeBrowserLaunch launch{
                .isTrustedEnvironment = info.isTrustedEnvironment,
                .launchDuration = info.launchDuration,
                .launchedFromBrowserType = info.launchedFromBrowserType,
                .safeBrowserType = info.safeBrowserType,
                .launchType = static_cast<std::uint8_t>(launched ? 0 : 2),
                .browserLaunchResult = static_cast<std::uint32_t>(info.launchResult),
                .url = ScrubUrl(info.url),
                .referer = ScrubUrl(info.referer),
                .wasProfileCopied = info.wasProfileCopied};
            TUVA_TRACE(tracer(), 700)
                << "Send safe browser launch statistics; url " << launch.url << " referer: " << launch.referer
                << " isTrustedEnvironment: " << launch.isTrustedEnvironment
                << " duration: " << launch.launchDuration
                << " launchedFromBrowserType: " << launch.launchedFromBrowserType
                << " safeBrowserType: " << launch.safeBrowserType
                << " launchResult: " << WriteHex32{launch.browserLaunchResult};
            RecordBrowserUsage(launched ? "LaunchSucceeded" : "LaunchFailed", launched);
            return SendIfWanted(launch);
        });
    }

    result_t OnSafeBrowserLaunchRequestFromExtension() override {
        return Answer([&] { return RecordBrowserUsage("SafeBrowserLaunchRequestfromExtension", true), sOk; });
    }

    // --- The product's life

    result_t OnStartup(bool) override {
        std::scoped_lock lock(generalLock_);
        return Subscribe<IErrorReportingEvents>(&dumpEvents_);
    }

    result_t OnInitFinished() override {
        if (initialised_.exchange(true)) return sOk;
        std::ignore = productInfo_.Initialise();
        std::ignore = Guarded([&] { PlanFirstScan(kFirstScanAfterStart); });
        return Guarded([&] {
            errorWatch_.Flush();
            TUVA_TRACE(tracer(), 700) << "statistics initialization finished";
        });
    }

    result_t OnSetSettings(const ost::Serializable& record) override {
        if (const auto* const settings = ost::Cast<ost::cBLSettingsBase>(&record))
            sendUpdaterErrorCodes_ = settings->sendUpdaterErrorCodes != 0;
        return sOk;
    }
    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        return OnSetSettings(now);
    }

    result_t OnGoingToStop() override {
        const result_t removed = Guarded([&] { std::ignore = Get<IScheduler>().Remove(kFirstScanSchedule); });
        std::scoped_lock lock(generalLock_);
        for (Cookie* const cookie : {&legacyEvents_, &dumpEvents_})
            if (*cookie != kNoCookie) std::ignore = UnsubscribeByCookie(*cookie);
        return removed;
    }

    // --- Product states. Those of the first minutes come and go, and tell nothing.

    result_t OnScheduledEvent(std::uint32_t id) override {
        // Before the initialisation it is the schedule of a run that was killed.
        if (id != kFirstScanSchedule || !initialised_ || scanning_.exchange(true)) return sOk;
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "StartTraceProductState: Process current product state";
            ProcessProductStates();
            TUVA_TRACE(tracer(), 700) << "StartTraceProductState: Finish processing current product state";
        });
    }

    result_t OnProductStateChanged(const ProductStateChange&) override {
        TUVA_TRACE(tracer(), 700) << "OnProductStateChanged: status is changed";
        std::ignore = productInfo_.UpdateDynamicData();
        if (scanning_) return Guarded([&] { ProcessProductStates(); });
        TUVA_TRACE(tracer(), 700) << "OnProductStateChanged: It's no time to send statistics yet";
        return sOk;
    }

    // --- The updater

    result_t OnEvent(const LegacyEvent&, const LegacyEventData& data) override {
        const auto* const message = data.As<UpdaterMessage>();
        if (!message) return sOk;
        return Guarded([&] {
            switch (message->eventCode) {
                case UpdaterMessage::UpdateFetched:
                case UpdaterMessage::ServerDateKnown:
                    return NoteUpdateDate(*message);
                case UpdaterMessage::BasesRebuilt:
                    return ReportUpdaterErrorCode(message->resultCode), sOk;
                case UpdaterMessage::UpdateEnded:
                    ReportUpdaterErrorCode(message->resultCode);
                    return NoteEndOfUpdate(), sOk;
                default:
                    return sOk;
            }
        });
    }

    // --- Crashes

    result_t OnNewDump(const string16_t& process, const string16_t& module, bool kernelDump,
                       DateTime dumpTime) override {
        return Guarded([&] {
            const DateTime updated = Get<IUpdateState>().GetLastUpdateTime();
            TUVA_TRACE(tracer(), 700) << "New dump received in statistics: process " << process << ", module "
                                      << module << ", kernel dump " << (kernelDump ? "yes" : "no")
                                      << ", dump time " << dumpTime << ", last update time " << updated;
            if (!TUVA_EXPECT(tracer(), dumpTime.IsValid() && IsWellFormed(process) && IsWellFormed(module)))
                return tuva::eInvalidArgument;
            // Signed: a dump from before the update counts. No update at all is the time -1, long ago.
            if (static_cast<std::int64_t>(dumpTime.ticks() - updated.ticks()) > kDumpsAfterUpdate.count())
                return sOk;

            const result_t sent = AsEvent(errorWatch_.SendProductDump(
                {.dump_type = kernelDump ? 1u : 2u,
                 .root_index_file_name = UpdateRoot(),
                 .update_date_local = installedUpdateDate_,
                 .fault_process_name = string16_t(tuva::filesystem::GetFileName(process)),
                 .fault_module_name = module,
                 .last_update_time = OrZero(updated),
                 .dump_create_time = dumpTime}));
            TUVA_TRACE(tracer(), LevelOf(sent)) << "Dump sending result: " << WriteHex32{Code(sent)};
            return sOk;
        });
    }
    result_t OnNewDumpsChecked(bool) override { return sOk; }

private:
    // Results are read as codes of the older framework, where 1 is plain success.
    template <class Send>
    result_t Answer(Send send) const {
        return ost_tuva::OstrelErrorToTuvaResult(ost::error_t{Code(Guarded(send))});
    }

    // --- Sending

    template <class Record>
    result_t SendIfWanted(const Record& record) const {
        ErrorWatchCache::Sender sender;
        if (errorWatch_.CheckStream(DefaultStreamId(Record::kSerId), sender) != sOk) return sOk;
        return sender->Send({&record, &tuva::DescriptorOf<Record>()});
    }

    result_t AsEvent(result_t sent) const {
        if (Failed(sent)) {
            TUVA_TRACE(tracer(), 300)
                << "Failed to send event via ZEPH transport: " << WriteHex32{Code(sent)};
            return sent;
        }
        TUVA_TRACE(tracer(), 700) << "Event has been sent via ZEPH transport";
        return tuva::Result(Code(ost::sDecided));
    }

    result_t SendErrorEvent(const ErrorInfo& error) { return AsEvent(CompleteAndSend(error)); }

    result_t CompleteAndSend(const ErrorInfo& error) {
        return errorWatch_.SendProductError(
            [&](ProductErrorInfo& record) { record.error_info = Completed(error); });
    }

    ErrorInfo Completed(ErrorInfo error) {
        {
            std::scoped_lock lock(datesLock_);
            error.update_date_local = installedUpdateDate_;
            error.update_date_server = serverUpdateDate_;
        }
        error.root_index_file_name = UpdateRoot();
        error.last_update_time = OrZero(Get<IUpdateState>().GetLastUpdateTime());
        error.bases_release_date = BasesReleaseDate();
        TUVA_TRACE(tracer(), 800) << "[error_type=" << error.error_type
                                  << "];[error_system=" << error.error_system
                                  << "];[error_detail=" << error.error_detail
                                  << "];[error_info=" << error.error_info
                                  << "];[root_index_file_name=" << error.root_index_file_name
                                  << "];[update_date_local=" << error.update_date_local
                                  << "];[update_date_server=" << error.update_date_server
                                  << "];[last_update_time=" << error.last_update_time
                                  << "];[bases_release_date=" << error.bases_release_date << "];";
        return error;
    }

    string16_t UpdateRoot() const {
        return tuva::GetEnvironmentStringImpl(context().environment.get(), u"%UpdateRoot%");
    }

    DateTime BasesReleaseDate() {
        auto* const provider = Find<tuva::IAVBasesInfoProvider2>();
        if (!provider) {
            TUVA_TRACE(tracer(), 500) << "Bases info provider not available";
            return {};
        }
        tuva::BasesInfo bases;
        const result_t result = provider->GetBasesInfo(bases);
        if (Succeeded(result)) return bases.date;
        TUVA_TRACE(tracer(), 300) << "Failed to get bases info: " << WriteHex32{Code(result)};
        return {};
    }

    // --- Product states and tasks

    void PlanFirstScan(Schedule::Duration delay) {
        std::ignore = TUVA_TRY(
            tracer(),
            Get<IScheduler>().Add(Schedule(kFirstScanSchedule, "ProductStateTraceStart").OnceAfter(delay)));
    }

    void ProcessProductStates() {
        for (const string8_t& state : TakeNewStates()) {
            TUVA_TRACE(tracer(), 500) << "ProcessProductStates: new state: " << state;
            if (FilterProductState(state)) {
                std::ignore = SendErrorEvent(
                    {.error_type = kProductState, .error_info = tuva::text::Cast<string16_t>(state)});
            } else {
                TUVA_TRACE(tracer(), 700) << "ProcessProductStates: state " << state << " is filtered out";
            }
        }
    }

    tuva::vector_t<string8_t> TakeNewStates() {
        tuva::vector_t<string8_t> states;
        const auto provider = tuva::TryGet<IProductStateProvider>(*context().locator);
        if (!TUVA_EXPECT(tracer(), !!provider) ||
            !TUVA_EXPECT(tracer(), Succeeded(provider->GetStates(states))))
            states.clear();

        std::scoped_lock lock(statesLock_);
        const auto known = std::exchange(knownStates_, {states.begin(), states.end()});
        std::erase_if(states, [&](const string8_t& state) { return known.contains(state); });
        return states;
    }

    // True: it is worth a report.
    bool FilterProductState(std::string_view state) const {
        if (std::ranges::count(kUnreportedStates, state)) return false;
        if (state != "ProtectionNotRunning" && state != "TasksNotRunning") return true;

        ost::cProfileBase protection;
        const ost::error_t read =
            context().container->GetTaskManager()->GetProfileInfo(kProtection, protection);
        if (Failed(read)) {
            TUVA_TRACE(tracer(), 700)
                << "FilterProductState: Can't get protection profile, " << WriteHex32{Code(read)};
            return true;
        }
        TUVA_TRACE(tracer(), 700) << "FilterProductState: protection state = "
                                  << WriteHex32{static_cast<std::uint32_t>(protection.state)};
        return protection.state != ost::TaskState::Starting && protection.state != kSwitchedOff;
    }

    void OnProfileStateChanged(const ost::cProfileBase& profile) {
        TUVA_TRACE(tracer(), 700) << "Profile State changed notification, profile = " << profile.name
                                  << ", state = " << WriteHex32{static_cast<std::uint32_t>(profile.state)};
        const string16_t name(profile.name.data(), profile.name.size());
        std::unique_lock lock(profilesLock_);
        if (profile.state == ost::TaskState::Running) {
            reportedFailedProfiles_.erase(name);
            lock.unlock();
            if (profile.name.Equals(kProtection)) PlanFirstScan(kFirstScanAfterProtection);
        } else if (profile.state == ost::TaskState::Failed && reportedFailedProfiles_.insert(name).second) {
            lock.unlock();
            std::ignore = SendErrorEvent(
                {.error_type = kFailedProfile, .error_detail = profile.result, .error_info = name});
        }
    }

    // --- The updater

    // A date goes into every later report, so a malformed one would spoil them all.
    result_t NoteUpdateDate(const UpdaterMessage& message) {
        if (!TUVA_EXPECT(tracer(), IsWellFormed(message.text))) return tuva::eInvalidArgument;
        std::scoped_lock lock(datesLock_);
        if (message.eventCode == message.UpdateFetched) return pendingUpdateDate_ = message.text, sOk;
        serverUpdateDate_ = message.text;
        pendingUpdateDate_.clear();
        return sOk;
    }

    void NoteEndOfUpdate() {
        std::scoped_lock lock(datesLock_);
        serverUpdateDate_.clear();
        if (!pendingUpdateDate_.empty()) installedUpdateDate_ = std::exchange(pendingUpdateDate_, {});
    }

    void ReportUpdaterErrorCode(std::uint32_t code) {
        if (!sendUpdaterErrorCodes_) {
            TUVA_TRACE(tracer(), 700) << "Sending of the updater error codes is disabled";
        } else if (code != UpdaterMessage::kCompleted &&
                   !std::ranges::count(kUpdaterErrorCodesForErrorInfo, code)) {
            TUVA_TRACE(tracer(), 300)
                << "Updater error code (" << WriteHex32{code} << ") was not found in the set for sending";
        } else {
            const result_t sent = SendErrorEvent({.error_type = kUpdaterError, .error_system = code});
            TUVA_TRACE(tracer(), LevelOf(sent))
                << "Updater error code (" << WriteHex32{code}
                << ") for ErrorInfo was sent. Status: " << WriteHex32{Code(sent)};
        }
    }

    // --- The secure browser

    result_t SendUrlChange(std::string_view url, std::string_view referer, UserUrlChange change) {
        return Answer([&] {
            change.url = ScrubUrl(url);
            change.referer = ScrubUrl(referer);
            change.inBases = CategorizeUrl(url);
            return errorWatch_.SendUrlChange(change);
        });
    }

    // The bases are on this machine, and may know a URL by its query.
    bool CategorizeUrl(std::string_view url) {
        bool inBases = false;
        const result_t rc = Guarded([&] {
            string8_t canonical;
            const result_t result = Get<tuva::IUrlCanonicalizer>().Canonicalize(
                url, tuva::IUrlCanonicalizer::kForBases, canonical);
            return Failed(result) ? result : Get<tuva::UrlCategorizer>().IsInBases(canonical, inBases);
        });
        if (Succeeded(TUVA_TRY(tracer(), rc))) return inBases;
        TUVA_TRACE(tracer(), 300) << "CategorizeUrl error ";
        return false;
    }

    void RecordBrowserUsage(const char* funnel, bool succeeded) {
        constexpr std::uint32_t kProtectionGroup = 5, kSucceeded = 2, kFailed = 3;
        tuva::InterfacePtr<IProtectionUsageControl> control;
        if (Failed(TUVA_TRY(tracer(), Get<IFeatureUsageControlFactory>().CreateProtectionUsageControl(
                                          u"Coffrel", control))))
            return;
        std::ignore =
            TraceFailure(tracer(),
                         control->AddUiStatistic(kProtectionGroup, succeeded ? kSucceeded : kFailed, {},
                                                 tuva::any_struct_t(SafeBrowserFunnel{funnel})),
                         "featureUsageControl->AddUiStatistic(event_group::Protection, action, {}, data)");
    }

    StatisticsProductInfo productInfo_{*context().locator};
    ErrorWatchCache errorWatch_{*context().locator, productInfo_};
    std::atomic<bool> initialised_ = false, scanning_ = false, sendUpdaterErrorCodes_ = true;
    Cookie legacyEvents_ = kNoCookie, dumpEvents_ = kNoCookie;  // under the general lock

    std::mutex datesLock_;
    string16_t pendingUpdateDate_, serverUpdateDate_;
    PersistentParam<string16_t> installedUpdateDate_{*this, {"Statistics", "InstalledUpdateDate"}};

    std::mutex statesLock_;
    std::set<string8_t> knownStates_;

    std::mutex profilesLock_;
    std::set<string16_t> reportedFailedProfiles_;  // until they run again
};

}  // namespace

extern const LogicRegistryRecord kStatisticsLogic = LogicRegistryRecord::Of<StatisticsLogic>();

}  // namespace bl::statistics
