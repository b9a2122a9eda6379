// What the user interface does for its user.
#include "host/process/package.h"

#include <algorithm>

#include "bl/notifications/task_saving.h"
#include "bl/notifications/ui_sessions.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "ostrel/records/profile.h"
#include "tuva/text.h"

namespace host::ui {
namespace {

void SayTasks(Console& console, const ost::cProfileEx& profile, std::size_t depth) {
    std::string line(2 * depth, ' ');
    line += ost::ToUtf8(profile.name);
    line.resize(std::max<std::size_t>(line.size() + 2, 24), ' ');
    line += profile.cfg.enabled ? Describe(profile.state) : "is switched off";
    console.Say(line);
    for (const ost::cProfileEx& child : profile.children) SayTasks(console, child, depth + 1);
}

void ListTasks(Console& console, Arguments) {
    ost::Blob blob;
    ost::PutToBlob(ost::cProfileEx(), blob);
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) { Require(tasks.GetProfileInfo("Product", blob)); });
    ost::SerializablePtr record;
    ost::GetFromBlob(blob, record);
    const auto* const product = record.As<ost::cProfileEx>();
    if (!product) throw std::runtime_error("the answer can't be read");
    for (const ost::cProfileEx& task : product->children) SayTasks(console, task, 0);
}

void ChangeTask(Console& console, Arguments arguments) {
    const std::string_view name = arguments[0], change = arguments[1];
    console.ui.Call([&](ost::IOstrelTmFacade& tasks) {
        if (change == "start")
            return Require(tasks.SetProfileState(name, ost::TaskRequest::StartForUser, 0, 0));
        if (change == "stop") return Require(tasks.SetProfileState(name, ost::TaskRequest::Stop, 0, 0));
        Require(tasks.EnableProfile(name, change == "on", false));
    });
}

void SayOrChangeUi(Console& console, Arguments arguments) {
    const std::string wanted = Join(arguments);
    if (wanted == "on") console.ui.Start();
    if (wanted == "off") console.ui.Leave();
    if (wanted == "crash") console.ui.Crash();
    console.Say(console.ui.IsRunning() ? "The user interface runs." : "The user interface is off.");
}

void Exit(Console& console, Arguments) {
    using namespace product_platform;
    constexpr ExitRequest kRequest{ExitReason::AskedByUi};
    console.ui.Call([&](auto&) { Require(tuva::Get<IExit>(*console.host.locator)->Exit(&kRequest)); });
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

constexpr Command kCommands[] = {
    {"ui", "[on|off|crash]", "starts and ends the user interface", SayOrChangeUi,
     "It is a process on the machine, for which the console speaks. After a crash the product starts it "
     "again."},
    {"tasks", "", "lists the product's tasks", ListTasks},
    {"task", "NAME start|stop|on|off", "changes one of them", ChangeTask,
     "Such as \"task Updater off\". It needs the user interface."},
    {"exit", "", "the user leaves the product, and that ends its service", Exit},
};

constexpr StatusLine kStatus[] = {{"UI", DescribeSessions, 200}};

}  // namespace

extern const Package kPackage{
    .variables = kVariables,
    .subject = "User interface",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::ui
