// Puts the files of a component in place, all or none, and keeps those that the last such run replaced.
//
// A list on the disk says what is about to be moved. So a component that the end of the process has
// interrupted is taken back at the next start.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "tuva/string.h"

namespace host::updater {

// One for each run. Everything throws for a failure.
class ReplacedFiles {
public:
    struct Move {
        tuva::string16_t from, to;  // from nowhere: the file goes
        // What a rollback has to know: what is restarted for the file, and the hotfix that came with it.
        tuva::string16_t actions = {}, hotfix = {};
    };
    struct Entry {
        tuva::string16_t component;
        tuva::string16_t path;
        tuva::string16_t keptAs;  // a name in the folder of old files; empty: the file is new
        tuva::string16_t actions, hotfix;
    };
    using Entries = std::vector<Entry>;

    ReplacedFiles();  // takes back what was interrupted

    // `check` sees the new files. When it throws, or a step fails, the old ones come back.
    void Replace(std::u16string_view component, std::span<const Move> moves,
                 const std::function<void()>& check);

    // What the last such run has replaced, by component.
    std::map<tuva::string16_t, Entries> List() const;
    // Puts one of these components back as it was, in the same way. It is off the list then.
    void RollBack(std::u16string_view component, const std::function<void()>& check);

private:
    static Entries Plan(std::u16string_view component, std::span<const Move> moves);
    void Carry(std::span<const Move> moves, Entries pending, Entries done,
               const std::function<void()>& check);
    static void Save(const Entries& done, const Entries& pending);
    void TakeBack();
    void RemoveUnlisted() const;

    Entries done_;
    Entries pending_;  // on their way, or left there by a failure
    bool ofThisRun_ = false;
};

}  // namespace host::updater
