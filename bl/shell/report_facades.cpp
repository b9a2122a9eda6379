// Cleans the reports if this is approved, and then reports who requested it.
#include "bl/shell/report_facades.h"

#include "bl/core/package.h"
#include "bl/security/authentication.h"
#include "bl/security/outside_calls.h"
#include "ostrel/services.h"
#include "tuva/host/event_reports.h"
#include "tuva/host/processes.h"
#include "tuva/windows/token.h"
#include "tuva/windows/windows_error.h"
#include "winapi/processes.h"
#include "winapi/system.h"

namespace huxwend_common::ui::facade {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;
using Report = tuva::SystemAuditBaseReport;

constexpr char kComponent[] = "rpt_facade";
constexpr char kProxy[] = "huxwend_common::ui::facade::ReportCleanerProxy::";

// Maps an application's id to the number used in the report: 0 gives -1, 1 gives 1, 2 gives 0, and
// larger ids such as 7 give 3.
std::int32_t KindOfApplication(std::uint32_t id) {
    constexpr std::int32_t kKinds[] = {-1, 1, 0};
    return id < std::size(kKinds) ? kKinds[id] : 3;
}

// Splits a path at its last separator of either kind: "C:\Tools\a.exe" gives the directory
// "C:\Tools" and the file name "a.exe".
void SetProgram(Report& report, const string16_t& path) {
    const std::size_t folderEnd = path.find_last_of(u"\\/");
    if (folderEnd != path.npos) report.directory = path.substr(0, folderEnd);
    // Without a separator, folderEnd is npos, and adding 1 wraps it to 0. The whole text then
    // becomes the file name, and the directory stays as it was.
    report.fileName = path.substr(folderEnd + 1);
}

// Returns a path with its device: "\Device\HarddiskVolume1\a.exe".
string16_t GetProcessImagePath(std::uint32_t processId) {
    // Turns a failure into an exception with the thread's last error. Call it straight after the
    // system call it judges, before another call can replace that error.
    const auto check = [processId](bool success, std::string problem) {
        if (!success)
            throw windows_helpers::WindowsErrorException(winapi::GetLastError(),
                                                         problem + std::to_string(processId));
    };
    const tuva::windows::Handle process(
        winapi::OpenProcess(winapi::PROCESS_QUERY_INFORMATION, winapi::FALSE, processId));
    check(static_cast<bool>(process), "failed open process handle for pid: ");
    // Room for 260 characters including the final null. A longer path makes the call return 0,
    // which ends in an exception and not in a cut path.
    winapi::WCHAR name[260]{};
    check(winapi::GetProcessImageFileNameW(process.get(), name, std::size(name)) != 0,
          "failed get process image path for pid: ");
    return name;
}

// Fills the report step by step, so the fields set before a failing step keep their values when
// the exception leaves.
void GetInitiatorApplication(tuva::app_ctrl::IProcess& process, Report& report) {
    InterfacePtr<tuva::app_ctrl::IApplication> application;
    const result_t hosted = process.GetHostApplication(application);
    tuva::Check(hosted);
    // sFalse passes Check as a success, but means that there is no host application. The process's
    // own application then takes its place.
    if (hosted == tuva::sFalse) tuva::Check(process.GetApplication(application));
    std::uint32_t id = 0;
    tuva::Check(application->GetId(id));
    report.applicationKind = KindOfApplication(id);

    InterfacePtr<tuva::app_ctrl::IModule> module;
    string16_t path;
    tuva::Check(application->GetExecutableModule(module));
    tuva::Check(module->GetPath(path));
    SetProgram(report, path);
    tuva::app_ctrl::ModuleInfo info;
    // The description is optional: if it can't be read, the report still has the path that was set
    // above.
    std::ignore = module->GetModuleInfo(info);
    report.moduleText = info.description;
}

// Puts approval and reporting around the report cleaner. The four cleaning methods differ just in
// the call that they hand to CleanIfApproved, which asks first, then cleans, then writes an audit
// report about the initiator.
class ReportCleanerProxy final : public tuva::Implements<IReportCleanerFacade> {
public:
    static constexpr tuva::ClassId kClassId{0xFD00DB5B};

    explicit ReportCleanerProxy(tuva::IServiceLocator& locator)
        : locator_(&locator),
          tracer_(tuva::MakeComponentTracer(locator, kComponent)),
          processes_(tuva::TryGet<tuva::app_ctrl::IProcessProvider>(locator)),
          cleaner_(tuva::Get<tuva::IReportCleaner>(locator)),
          reports_(tuva::Get<tuva::IEventReportWriter>(locator)) {}

    // Goes straight to the cleaner, so no audit report follows and the result is the cleaner's
    // own.
    result_t ForwardFirstOperation(std::uint32_t argument) override { return cleaner_->Reserved1(argument); }
    result_t Clean(std::uint32_t argument) override {
        // The cleaning is passed as a lambda so that it can't start before the approval is known.
        return CleanIfApproved(__func__, [&] { return cleaner_->Clean(argument); });
    }
    result_t CleanSync(std::uint32_t argument) override {
        return CleanIfApproved(__func__, [&] { return cleaner_->CleanSync(argument); });
    }
    result_t CleanViews(std::uint32_t argument) override {
        return CleanIfApproved(__func__, [&] { return cleaner_->CleanViews(argument); });
    }
    result_t CleanAll() override {
        return CleanIfApproved(__func__, [&] { return cleaner_->CleanAll(); });
    }

private:
    template <class Action>
    result_t Guarded(Action action) const {
        return tuva::Guarded(tracer_.get(), action);
    }

