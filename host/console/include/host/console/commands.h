// Finds, completes, and explains the commands of all folders.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "host/process/package.h"
#include "tuva/datetime.h"

namespace host {

// Splits a line into words; quoted words can contain spaces. Returns nothing for comments ("# ...").
std::vector<std::string> Split(std::string_view line);
std::string Join(Arguments words);
std::string TimeText(tuva::DateTime time);  // "2026-01-05 09:00 UTC"

bool Fits(std::string_view declared, Arguments arguments);
// Returns the declared words that may come next, without placeholders.
std::set<std::string> WordsAfter(std::string_view declared, Arguments arguments);
std::string UsageOf(const Command& command);  // "events [on|off]"

class Commands {
public:
    using Lines = std::vector<std::string>;

    // Throws std::logic_error if two folders have a command with the same name.
    explicit Commands(Packages packages);

    std::vector<const Command*> Find(std::string_view name) const;
    // Returns the possible next words after this part of a line.
    std::set<std::string> Complete(std::string_view before) const;

    Lines List() const;                          // sorted by subject
    Lines Explain(std::string_view name) const;  // empty if the command is unknown
    Lines ListOptions() const;                   // options of host.ini

private:
    std::vector<const Package*> packages_;  // sorted by subject
};

}  // namespace host
