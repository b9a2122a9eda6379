#include "console.h"

#include <algorithm>

#include "vpn.h"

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

}  // namespace

bool Console::Run(std::string_view line) {
    {
        std::scoped_lock lock(mutex_);
        afterCommand_.emplace();
    }
    const bool worked = Execute(line);
    std::scoped_lock lock(mutex_);
    for (const std::string& shown : *afterCommand_) output_(shown);
    afterCommand_.reset();
    return worked;
}

bool Console::Execute(std::string_view line) {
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
        if (over) throw std::runtime_error("the product has stopped");
        (*found)->run(*this, std::span(words).subspan(1));
        return true;
    } catch (const std::exception& error) {
        Say(words[0] + ": " + error.what());
        return false;
    }
}

bool Console::Start() {
    try {
        host.Start();
        WatchVpn(*this);
        ui.Start();
        return true;
    } catch (const std::exception& error) {
        startFailure = error.what();
        Say((host.isRunning() ? "The product runs alone: " : "The product did not start: ") + startFailure +
            ".");
        return false;
    }
}

void Console::Stop() {
    over = true;
    ui.Leave();
    host.Stop();
}

void Console::Say(std::string_view line) {
    std::scoped_lock lock(mutex_);
    output_(line);
}

void Console::Show(std::string_view line) {
    std::scoped_lock lock(mutex_);
    if (!afterCommand_) return output_(line);
    afterCommand_->emplace_back(line);
}

void Console::Tell(std::string_view event) {
    if (showEvents) Say(event);
}

}  // namespace host