    // The order matters: a denial ends before anything is cleaned, and a failed cleaning ends
    // before the report, so no report tells of a cleaning that didn't succeed. Other success codes
    // of the cleaner become sOk, which keeps sFalse for denials.
    template <class Clean>
    result_t CleanIfApproved(const char* operation, Clean clean) {
        TUVA_TRACE(tracer_.get(), 700) << kProxy << operation << " call";
        return Guarded([&] {
            if (!IsApproved()) return tuva::sFalse;
            const result_t cleaned = TUVA_TRY(tracer_.get(), clean());
            if (Failed(cleaned)) return cleaned;
            SendCleanReport();
            return tuva::sOk;
        });
    }

    // Just a verdict of 1 approves. It starts as 0, so a controller that succeeds without setting
    // it denies. A failed request throws, and so isn't mistaken for a denial.
    bool IsApproved() const {
        std::int32_t verdict = 0;
        tuva::Check(tuva::Get<secure_desktop::ISecureDesktopController>(*locator_)->RequestSecureDesktop(
            secure_desktop_request_reason::CleanReports, secure_desktop_request_mode::Default, nullptr,
            verdict));
        return verdict == 1;
    }

    // Unknown details stay empty.
    void SendCleanReport() const {
        constexpr std::uint32_t kReportsCleaned = 217;
        // Comes before the lookups so that they run as the service. The scope also keeps the
        // caller's access token, which is needed below to name the user.
        const tuva::windows::RevertToSelfScope asService;
        Report report;
        report.eventId = kReportsCleaned;
        report.kind = 4;
        report.time = tuva::DateTime::Now();
        report.initiatorKnown = 1;
        // The user and the process are looked up in separate guarded steps, so a failure in one
        // doesn't lose the other.
        std::ignore = Guarded([&] { report.user = GetInitiatorUser(asService.caller()); });
        std::ignore = Guarded([&] {
            std::uint32_t processId = 0;
            tuva::Check(product_platform::GetCallerProcessId(processId));
            // Stored before the process is described, so that the id is kept even if the
            // description fails.
            report.processId = processId;
            DescribeProcess(processId, report);
        });
        // The cleaning is already done at this point, so a report that can't be written is traced
        // and doesn't change the outcome.
        std::ignore =
            TUVA_TRY(tracer_.get(), reports_->WriteReport({&report, &tuva::DescriptorOf<Report>()}));
    }

    // Prefers the login of the caller's authentication token, and falls back to the account of the
    // Windows access token.
    string16_t GetInitiatorUser(const tuva::windows::AccessToken& caller) const {
        string16_t user;
        const auto source = tuva::TryGet<ost::ICallerSecurityContextSource>(*locator_);
        InterfacePtr<authentication::IAuthenticationToken> token;
        if (source && source->GetCallerToken(token) == tuva::sOk) {
            // Once there is a token, a failure to read its login throws; the Windows account isn't
            // tried instead.
            tuva::Check(token->GetLogin(user));
            return user;
        }
        tuva::security::PrincipalId sid;
        winapi::SID_NAME_USE use;
        // A missing access token is treated like an unreadable one: the failure is traced and the
        // name stays empty.
        const result_t known = caller ? caller.GetUserSid(sid) : tuva::eInvalidState;
        if (Failed(known)) {
            TUVA_TRACE(tracer_.get(), 300)
                << kProxy << "GetInitiatorUser Failed to obtain security context: rc=" << known;
            return user;
        }
        tuva::Check(tuva::security::GetPrincipalName(sid, user, use));
        return user;
    }

    // In safe mode, just the program's path is found, through the system. Otherwise the process
    // provider also supplies the application's kind and description. Without a provider nothing is
    // filled in.
    void DescribeProcess(std::uint32_t processId, Report& report) const {
        if (winapi::GetSystemMetrics(winapi::SM_CLEANBOOT) != 0) {
            TUVA_TRACE(tracer_.get(), 700) << kProxy << "SendCleanReport load in safe mode so use system API";
            SetProgram(report, GetProcessImagePath(processId));
        } else if (processes_) {
            InterfacePtr<tuva::app_ctrl::IProcess> process;
            tuva::Check(processes_->GetProcessByPID(processId, process));
            GetInitiatorApplication(*process, report);
        }
    }

    // Kept because the desktop controller and the caller's context source are looked up for each
    // request, not in the constructor.
    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<tuva::app_ctrl::IProcessProvider> processes_;  // null on some hosts
    const InterfacePtr<tuva::IReportCleaner> cleaner_;
    const InterfacePtr<tuva::IEventReportWriter> reports_;
};

class ReportStateProvider final : public tuva::Implements<IReportStateProvider> {
public:
    static constexpr tuva::ClassId kClassId{0xC6F4FB25};

    explicit ReportStateProvider(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, kComponent)),
          database_(tuva::Get<tuva::IReportDatabase>(locator)) {}

    result_t GetCurrentDatabasePath(string16_t& path) override {
        TUVA_TRACE(tracer_.get(), 700)
            << "huxwend_common::ui::facade::ReportStateProvider::GetCurrentDatabasePath call";
        // Returns the database's result as it is, and doesn't use Guarded.
        return database_->GetPath(path);
    }

private:
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<tuva::IReportDatabase> database_;
};

}  // namespace
}  // namespace huxwend_common::ui::facade

namespace bl::shell {

using namespace huxwend_common::ui::facade;
using product_platform::ServiceObject;
// Constants have internal linkage by default in C++; `extern` makes these two visible to the
// package's list of objects.
extern const ServiceObject kReportCleanerProxy = ServiceObject::Of<ReportCleanerProxy>();
extern const ServiceObject kReportStateProvider = ServiceObject::Of<ReportStateProvider>();

}  // namespace bl::shell
