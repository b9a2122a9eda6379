/*
 * Collects the commands and options of the host's packages, and answers lookups, completion and
 * help from them. The constructor fixes the order of the packages and refuses a name that two of
 * them define. The methods after it read that list in the same order and change nothing.
 */
#include "host/console/commands.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <sstream>
#include <stdexcept>

namespace host {
namespace {

constexpr std::size_t kHelpColumn = 38;
constexpr std::string_view kFirst[] = {"VPN", "Wi-Fi"};  // subjects that most people need

// If the usage is too long for its column, the help starts on the next line.
void AddRow(Commands::Lines& lines, const std::string& usage, std::string_view help) {
    std::string line = "  " + usage;
    // A usage of 34 characters makes a line of 36 and still fits with two blanks before the help;
    // one of 35 gets its own line. The exchange leaves an empty line, which the padding turns into
    // an indent.
    if (line.size() + 2 > kHelpColumn) lines.push_back(std::exchange(line, {}));
    line.resize(kHelpColumn, ' ');
    lines.push_back(line.append(help));
}

}  // namespace

std::string TimeText(tuva::DateTime time) {
    winapi::SYSTEMTIME at{};
    // A time that can't be converted becomes a failed result here, so the caller gets a text and
    // no exception.
    if (Failed(tuva::Guarded(nullptr, [&] { at = tuva::datetime::ToSystemTime(time); })))
        return "at an invalid time";
    char text[48];
    std::snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d UTC", at.wYear, at.wMonth, at.wDay, at.wHour,
                  at.wMinute);
    return text;
}

std::string UsageOf(const Command& command) {
    return std::string(command.name).append(command.words.empty() ? "" : " ").append(command.words);
}

Commands::Commands(Packages packages) : packages_(packages.begin(), packages.end()) {
    std::ranges::stable_sort(packages_, {}, [](const Package* package) {
        // Subjects in `kFirst` sort by their place there. The others all get its end and so follow
        // by name: VPN, Wi-Fi, then Buying. Packages with the same subject keep their given order.
        return std::pair(std::ranges::find(kFirst, package->subject), package->subject);
    });
    std::map<std::string_view, const Package*> owners;
    for (const Package* package : packages_)
        for (const Command& command : package->commands)
            if (owners.emplace(command.name, package).first->second != package)
                throw std::logic_error("two packages define the command " + std::string(command.name));
}

std::vector<const Command*> Commands::Find(std::string_view name) const {
    std::vector<const Command*> found;
    for (const Package* package : packages_)
        for (const Command& command : package->commands)
            if (command.name == name) found.push_back(&command);
    return found;
}

std::set<std::string> Commands::Complete(std::string_view before) const {
    const std::vector<std::string> words = Split(before);
    std::set<std::string> found;
    for (const Package* package : packages_) {
        for (const Command& command : package->commands) {
            // Without a word yet, the names themselves are the candidates. Otherwise the first
            // word selects the commands, and forms that share the name add up their candidates.
            if (words.empty()) {
                found.emplace(command.name);
            } else if (command.name == words[0]) {
                found.merge(WordsAfter(command.words, std::span(words).subspan(1)));
            }
        }
    }
    return found;
}

Commands::Lines Commands::List() const {
    Lines lines;
    std::string_view subject;
    for (const Package* package : packages_) {
        for (const Command& command : package->commands) {
            // Prints a heading when the subject changes. The sorting puts equal subjects side by
            // side, so they share one heading, and a package without commands gets none.
            if (std::exchange(subject, package->subject) != package->subject) lines.emplace_back(subject);
            AddRow(lines, UsageOf(command), command.help);
        }
    }
    return lines;
}

Commands::Lines Commands::Explain(std::string_view name) const {
    Lines lines;
    for (const Command* command : Find(name)) {
        lines.push_back(UsageOf(*command) + ": " + std::string(command->help));
        std::istringstream details{std::string(command->details)};
        // Splits the details at their line breaks and indents each line; empty details add
        // nothing.
        for (std::string line; std::getline(details, line);) lines.push_back("  " + line);
    }
    return lines;
}

Commands::Lines Commands::ListOptions() const {
    Lines lines;
    AddRow(lines, "%Variable%=TEXT", "Set a variable of the product; may be repeated");
    for (const Package* package : packages_)
        for (const Option& option : package->options)
            AddRow(lines, std::string(option.name).append("=").append(option.value), option.help);
    return lines;
}

}  // namespace host
