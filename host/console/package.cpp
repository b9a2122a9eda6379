// The commands of the console itself.
#include "host/process/package.h"

#include <algorithm>
#include <sstream>

#include "host/console/console.h"
#include "host/process/require.h"

namespace host::console {
namespace {

// With no argument it lists the commands, otherwise it explains the first one. An unknown name
// yields no lines, which becomes the error.
void Help(Console& console, Arguments arguments) {
    const auto lines = arguments.empty() ? console.commands.List() : console.commands.Explain(arguments[0]);
    Require(!lines.empty(), "unknown command");
    for (const std::string& line : lines) console.Say(line);
}

// After a failed start, some texts are unknown. The other lines are still shown.
std::string TextOf(const StatusLine& status, Console& console) {
    try {
        return status.text(console);
    } catch (const std::exception& error) {
        return "unknown: " + PlainWords(error);
    }
}

void SayStatus(Console& console, Arguments) {
    constexpr std::size_t kTextColumn = 10;
    std::vector<StatusLine> all;
    // Gather the lines of each package before sorting, so that a rank counts across packages and
    // not just within one.
    for (const Package* package : console.host.packages)
        all.insert(all.end(), package->status.begin(), package->status.end());
    // The pair compares the rank first; the label only decides between equal ranks.
    std::ranges::sort(all, {}, [](const StatusLine& status) { return std::pair(status.rank, status.label); });
    for (const StatusLine& status : all) {
        std::string label = std::string(status.label) + ": ";
        // Pads to ten columns: "Failure: " has nine characters and gets one space. A longer label
        // keeps its length, since the size never shrinks.
        label.resize(std::max(label.size(), kTextColumn), ' ');
        std::istringstream text(TextOf(status, console));
        // Each line of a longer text repeats the label. An empty text prints nothing, which is how
        // "Failure" disappears when startFailure is empty.
        for (std::string line; std::getline(text, line);) console.Say(label + line);
    }
}

void ShowEvents(Console& console, Arguments arguments) {
    // Without an argument, events are switched on.
    console.voice->showEvents = arguments.empty() || arguments[0] == "on";
}

void Restart(Console& console, Arguments) {
    tuva::Check(console.host.serviceControl->RestartService());
}

void Stop(Console& console, Arguments) {
    // Stop before speaking, so the message appears only after Stop has returned.
    console.Stop();
    console.Say("The product has stopped and left nothing behind.");
}

constexpr Command kCommands[] = {
    {"help", "[COMMAND]", "List the commands, or explain one", Help,
     "Replace words in capitals with your own. Words in brackets are optional, and \"|\" means \"or\".\n"
     "Put a value that contains spaces in quotes. Lines that begin with \"#\" are comments."},
    {"status", "", "Show the status of the product", SayStatus},
    {"events", "[on|off]", "Show events as they happen", ShowEvents},
    {"restart", "", "Restart the product", Restart, "The product can also request this by itself."},
    {"stop", "", "Stop the product and exit", Stop,
     "Ctrl-C on an empty line does the same. While a command waits, Ctrl-C only ends the wait, if possible."},
};

constexpr StatusLine kStatus[] = {
    {"Failure", [](Console& console) { return console.startFailure; }, 0},
};

}  // namespace

// A const at namespace scope is private to its source file unless it is declared extern.
extern const Package kPackage{
    .subject = "Console",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::console
