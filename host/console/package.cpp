// The commands of the console itself.
#include "host/process/package.h"

#include <algorithm>
#include <sstream>

#include "host/console/console.h"
#include "host/process/require.h"

namespace host::console {
namespace {

void Help(Console& console, Arguments arguments) {
    const auto lines = arguments.empty() ? console.commands.List() : console.commands.Explain(arguments[0]);
    Require(!lines.empty(), "there is no such command");
    for (const std::string& line : lines) console.Say(line);
}

// After a failed start there may be nobody to ask, which says nothing of the other lines.
std::string TextOf(const StatusLine& status, Console& console) {
    try {
        return status.text(console);
    } catch (const std::exception& error) {
        return "unknown, as " + PlainWords(error);
    }
}

void SayStatus(Console& console, Arguments) {
    constexpr std::size_t kTextColumn = 10;
    std::vector<StatusLine> all;
    for (const Package* package : console.host.packages)
        all.insert(all.end(), package->status.begin(), package->status.end());
    std::ranges::sort(all, {}, [](const StatusLine& status) { return std::pair(status.rank, status.label); });
    for (const StatusLine& status : all) {
        std::string label = std::string(status.label) + ": ";
        label.resize(std::max(label.size(), kTextColumn), ' ');
        std::istringstream text(TextOf(status, console));
        for (std::string line; std::getline(text, line);) console.Say(label + line);
    }
}

void ShowEvents(Console& console, Arguments arguments) {
    console.voice->showEvents = arguments.empty() || arguments[0] == "on";
}

void Restart(Console& console, Arguments) {
    tuva::Check(console.host.serviceControl->RestartService());
}

void Stop(Console& console, Arguments) {
    console.Stop();
    console.Say("The product has stopped, and nothing of it is left.");
}

constexpr Command kCommands[] = {
    {"help", "[COMMAND]", "lists the commands, or says more of one", Help,
     "Words in capitals stand for your own, those in brackets may be left out, and \"|\" means \"or\".\n"
     "Quotes keep a word with blanks together. A line that begins with \"#\" is a comment."},
    {"status", "", "what the product is and does", SayStatus},
    {"events", "[on|off]", "shows what happens, as it happens", ShowEvents},
    {"restart", "", "stops the product and starts it again", Restart, "As when the product asks for it."},
    {"stop", "", "stops the product and ends", Stop,
     "On an empty line Ctrl-C does the same. While a command waits, it only ends that."},
};

constexpr StatusLine kStatus[] = {
    {"Missing", [](Console& console) { return console.startFailure; }, 0},
};

}  // namespace

extern const Package kPackage{
    .subject = "Console",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::console
