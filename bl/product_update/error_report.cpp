// Keeps copies of installation logs until the user decides whether to send them, or a restart closes the
// question. Asks once a user interface has subscribed and neither silent nor full-screen mode is active, but
// doesn't notice a silent mode that begins during this run.
#include "bl/product_update/error_report.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "bl/core/state_machine.h"
#include "bl/error_reports/error_reports.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"
#include "event_wait.h"
#include "tuva/guid.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/remove.h"

namespace bl::product_update {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using tuva::result_t;
using tuva::string16_t;
namespace filesystem = tuva::filesystem;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<IErrorReportEvents>>;

constexpr std::uint32_t kShowSchedule = 0xABB7BF0A;

enum class State : std::uint32_t {
    Idle = 0,
    WaitGui = 1,
    WaitSchedule = 2,
    WaitShow = 3,
    WaitDlgRes = 4,
};

std::string_view GetName(State state) {
    constexpr std::string_view kNames[] = {"Idle", "WaitGui", "WaitSchedule", "WaitShow", "WaitDlgRes"};
    return kNames[static_cast<std::uint32_t>(state)];
}

struct Start {
    tuva::vector_t<string16_t> logs;
    ErrorReportType type;
    EventWait::Pass waiting;
};
struct Send {};
struct Cancel {};
struct NewSubscriber {};
struct BalloonSilentEnd {};
struct FullScreenState {
    bool fullScreen;
};
struct ShowScheduleFired {};
struct Error {};
struct OnStartup {};

class ErrorReport final
    : public Logic<ErrorReport, Requires<IScheduler, IBalloonSilentMode>,
                   MayUse<IFullScreenStateInfo, error_reporting::IInstallerLogsReporter>,
                   Serves<IErrorReportStarter>, Publishes<IErrorReport, Subscribers>,
                   CreatedBy<IShouldShowNotificationsEvent, IFullScreenStateEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x00A61617};
    static constexpr char kName[] = "ErrorReport";

    explicit ErrorReport(Context context) : Logic(std::move(context)) {
        balloonSilent_ = Get<IBalloonSilentMode>().IsSilent();
        if (auto* const info = Find<IFullScreenStateInfo>())
            std::ignore = info->GetFullScreenState(fullScreen_);
        BuildMachine();
        machine_.Post(OnStartup());
    }

    result_t StartErrorReport(const tuva::vector_t<string16_t>& logs, ErrorReportType type) override {
        return Guarded([&] {
            const EventWait wait;
            machine_.Post(Start{logs, type, wait.Ticket()});
            wait.Wait();
        });
    }
    result_t Send() override {
        TUVA_TRACE(tracer(), 700) << "Send";
        return Post(product_update::Send());
    }
    result_t Cancel() override {
        TUVA_TRACE(tracer(), 700) << "Cancel";
        return Post(product_update::Cancel());
    }
    result_t Subscribe(IErrorReportEvents* sink) override {
        const result_t result = Subscribers::Subscribe(sink);
        std::ignore = Post(NewSubscriber());
        return result;
    }

    result_t OnShouldShowNotifications(bool) override { return Post(BalloonSilentEnd()); }
    result_t OnFullScreenState(bool fullScreen) override { return Post(FullScreenState{fullScreen}); }
    result_t OnScheduledEvent(std::uint32_t id) override {
        return id == kShowSchedule ? Post(ShowScheduleFired()) : tuva::sOk;
    }

