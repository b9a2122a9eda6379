// Passes the product's events to the reporters, which inform the vendor, and sends the reports of other
// logics. Everything runs on the calling thread.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/message_dispatcher.h"
#include "bl/core/scheduler.h"
#include "bl/error_reports/dump_events.h"
#include "bl/notifications/product_states.h"
#include "bl/statistics/browser_statistics.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/statistics/feature_usage.h"
#include "bl/updater/bases_rebuild_statistics.h"
#include "bl/updater/legacy_events.h"
#include "bl/updater/update_state.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "reporters.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using error_reporting::IErrorReportingEvents;
using tuva::DateTime;
using tuva::result_t;
using tuva::sOk;
using tuva::trace::WriteHex32;

constexpr std::uint32_t kFirstScanSchedule = 0xA30BC22A;
constexpr Schedule::Duration kFirstScanAfterStart = 300s, kFirstScanAfterProtection = 5s;
constexpr std::uint32_t kSafeBankingError = 6;  // type of error

class StatisticsLogic final
    : public Logic<StatisticsLogic, Requires<IScheduler, IUpdateState, IFeatureUsageControlFactory>,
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

    // --- Reports of other logics

    result_t SendErrorInfo(const ErrorInfo& error) override {
        return AnswerAsOstrel(tracer(), [&] { return errors_.SendInfo(error); });
    }

    result_t SendPasswordEvent(std::uint8_t scenarioEvent) override {
        return Guarded([&] { return errorWatch_.SendIfWanted(PasswordEvent{scenarioEvent}); });
    }

    result_t SendSafeBankingError(std::uint32_t code, std::uint32_t detail) override {
        return AnswerAsOstrel(tracer(), [&] {
            const result_t sent =
                errors_.Send({.error_type = kSafeBankingError, .error_system = code, .error_detail = detail});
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
        return AnswerAsOstrel(tracer(), [&] { return browser_.SendLaunch(info); });
    }

    result_t OnSafeBrowserLaunchRequestFromExtension() override {
        return AnswerAsOstrel(tracer(), [&] {
            return browser_.RecordUsage("SafeBrowserLaunchRequestfromExtension", true), sOk;
        });
    }

    // --- Events of the product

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
            updater_.Enable(settings->sendUpdaterErrorCodes != 0);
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

    // --- Product states. Reports begin with the first scan, because earlier states may be temporary.

    result_t OnScheduledEvent(std::uint32_t id) override {
        // A killed run leaves its schedule behind, which may fire before the initialization.
        if (id != kFirstScanSchedule || !initialised_ || scanning_.exchange(true)) return sOk;
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "StartTraceProductState: Process current product state";
            states_.Process();
            TUVA_TRACE(tracer(), 700) << "StartTraceProductState: Finish processing current product state";
        });
    }

    result_t OnProductStateChanged(const ProductStateChange&) override {
        TUVA_TRACE(tracer(), 700) << "OnProductStateChanged: status is changed";
        std::ignore = productInfo_.UpdateDynamicData();
        if (scanning_) return Guarded([&] { states_.Process(); });
        TUVA_TRACE(tracer(), 700) << "OnProductStateChanged: It's no time to send statistics yet";
        return sOk;
    }

    // --- Updater and crashes

    result_t OnEvent(const LegacyEvent&, const LegacyEventData& data) override {
        const auto* const message = data.As<updater::BasesRebuildStatistics>();
        return message ? Guarded([&] { return updater_.OnMessage(*message); }) : sOk;
    }

    result_t OnNewDump(const tuva::string16_t& process, const tuva::string16_t& module, bool kernelDump,
                       DateTime dumpTime) override {
        return Guarded([&] {
            return crashes_.OnNewDump(process, module, kernelDump, dumpTime,
                                      Get<IUpdateState>().GetLastUpdateTime());
        });
    }
    result_t OnNewDumpsChecked(bool) override { return sOk; }

private:
    result_t SendUrlChange(std::string_view url, std::string_view referer, const UserUrlChange& change) {
        return AnswerAsOstrel(tracer(), [&] { return browser_.SendUrlChange(url, referer, change); });
    }

    void PlanFirstScan(Schedule::Duration delay) {
        std::ignore = TUVA_TRY(
            tracer(),
            Get<IScheduler>().Add(Schedule(kFirstScanSchedule, "ProductStateTraceStart").OnceAfter(delay)));
    }

    void OnProfileStateChanged(const ost::cProfileBase& profile) {
        TUVA_TRACE(tracer(), 700) << "Profile State changed notification, profile = " << profile.name
                                  << ", state = " << WriteHex32{static_cast<std::uint32_t>(profile.state)};
        tasks_.OnStateChanged(profile);
        if (profile.state == ost::TaskState::Running && profile.name.Equals("Protection"))
            PlanFirstScan(kFirstScanAfterProtection);
    }

    StatisticsProductInfo productInfo_{*context().locator};
    ErrorWatchCache errorWatch_{*context().locator, productInfo_};
    ErrorEvents errors_{*this, errorWatch_, [this] { return Get<IUpdateState>().GetLastUpdateTime(); }};
    StateReporter states_{*this, errors_};
    TaskReporter tasks_{errors_};
    UpdaterReporter updater_{*this, errors_};
    CrashReporter crashes_{*this, errors_};
    const BrowserReporter browser_{*this, errorWatch_, [this]() -> IFeatureUsageControlFactory& {
                                       return Get<IFeatureUsageControlFactory>();
                                   }};

    std::atomic<bool> initialised_ = false, scanning_ = false;
    Cookie legacyEvents_ = kNoCookie, dumpEvents_ = kNoCookie;  // guarded by generalLock_
};

}  // namespace

extern const LogicRegistryRecord kStatisticsLogic = LogicRegistryRecord::Of<StatisticsLogic>();

}  // namespace bl::statistics
