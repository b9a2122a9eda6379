/*
 * Turns typed lines into command calls. Talk hands each line it reads to Run, which splits it,
 * takes the first command whose name equals the first word, and passes on the remaining words. A
 * command reports failure by throwing; Run turns that into one printed line and false, so a failed
 * command doesn't end Talk's loop. Messages go through Say, whose mutex keeps lines from different
 * threads whole.
 */
#include "console.h"

#include <editline/readline.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <sstream>

namespace host {
namespace {

// The words of a line; quotes keep blanks together.
std::vector<std::string> Split(std::string_view line) {
    std::vector<std::string> words;
    std::string word;
    bool quoted = false, open = false;
    for (const char c : line) {
        if (c == '"') {
            quoted = !quoted;
            // A quote opens a word even if nothing follows: "" gives an empty word, while a run of
            // blanks gives none.
            open = true;
        } else if (c == ' ' && !quoted) {
            if (open) words.push_back(std::exchange(word, {}));
            open = false;
        } else {
            word += c;
            open = true;
        }
    }
    if (open) words.push_back(word);
    return words;
}

bool ReadLine(bool terminal, std::string& line) {
    if (!terminal) return static_cast<bool>(std::getline(std::cin, line));
    // readline allocates the line with malloc, so free has to release it. Null means the end of
    // the input.
    const std::unique_ptr<char, decltype(&std::free)> typed(readline("> "), &std::free);
    if (!typed) return false;
    line = typed.get();
    if (!line.empty()) add_history(line.c_str());
    return true;
}

}  // namespace

bool Console::Run(std::string_view line) {
    const std::vector<std::string> words = Split(line);
    if (words.empty()) return true;
    const auto commands = AllCommands();
    const auto found =
        std::ranges::find_if(commands, [&](const Command* command) { return words[0] == command->name; });
    if (found == commands.end()) {
        Say("There is no command \"" + words[0] + "\". Try \"help\".");
        return false;
    }
    try {
        (*found)->run(*this, std::span(words).subspan(1));
        return true;
    } catch (const std::exception& error) {
        Say(words[0] + ": " + error.what());
        return false;
    }
}

void Console::Talk() {
    const bool terminal = isatty(STDIN_FILENO);
    if (terminal) Say("The product runs. \"help\" lists the commands.");
    // `over` is tested before reading, so no further line is consumed once a command has set it.
    for (std::string line; !over && ReadLine(terminal, line);) Run(line);
}

void Console::Stop() {
    ui.Leave();
    host.Stop();
}

void Console::Say(std::string_view line) {
    std::scoped_lock lock(mutex_);
    out_ << line << std::endl;
}

void Console::Tell(std::string_view event) {
    if (showEvents) Say(event);
}

}  // namespace host
