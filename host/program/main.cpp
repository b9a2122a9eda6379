// vesp_host [--machine DIR] [--trace LEVEL] [COMMAND...]
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <thread>

#include "console.h"
#include "winapi/machine.h"

namespace {

// With no `commands`, Run talks interactively. A `traceLevel` of 0 leaves the trace path empty.
struct Options {
    std::filesystem::path machine;
    std::uint32_t traceLevel = 0;
    std::vector<std::string> commands;
};

std::filesystem::path DefaultMachine() {
    if (const char* state = std::getenv("XDG_STATE_HOME")) return std::filesystem::path(state) / "vesp";
    if (const char* home = std::getenv("HOME")) return std::filesystem::path(home) / ".local/state/vesp";
    return std::filesystem::temp_directory_path() / "vesp";
}

Options Parse(int count, char** arguments) {
    Options options{.machine = DefaultMachine()};
    const auto value = [&](int& i) {
        // Moves the caller's `i` onto the value, so that the loop doesn't read it again as an
        // argument. If "--trace" comes last, `i` reaches `count` and `i - 1` still names the
        // option.
        if (++i == count) throw std::runtime_error(std::string(arguments[i - 1]) + " needs a value");
        return std::string(arguments[i]);
    };
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--machine") {
            options.machine = value(i);
        } else if (argument == "--trace") {
            options.traceLevel = static_cast<std::uint32_t>(std::stoul(value(i)));
        } else {
            // Each remaining argument is a whole command line, so the shell has to quote one with
            // blanks: 'clock +2h'.
            options.commands.push_back(argument);
        }
    }
    return options;
}

// Ends the console in order when somebody presses Ctrl-C or asks the process to end.
class Signals {
public:
    Signals() {
        sigemptyset(&set_);
        for (const int signal : {SIGINT, SIGTERM}) sigaddset(&set_, signal);
        pthread_sigmask(SIG_BLOCK, &set_, nullptr);  // all later threads, too
    }
    // The callback runs on an ordinary thread, not in a signal handler, so it may lock and print.
    // The detached thread copies the set and doesn't need this object afterwards. It handles one
    // signal.
    void Watch(std::function<void()> onSignal) {
        std::thread([set = set_, onSignal = std::move(onSignal)] {
            int signal;
            sigwait(&set, &signal);
            onSignal();
        }).detach();
    }

private:
    sigset_t set_;
};

int Run(const Options& options) {
    // Has to come before anything that starts threads: they inherit the mask, and a thread without
    // it could take SIGINT with its default action, which ends the process at once.
    Signals signals;
    const winapi::Machine machine({options.machine, winapi::ClockMode::Running});
    const auto folder = std::filesystem::canonical("/proc/self/exe").parent_path();
    const auto traces = options.traceLevel ? options.machine / "trace.txt" : std::filesystem::path();
    // Locals are destroyed in reverse order, so the console goes before the host it refers to, and
    // the machine goes last.
    host::Host host(host::Module::Load(folder / "bl_vesp.so"), {traces, options.traceLevel});
    host::Console console(host, std::cout);
    try {
        host.Start();
        console.ui.Start();
    } catch (const std::exception& error) {
        console.Say("The product did not start: " + std::string(error.what()) + ".");
    }
    // A signal that arrived during the start is still pending and is taken now. _Exit runs no
    // destructors, so nothing is destroyed under the main thread, which may still be waiting for
    // input.
    signals.Watch([&] {
        console.Run("stop");
        std::_Exit(0);
    });

    bool allWorked = true;
    // `&=` doesn't short-circuit: later commands run even after one has failed, and the exit code
    // is then 1.
    for (const std::string& command : options.commands) allWorked &= console.Run(command);
    if (options.commands.empty()) console.Talk();
    console.Stop();
    return allWorked ? 0 : 1;
}

}  // namespace

int main(int count, char** arguments) {
    try {
        return Run(Parse(count, arguments));
    } catch (const std::exception& error) {
        std::cerr << "vesp_host: " << error.what() << "\n";
        return 1;
    }
}
