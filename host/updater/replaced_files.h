// Installs all files of a component or none, and keeps the files that the last update replaced.
//
// A list on the disk records planned moves, so that the next start can undo an interrupted update.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "tuva/string.h"

namespace host::updater {

// Create one for each run. All functions throw on failure.
class ReplacedFiles {
public:
    struct Move {
        tuva::string16_t from, to;  // if `from` is empty, `to` is deleted
        // For a rollback: what must restart because of the file, and the hotfix that came with it.
        tuva::string16_t actions = {}, hotfix = {};
    };
    struct Entry {
        tuva::string16_t component;
        tuva::string16_t path;
        tuva::string16_t keptAs;  // name in the folder of old files; empty if the file is new
        tuva::string16_t actions, hotfix;
    };
    using Entries = std::vector<Entry>;

    ReplacedFiles();  // undoes an interrupted update

    // `check` runs with the new files in place. If it throws or a step fails, the old files are restored.
    void Replace(std::u16string_view component, std::span<const Move> moves,
                 const std::function<void()>& check);

    // Returns the files that the last update replaced, by component.
    std::map<tuva::string16_t, Entries> List() const;
    // Restores the old files of a component in the same way, and removes it from the list.
    void RollBack(std::u16string_view component, const std::function<void()>& check);

private:
    static Entries Plan(std::u16string_view component, std::span<const Move> moves);
    void Carry(std::span<const Move> moves, Entries pending, Entries done,
               const std::function<void()>& check);
    static void Save(const Entries& done, const Entries& pending);
    void TakeBack();
    void RemoveUnlisted() const;

    Entries done_;
    Entries pending_;  // moves in progress, or not undone because of a failure
    bool ofThisRun_ = false;
};

}  // namespace host::updater
