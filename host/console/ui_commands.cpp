// What the user interface does for its user.
#include <algorithm>

#include "bl/notifications/task_saving.h"
#include "console.h"
#include "host/process/require.h"
#include "ostrel/records/profile.h"

namespace host {
namespace {

// Lists a task and then the tasks below it, indented by two more spaces per level.
void SayTasks(Console& console, const ost::cProfileEx& profile, std::size_t depth) {
    std::string line(2 * depth, ' ');
    line += ost::ToUtf8(profile.name);
    // States line up after 24 characters, or follow two spaces after a longer name: "Updater" is
    // padded from 7 to 24, a name of 30 to 32.
    line.resize(std::max<std::size_t>(line.size() + 2, 24), ' ');
    line += profile.cfg.enabled ? Describe(profile.state) : "is switched off";
    console.Say(line);
    for (const ost::cProfileEx& child : profile.children) SayTasks(console, child, depth + 1);
}

void ChangeTask(ost::IOstrelTmFacade& tasks, std::string_view name, std::string_view change) {
    // "start" and "stop" ask for a state now, while "on" and "off" change the task's switch, which
    // is still set when the program runs again.
    if (change == "start") return Require(tasks.SetProfileState(name, ost::TaskRequest::StartForUser, 0, 0));
    if (change == "stop") return Require(tasks.SetProfileState(name, ost::TaskRequest::Stop, 0, 0));
    if (change == "on" || change == "off") return Require(tasks.EnableProfile(name, change == "on", false));
    throw std::runtime_error("say start, stop, on or off");
}

}  // namespace

extern const Command kUi{
    "ui", "on|off|crash", "starts and ends the user interface", [](Console& console, Arguments arguments) {
        const std::string wanted = arguments.empty() ? "" : arguments[0];
        if (wanted == "on") {
            console.ui.Start();
        } else if (wanted == "off") {
            console.ui.Leave();
        } else if (wanted == "crash") {
            console.ui.Crash();
        } else if (!wanted.empty()) {
            throw std::runtime_error("say on, off or crash");
        }
        // Asks again after the change, because the product may have restarted the user interface
        // after a crash. Without an argument, this is the whole command.
        console.Say(console.ui.IsRunning() ? "The user interface runs." : "The user interface is off.");
    }};

extern const Command kExit{
    "exit", "", "the user leaves the product, and that ends its service", [](Console& console, Arguments) {
        using namespace product_platform;
        constexpr ExitRequest kRequest{ExitReason::AskedByUi};
        // The request goes out in the name of the user interface's process, so this fails if that
        // doesn't run. A refusal throws here and skips the wait below.
        console.ui.Call([&](auto&) { Require(tuva::Get<IExit>(*console.host.locator)->Exit(&kRequest)); });
        console.host.serviceControl->AwaitStopRequest();
    }};

extern const Command kTasks{
    "tasks", "", "lists the product's tasks", [](Console& console, Arguments) {
        ost::Blob blob;
        // The blob goes in as an empty profile and comes back with the answer for "Product". Only
        // its children are listed, so they stand at the left edge.
        ost::PutToBlob(ost::cProfileEx(), blob);
        console.ui.Call([&](ost::IOstrelTmFacade& tasks) { Require(tasks.GetProfileInfo("Product", blob)); });
        ost::SerializablePtr record;
        ost::GetFromBlob(blob, record);
        const auto* const product = record.As<ost::cProfileEx>();
        if (!product) throw std::runtime_error("the answer can't be read");
        for (const ost::cProfileEx& task : product->children) SayTasks(console, task, 0);
    }};

extern const Command kTask{
    "task", "Updater start|stop|on|off", "changes one of them", [](Console& console, Arguments arguments) {
        // Checked before the call, so a wrong count is reported even without a user interface. An
        // unknown change is noticed only inside the call.
        if (arguments.size() != 2) throw std::runtime_error("say which, and what");
        console.ui.Call([&](ost::IOstrelTmFacade& tasks) { ChangeTask(tasks, arguments[0], arguments[1]); });
    }};

}  // namespace host
