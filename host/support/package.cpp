// The trace control, the troubleshooter, and their commands.
#include "host/process/package.h"

#include "host/console/console.h"
#include "host/process/access_point.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "host/support/performance_monitor.h"
#include "trace_control.h"
#include "troubleshooter.h"
#include "winapi/machine/command_interpreter.h"
#include "winapi/machine/modules.h"

namespace host::support {
namespace {

using namespace support_tools;
using product_platform::traces::channel_id::FileChannel;
using tuva::result_t;

void Install() {
    // The troubleshooter can be launched through a command interpreter, so one is needed besides
    // the program's own files.
    winapi::InstallCommandInterpreter();
    for (const auto* name : {kTroubleshooterProgram, kTroubleshooterLibrary})
        InstallFile(kProductFolder, name, winapi::MakeImageFile({}));
}

// The constructors of TraceControl and PerformanceMonitor get their event sources from the host,
// so the sources are served first.
void Serve(Host& host) {
    host.Serve<Events<tuva::IHostTracesEnabledEvent>>();
    host.Serve<Events<tuva::ITraceChannelEvents>>();
    host.Serve<Events<tuva::IPerformanceTracesEvents>>();
    host.Serve<TraceControl>();
    host.Serve<PerformanceMonitor>();
}

// Resume continues the log of a channel left on by the last run. SetService then lets a
// troubleshooter process, which can outlive the service, call this host.
void BeforeStart(Host& host) {
    host.Get<TraceControl>().Resume();
    host.world.Get<Troubleshooter>().SetService(&host);
}

void ShowInitialScreen(Console& console, Arguments) {
    console.ui.Call([&](auto&) {
        tuva::InterfacePtr<ISupportToolsInfoCollector> product;
        Require(AccessPoint(console.host).OpenSupportTools(product));
        const result_t result = product->ShowInitialScreen();
        // This result is tested first to give it a message of its own. The next line covers the
        // remaining failures.
        Require(result != tuva::eAlreadyExists, "the troubleshooter is already running");
        Require(result, "the troubleshooter didn't start");
    });
    const auto& troubleshooter = console.host.world.Get<Troubleshooter>();
    // The product has only launched the program at this point, and its main function runs
    // separately. Settle waits up to 30 seconds for it. A start that was turned down also counts
    // as completed, so IsRunning has to confirm the outcome.
    troubleshooter.Settle(std::chrono::steady_clock::now() + std::chrono::seconds(30));
    Require(troubleshooter.IsRunning(), "the troubleshooter didn't start");
    console.Say("The troubleshooter is running.");
}

// The requests are made in the name of the troubleshooter process. If none is running, Call and
// Close throw before any of the messages below can apply. The last branch takes every word other
// than "start" and "stop", which by the syntax in kCommands is "close".
void UseTroubleshooter(Console& console, Arguments arguments) {
    const auto& troubleshooter = console.host.world.Get<Troubleshooter>();
    if (arguments[0] == "start") {
        const result_t result = troubleshooter.Call([](auto& product) { return product.StartSession({}); });
        Require(result != tuva::eAlreadyExists, "a session is already in progress");
        Require(result != tuva::eOutOfMemory, "a session needs 2 GiB of free disk space");
        Require(result, "the session didn't start");
        console.Say("The session has started. Traces are on.");
    } else if (arguments[0] == "stop") {
        const result_t result = troubleshooter.Call(&ISupportToolsInfoCollector::StopSessionAndClearTraces);
        Require(result != tuva::eNotFound, "no session is in progress");
        Require(result, "the session didn't stop");
        console.Say("The session has ended.");
    } else {
        // This ends the process without asking the product to stop the session.
        troubleshooter.Close();
        console.Say("The troubleshooter is closed.");
    }
}

// Without an argument, this just reports. After a change it reads the state back, so the answer
// shows what the control holds and not what was asked for.
void SayOrSwitchTraces(Console& console, Arguments arguments) {
    TraceControl& control = console.host.Get<TraceControl>();
    if (!arguments.empty())
        Require(arguments[0] == "on" ? control.EnableChannel(FileChannel, 700)
                                     : control.DisableChannel(FileChannel));
    std::uint32_t level = 0;
    bool enabled = false;
    Require(control.GetChannelState(FileChannel, level, enabled));
    console.Say(enabled ? "Traces are on." : "Traces are off.");
}

std::string DescribeTroubleshooter(Console& console) {
    // The locator is used only while the host runs. Otherwise the status line stays empty.
    if (!console.host.isRunning()) return {};
    auto state = TroubleshooterState::TroubleshooterNotRunning;
    Require(tuva::Get<ISupportToolsInfoCollector>(*console.host.locator)->GetTroubleshooterState(state));
    if (state == TroubleshooterState::SessionInProgress) return "session in progress";
    return state == TroubleshooterState::TroubleshooterRunning ? "troubleshooter running"
                                                               : "troubleshooter not running";
}

// "support" has two entries, told apart by their syntax: the one without arguments launches the
// program, and the other controls a program that already runs.
constexpr Command kCommands[] = {
    {"support", "", "Start the troubleshooter", ShowInitialScreen},
    {"support", "start|stop|close", "Start or stop a session, or close the troubleshooter", UseTroubleshooter,
     "A session writes traces, continues after a reboot, and lasts at most twelve hours.\n"
     "Its logs are deleted when it ends."},
    {"traces", "[on|off]", "Show whether traces are on, or turn them on or off", SayOrSwitchTraces,
     "The product writes them to a log in %TraceRoot%. They stay on after a reboot.\n"
     "A balloon reminds the user that they are on."},
};
constexpr StatusLine kStatus[] = {{"Support", DescribeTroubleshooter}};

}  // namespace

// Before the stop, SetService(nullptr) waits for calls in progress and makes later ones return
// eNotReady, so no troubleshooter thread enters a host that is shutting down.
extern const Package kPackage{
    .install = Install,
    .serve = Serve,
    .beforeStart = BeforeStart,
    .beforeStop = [](Host& host) { host.world.Get<Troubleshooter>().SetService(nullptr); },
    .settle = [](Host& host, Deadline deadline) { return host.world.Get<Troubleshooter>().Settle(deadline); },
    .subject = "Support",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::support
