// The commands of all folders, and the help for them.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "host/process/package.h"
#include "tuva/datetime.h"

namespace host {

// The words of a line; quotes keep blanks together. None for a comment, which begins with "#".
std::vector<std::string> Split(std::string_view line);
std::string Join(Arguments words);
std::string TimeText(tuva::DateTime time);  // "2026-01-05 09:00 UTC"

// Whether these are words that a command has declared.
bool Fits(std::string_view declared, Arguments arguments);
// Those of them that may come next, without the ones that stand for others.
std::set<std::string> WordsAfter(std::string_view declared, Arguments arguments);
std::string UsageOf(const Command& command);  // "events [on|off]"

class Commands {
public:
    using Lines = std::vector<std::string>;

    // Throws std::logic_error when two folders have a command of one name.
    explicit Commands(Packages packages);

    std::vector<const Command*> Find(std::string_view name) const;
    // What the word that begins after this part of a line can be.
    std::set<std::string> Complete(std::string_view before) const;

    Lines List() const;                          // by subject
    Lines Explain(std::string_view name) const;  // empty for an unknown one
    Lines ListOptions() const;                   // of host.ini

private:
    std::vector<const Package*> packages_;  // by subject
};

}  // namespace host
