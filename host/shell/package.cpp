// Commands that act like the product's command line, and commands for the product's reports.
#include "host/process/package.h"

#include "host/console/console.h"
#include "host/http/failures.h"
#include "host/process/access_point.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "host/security/client.h"
#include "host/shell/trace_options.h"
#include "host/system/report_file.h"
#include "tuva/windows/token.h"
#include "web_forms.h"

namespace host::shell {
namespace {

using tuva::result_t;

// Each `Clean` function clears all reports, because they are in one file.
class Reports final : public tuva::Implements<tuva::IReportCleaner, tuva::IReportDatabase> {
public:
    explicit Reports(Host& host) : file_(host.Get<ReportFile>()) {}

    result_t Reserved1(std::uint32_t) override { return tuva::sOk; }
    result_t Clean(std::uint32_t) override { return CleanAll(); }
    result_t CleanSync(std::uint32_t) override { return CleanAll(); }
    result_t CleanViews(std::uint32_t) override { return CleanAll(); }
    result_t CleanAll() override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            const tuva::windows::RevertToSelfScope asService;  // callers can't write to the file
            return file_.Clear();
        });
    }

    result_t GetPath(tuva::string16_t& path) override { return path = file_.path(), tuva::sOk; }

private:
    ReportFile& file_;
};

// --- Command line -------------------------------------------------------------------------------------

using Shell = product_platform::IShellServiceFacade;
using ShellExt = product_platform::IShellServiceFacadeExt;

void CallShell(Console& console, Arguments login,
               const std::function<void(const AccessPoint::Shell&)>& calls) {
    RequireRunning(console.host);
    std::optional<tuva::PasswordAnswer> answer;
    if (!login.empty()) answer = ReadLogin(console.host, login);
    CallAsProgram("qmx.com", [&] {
        AccessPoint::Shell shell;
        Require(AccessPoint(console.host).OpenShell(answer ? &*answer : nullptr, shell));
        calls(shell);
    });
}

// If the product has no password, `guarded` does nothing, and `plain` is called instead.
void Run(Console& console, Arguments login, const std::function<result_t(Shell&, Shell::Token*)>& guarded,
         const std::function<result_t(ShellExt&)>& plain) {
    CallShell(console, login, [&](const AccessPoint::Shell& shell) {
        result_t result = guarded(*shell.facade, shell.token.get());
        if (result == product_platform::PasswordProtectionDisabled) {
            tuva::InterfacePtr<ShellExt> ext;
            Require(AccessPoint(console.host).OpenShellExt(ext));
            result = plain(*ext);
        }
        Require(result != tuva::eNotFound, "unknown task; \"tasks\" lists the tasks");
        Require(result);
    });
}

void StopTask(Console& console, Arguments arguments) {
    const std::string& name = arguments[1];
    Run(
        console, arguments.subspan(2), [&](Shell& shell, auto* token) { return shell.Stop(name, token); },
        [&](ShellExt& shell) { return shell.StopProfile(name); });
    console.Say(name + " is stopped.");
}

void Exit(Console& console, Arguments arguments) {
    Run(
        console, arguments.subspan(1), [](Shell& shell, auto* token) { return shell.Exit(token); },
        [](ShellExt& shell) { return shell.ExitProduct(); });
    console.host.serviceControl->AwaitStopRequest();
}

std::string OrNone(std::u16string_view text) {
    return text.empty() ? "none" : Narrow(text);
}

void SayInformation(Console& console, Arguments) {
    CallShell(console, {}, [&](const AccessPoint::Shell& shell) {
        std::uint64_t update = 0;
        Require(shell.facade->GetLastSuccessfulUpdate(update));
        const tuva::DateTime time(update);
        console.Say("Last successful update: " + (time.IsValid() ? TimeText(time) : "never"));

        tuva::InterfacePtr<ShellExt> ext;
        const result_t opened = AccessPoint(console.host).OpenShellExt(ext);
        if (opened == tuva::eAccessDenied)
            return console.Say("While the product has a password, only administrators can see the rest.");
        Require(opened);
        tuva::string16_t filters, hotfix;
        Require(ext->GetServiceFilters(filters));
        Require(ext->GetProductHotfix(hotfix));
        console.Say("Filters: " + OrNone(filters));
        console.Say("Hotfix: " + OrNone(hotfix));
    });
}

void Uninstall(Console& console, Arguments) {
    CallShell(console, {}, [](const auto& shell) { Require(shell.facade->RequestUninstallApproval()); });
    console.Say("The user allows the removal of the product.");
}

void CheckForm(Console& console, Arguments arguments) {
    CallShell(console, {}, [&](const AccessPoint::Shell& shell) {
        result_t result = tuva::eUnexpected;
        const result_t checked = shell.facade->CheckWebFormPresence(arguments[1], result);
        Require(checked != tuva::eUnspecifiedError, "the page has no body");
        Require(Succeeded(checked), http::WordFailure(checked));
        Require(result == tuva::eNotFound ? tuva::sOk : result);
        console.Say(result == tuva::sOk ? "The page asks for a password."
                                        : "The page doesn't ask for a password.");
    });
}

// --- Reports ------------------------------------------------------------------------------------------

void ListReports(Console& console, Arguments) {
    std::vector<std::string> lines;
    if (Failed(tuva::Guarded(console.host.tracer.get(),
                             [&] { lines = console.host.Get<ReportFile>().Lines(); })))
        throw std::runtime_error("the file with the records can't be read");
    if (lines.empty()) console.Say("No reports.");
    for (const std::string& line : lines) console.Say(line);
}

void ClearReports(Console& console, Arguments) {
    console.ui.Call([&](auto&) {
        tuva::InterfacePtr<huxwend_common::ui::facade::IReportCleanerFacade> reports;
        Require(AccessPoint(console.host).OpenReports(reports));
        const result_t cleaned = reports->CleanAll();
        Require(cleaned == tuva::sFalse ? tuva::eOperationCancelled : cleaned);
    });
    console.Say("The reports are cleared.");
}

void Serve(Host& host) {
    host.Serve<Reports>();
    host.Serve<TraceOptions>();
    host.Serve<WebPageFormAnalyzer>();
}

constexpr Command kCommands[] = {
    {"shell", "stop TASK [LOGIN PASSWORD]", "Stop a task", StopTask,
     "Example: \"shell stop Protection\", which also turns this task off.\n"
     "All \"shell\" commands do what qmx.com does, the product's command line.\n"
     "If the product has a password, \"stop\" and \"exit\" need it. A refusal takes five seconds."},
    {"shell", "exit [LOGIN PASSWORD]", "Exit the product, which stops its service", Exit},
    {"shell", "info", "Show the last successful update, the update filters, and the hotfix", SayInformation},
    {"shell", "uninstall", "Ask the user to allow the removal of the product", Uninstall,
     "The product always asks, even without a password.", kMayPrompt},
    {"shell", "form URL", "Check whether a web page asks for a password", CheckForm},
    {"journal", "", "List the product's reports", ListReports,
     "Each line shows the ID of a type and a record. The records are in event_reports.txt in the\n"
     "product's data folder."},
    {"journal", "clear", "Clear the product's reports", ClearReports,
     "A new report says who cleared the others.", kMayPrompt},
};

}  // namespace

extern const Package kPackage{
    .serve = Serve,
    .subject = "Command line",
    .commands = kCommands,
};

}  // namespace host::shell