private:
    template <class Event>
    result_t Post(Event event) {
        return Guarded([&] { machine_.Post(std::move(event)); });
    }

    void BuildMachine() {
        using enum State;
        auto& m = machine_;
        m.On<Start>(Idle, WaitGui, kAlways, [this](const Start& report) { CollectLogs(report); });
        m.Then(WaitGui, WaitSchedule, [this] { return guiSubscribed_; }, [this] { AddShowSchedule(); });
        m.On<ShowScheduleFired>(WaitSchedule, WaitShow);
        m.Then(WaitShow, WaitDlgRes, [this] { return !balloonSilent_ && !fullScreen_; }, [this] { Show(); });
        m.On<product_update::Send>(WaitDlgRes, Idle, kAlways, [this] { SendLogs(); });
        m.On<product_update::Cancel>(WaitDlgRes, Idle);
        m.On<BalloonSilentEnd>(kAnyState, kSameState, kAlways, [this] { balloonSilent_ = false; });
        m.On<FullScreenState>(kAnyState, kSameState, kAlways,
                              [this](const FullScreenState& now) { fullScreen_ = now.fullScreen; });
        m.On<NewSubscriber>(kAnyState, kSameState, kAlways, [this] { guiSubscribed_ = true; });
        // The user interface of the last run has closed, and so has any open question.
        m.On<OnStartup>(WaitShow, WaitGui);
        m.On<OnStartup>(WaitSchedule, WaitGui);
        m.On<OnStartup>(WaitDlgRes, Idle);
        m.On<Error>(kAnyState, Idle);

        m.onEntered[Idle] = [this] { DeleteCopies(); };
        m.beforeTransition = [this](State from, State to) {
            TUVA_TRACE(tracer(), 700)
                << "Main state machine transition " << GetName(from) << " -> " << GetName(to);
        };
        m.afterTransition = [this](State, State to) { state_ = to; };
    }

    void CollectLogs(const Start& report) {
        if (Succeeded(Guarded([&] { CopyLogs(report); }))) return;
        machine_.Post(Error());
    }

    // Stores the path first, so that the next report can delete the folder of an interrupted one.
    void CopyLogs(const Start& report) {
        DeleteCopies();
        string16_t folder = tuva::GetEnvironmentString(context().environment.get(), u"%Temp%");
        tuva::Check(!folder.empty());
        filesystem::PathAppend(folder, tuva::text::Cast<string16_t>(tuva::FormatGuid(tuva::NewGuid())));
        logsFolderPath_ = folder;
        reportType_ = report.type;
        tuva::Check(filesystem::CreateDirectories(folder));

        std::vector<string16_t> copies;
        for (const string16_t& log : report.logs) {
            string16_t& copy = copies.emplace_back(folder);
            filesystem::PathAppend(copy, filesystem::GetFileName(log));
            tuva::Check(filesystem::CopyFile(log, copy, true));
        }
        if (copies.size() > 0) primaryLogPath_ = copies[0];
        if (copies.size() > 1) secondaryLogPath_ = copies[1];
    }

    void DeleteCopies() {
        const string16_t folder = logsFolderPath_;
        // Delete only folders named by a GUID, like those that this logic creates.
        tuva::Guid name;
        if (Succeeded(tuva::GuidFromString(tuva::text::Utf16ToUtf8(filesystem::GetFileName(folder)), name)))
            std::ignore = TUVA_TRY(tracer(), filesystem::RemoveAll(folder));
        logsFolderPath_ = {};
        primaryLogPath_ = {};
        secondaryLogPath_ = {};
    }

    void AddShowSchedule() {
        std::ignore = Get<IScheduler>().Add(
            Schedule(kShowSchedule, "ShowTfuErrorDialogSchedule").StartAfter(1min).Every(1min));
    }

    void Show() {
        const ErrorReportType type = reportType_;
        const string16_t folder = logsFolderPath_;
        const std::string_view name = type == ErrorReportType::Update ? "update" : "cleanup";
        TUVA_TRACE(tracer(), 700) << "Report type: " << name << ", path: " << folder;
        TUVA_TRACE(tracer(), 700) << "Error report created: " << name;
        Subscribers::Fire(&IErrorReportEvents::OnErrorReportCreated, type, folder);
    }

    void SendLogs() {
        TUVA_TRACE(tracer(), 700) << "Send logs";
        auto* const reporter = Find<error_reporting::IInstallerLogsReporter>();
        if (!reporter) return;
        const result_t result = reporter->SendInstallerLogs(reportType_ == ErrorReportType::Cleanup,
                                                            primaryLogPath_.Get(), secondaryLogPath_.Get());
        TUVA_TRACE(tracer(), 700) << "Sent logs, result: " << result;
    }

    PersistentParam<string16_t> logsFolderPath_{*this, "LogsFolderPath"};
    PersistentParam<string16_t> primaryLogPath_{*this, "PrimaryLogPath"};
    PersistentParam<string16_t> secondaryLogPath_{*this, "SecondaryLogPath"};
    PersistentParam<ErrorReportType> reportType_{*this, "ReportType"};
    PersistentParam<State> state_{*this, "State"};

    // Used only by the constructor and the rules of the machine.
    bool balloonSilent_ = false;
    bool fullScreen_ = false;
    bool guiSubscribed_ = false;
    StateMachine<State> machine_{
        state_,
        {State::Idle, State::WaitGui, State::WaitSchedule, State::WaitShow, State::WaitDlgRes},
        tuva::InterfacePtr(tracer())};
};

}  // namespace

extern const LogicRegistryRecord kErrorReport = LogicRegistryRecord::Of<ErrorReport>();

}  // namespace bl::product_update
