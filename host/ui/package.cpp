// Commands for what users do in the user interface.
#include "host/process/package.h"

#include "bl/agreements/agreements_service.h"
#include "bl/notifications/task_saving.h"
#include "bl/notifications/ui_sessions.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "host/security/approval.h"
#include "host/ui/task_list.h"
#include "ostrel/records/profile.h"
#include "theme.h"
#include "tuva/text.h"

namespace host::ui {
namespace {

void ListTasks(Console& console, Arguments) {
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) { SayTasks(console, tasks); });
}

void RequireOfTask(tuva::result_t result) {
    Require(result != tuva::eNotFound, "unknown task; \"tasks\" lists the tasks");
    Require(result);
}

ost::cCfg ConfigOf(ost::IOstrelTmFacade& tasks, std::string_view name) {
    ost::Blob blob;
    ost::PutToBlob(ost::cCfg(), blob);
    RequireOfTask(tasks.GetProfileInfo(name, blob));
    ost::SerializablePtr record;
    ost::GetFromBlob(blob, record);
    const auto* const config = record.As<ost::cCfg>();
    Require(config != nullptr, "the answer can't be read");
    return *config;
}

void StartTask(Host& host, ost::IOstrelTmFacade& tasks, std::string_view name) {
    const tuva::result_t started = tasks.SetProfileState(name, ost::TaskRequest::StartForUser, 0, 0);
    Require(started != product_platform::eCancelledBySleep,
            "tasks can't be started while the machine sleeps");
    if (started == tuva::eProhibited) {
        Require(ConfigOf(tasks, name).enabled, "the task is turned off");
        Require(bl::agreements::IsEulaAccepted(*host.locator), "the license agreement isn't accepted");
    }
    RequireOfTask(started);
}

// Changes the task's settings, which the product's password may protect.
void SwitchTask(ost::IOstrelTmFacade& tasks, std::string_view name, bool on) {
    ost::cCfg config = ConfigOf(tasks, name);
    config.enabled = on;
    config.overrideMask = ost::kSwitchAndLevel;
    ost::Blob blob;
    ost::PutToBlob(config, blob);
    Require(tasks.SetProfileInfo(name, blob, ost::ITaskManager::kStoreNow));
}

void ChangeTask(Console& console, Arguments arguments) {
    const std::string_view name = arguments[0], change = arguments[1];
    if (change == "stop")
        RequireApproval(console, huxwend_common::secure_desktop_request_reason::StopProfile);
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) {
        if (change == "start") return StartTask(console.host, tasks, name);
        if (change == "stop") return RequireOfTask(tasks.SetProfileState(name, ost::TaskRequest::Stop, 0, 0));
        SwitchTask(tasks, name, change == "on");
    });
}

void FailTask(Console& console, Arguments arguments) {
    const ost::error_t failed = console.host.framework->FailTask(arguments[0]);
    RequireOfTask(ost_tuva::OstrelErrorToTuvaResult(failed));
    Require(failed != ost::sFalse, "the task isn't running");
}

void SayOrChangeUi(Console& console, Arguments arguments) {
    const std::string wanted = Join(arguments);
    if (wanted == "on") console.ui.Start();
    if (wanted == "off") console.ui.Leave();
    if (wanted == "crash") console.ui.Crash();
    console.Say(console.ui.IsRunning() ? "The user interface is running." : "The user interface is off.");
}

void Exit(Console& console, Arguments) {
    console.ui.Call([](ost::IOstrelTmFacade& tasks) { Require(tasks.Exit()); });
    console.host.serviceControl->AwaitStopRequest();
}

std::string DescribeSessions(Console& console) {
    tuva::vector_t<product_platform::UiSessionInfo> sessions;
    if (const auto provider = tuva::TryGet<pp::IUiSessionsProvider>(*console.host.locator))
        std::ignore = provider->GetUiSessions(sessions);
    std::string lines;
    for (const auto& ui : sessions)
        lines += "session " + tuva::ToString(WindowsSessionOf(ui.guiId)) + ", process " +
                 tuva::ToString(ui.uiProcessId) + ", user " + ui.userSid + "\n";
    return lines.empty() ? "none" : lines;
}

constexpr Variable kVariables[] = {{u"GuiController", u"qmxui.exe"}};

const Command kCommands[] = {
    {"ui", "[on|off|crash]", "Show whether the user interface is running, or start, close, or crash it",
     SayOrChangeUi,
     "The user interface is a process on the machine, and the console speaks for it. After a crash, the\n"
     "product starts it again, unless it crashes too often."},
    kTheme,
    {"tasks", "", "List the product's tasks", ListTasks},
    {"task", "NAME start|stop|on|off", "Start or stop a task, or turn it on or off", ChangeTask,
     "Example: \"task Updater off\".", kMayPrompt},
    {"task", "NAME fail", "Make a running task fail", FailTask},
    {"exit", "", "Exit the product, as the user would", Exit, {}, kMayPrompt},
};

constexpr StatusLine kStatus[] = {{"UI", DescribeSessions, 200}};

}  // namespace

extern const Package kPackage{
    .variables = kVariables,
    .install = InstallTheme,
    .subject = "User interface",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::ui
