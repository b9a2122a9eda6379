// The program vesp_host.
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <deque>
#include <iostream>

#include "host/console/console.h"
#include "host/process/require.h"
#include "terminal.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"

namespace {

constexpr char kUsage[] = "vesp_host [--machine DIR] [--trace LEVEL] [--help] [COMMAND...]";

struct Options {
    bool help = false;
    std::filesystem::path machine;
    std::uint32_t traceLevel = 0;
    std::vector<std::string> commands;
};

std::filesystem::path DefaultMachine() {
    const auto folder = [](const char* variable) {
        const char* const value = std::getenv(variable);
        return std::filesystem::path(value ? value : "");
    };
    // An empty or relative path would put the machine into the current folder.
    if (const auto state = folder("XDG_STATE_HOME"); state.is_absolute()) return state / "vesp";
    if (const auto home = folder("HOME"); home.is_absolute()) return home / ".local/state/vesp";
    return std::filesystem::temp_directory_path() / "vesp";
}

std::uint32_t ParseLevel(std::string_view text) {
    std::uint32_t level = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), level);
    if (error != std::errc() || end != text.end())
        throw std::runtime_error(
            "--trace needs a number: 300 for failures, 700 for progress, 800 for everything");
    return level;
}

Options Parse(int count, char** arguments) {
    Options options{.machine = DefaultMachine()};
    const auto value = [&](int& i) {
        if (++i == count) throw std::runtime_error(std::string(arguments[i - 1]) + " needs a value");
        return std::string(arguments[i]);
    };
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--machine") {
            options.machine = value(i);
        } else if (argument == "--trace") {
            options.traceLevel = ParseLevel(value(i));
        } else if (argument == "--help") {
            options.help = true;
        } else if (argument.starts_with("-")) {
            throw std::runtime_error(std::string("usage: ") + kUsage);
        } else {
            options.commands.push_back(argument);
        }
    }
    return options;
}

int PrintHelp() {
    const host::Commands commands(host::AllPackages());
    std::cout
        << "Usage: " << kUsage << "\n\n"
        << "Runs each argument as a console command and exits. Without commands, opens the console.\n"
        << "  --machine DIR  Keep the emulated machine in DIR instead of " << DefaultMachine().string()
        << "\n  --trace LEVEL  Write trace.txt there: 300 for failures, 700 for progress, 800 for everything"
           "\n\n";
    for (const std::string& line : commands.List()) std::cout << line << "\n";
    std::cout << "\n"
                 "Lines of host.ini in the machine's folder\n";
    for (const std::string& line : commands.ListOptions()) std::cout << line << "\n";
    return 0;
}

// Locks the machine until this process ends. Two processes would overwrite each other's data.
void LockMachine(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), folder.string());
    if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
        throw std::runtime_error("the product is already running on " + folder.string() +
                                 "; --machine DIR chooses another folder");
}

using AfterStop = host::ServiceControl::AfterStop;

// State that outlives a restart of the service.
struct Session {
    std::deque<std::string> commands;  // not run yet
    bool allWorked = true;
    bool showEvents = false;
};

AfterStop Serve(const Options& options, host::World& world, host::Terminal& terminal, Session& session) {
    auto& [commands, allWorked, showEvents] = session;
    const bool hasPrompt = options.commands.empty() && terminal.isInteractive();
    host::Host host(host::Module::LoadBesideProgram(), host::AllPackages(), world,
                    {.traceFile = options.machine / "trace.txt",
                     .traceLevel = options.traceLevel,
                     .onStopRequest = &host::Terminal::Interrupt,
                     .isInterrupted = [&] { return hasPrompt && terminal.HasCtrlC(); }});
    host.ReadSettingsFile(options.machine / "host.ini");
    host::Console console(
        host, [&](std::string_view line) { terminal.Write(line); },
        [&](std::string_view line) { terminal.Complain(line); });
    console.voice->showEvents = showEvents;
    // Lets the next command see the effects of this one, unless they take long.
    const auto settled = [&](bool worked) { return host.Settle(std::chrono::seconds(1)), worked; };

    allWorked &= settled(console.Start());
    if (options.commands.empty()) {
        const auto complete = [&](std::string_view before) { return console.commands.Complete(before); };
        if (hasPrompt) console.Say("\"help\" lists the commands.");
        // Interactive users see failures, so of all commands, only a failed stop affects the exit code.
        for (std::optional<std::string> line; !console.over && (line = terminal.ReadLine(complete));) {
            allWorked &= settled(console.Run(*line)) || (hasPrompt && !console.over);
            if (hasPrompt) terminal.DropCtrlC();
        }
    }
    for (; !commands.empty() && !terminal.IsInterrupted(); commands.pop_front())
        allWorked &= settled(console.Run(commands.front()));
    if (console.prompts->HasCommand() && !hasPrompt) allWorked = false;  // its prompt can't be answered
    if (!console.over && terminal.IsInterrupted()) allWorked &= console.Run("stop");
    console.Stop();
    showEvents = console.voice->showEvents;
    return host.serviceControl->afterStop();
}

// Throws if commands are left, because they aren't run after the product has stopped.
void RequireNothingLeft(const Options& options, std::deque<std::string> commands, host::Terminal& terminal) {
    const bool isScript = options.commands.empty();  // otherwise, the input is meant for another program
    for (std::optional<std::string> line;
         isScript && commands.empty() && terminal.HasInput() && (line = terminal.ReadLine({}));)
        if (!host::Split(*line).empty()) commands.push_back(*line);
    if (!commands.empty())
        throw std::runtime_error("the product stopped before \"" + commands.front() + "\"");
}

// Otherwise, the next opened file would be read as input, or receive the output.
void ReplaceClosedStreams() {
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

int Run(const Options& options) {
    ReplaceClosedStreams();
    host::Terminal terminal;
    LockMachine(options.machine);
    winapi::Machine machine({options.machine, winapi::ClockMode::Running});
    // Needed without a console, because the service may fail before it has one.
    const winapi::NoticeListener notices([&](const std::string& line, winapi::NoticeKind kind) {
        kind == winapi::NoticeKind::Complaint ? terminal.Complain(line) : terminal.Write(line);
    });
    host::World world;
    Session session{{options.commands.begin(), options.commands.end()}};
    for (;;) {
        const AfterStop next = Serve(options, world, terminal, session);
        terminal.Resume();
        if (terminal.IsInterrupted() && !session.commands.empty())
            throw std::runtime_error("interrupted before \"" + session.commands.front() + "\"");
        if (next == AfterStop::Nothing && !terminal.IsInterrupted())
            RequireNothingLeft(options, session.commands, terminal);
        if (next == AfterStop::Nothing || terminal.IsInterrupted()) return session.allWorked ? 0 : 1;
        if (next == AfterStop::Reboot) {
            machine.Reboot();
            machine.accounts().LogOn(u"User", 1);
        }
        terminal.Write(next == AfterStop::Reboot ? "The machine has rebooted." : "The service starts again.");
    }
}

// A reader that closed the pipe has read all that it needed.
bool IsOutputLost() {
    pollfd output{STDOUT_FILENO, 0};
    return !std::cout.flush() && !(poll(&output, 1, 0) > 0 && output.revents & POLLERR);
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const Options options = Parse(count, arguments);
        const int code = options.help ? PrintHelp() : Run(options);
        host::Require(!IsOutputLost(), "the output can't be written");
        return code;
    } catch (const std::exception& error) {
        std::cerr << "vesp_host: " << host::PlainWords(error) << "\n";
        return 1;
    }
}
