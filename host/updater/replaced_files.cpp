/*
 * Swaps a component's files as one transaction that survives a crash. Replace and RollBack first
 * undo whatever is still pending, then let Plan choose names for the old files and Carry do the
 * moves. Carry saves the plan before it touches a file, and commits by saving the list again
 * without pending moves. Until that second save, TakeBack can restore the earlier state from
 * `pending_`, in the same run or from the constructor of the next one.
 */
#include "replaced_files.h"

#include "host/framework/files.h"
#include "host/framework/store.h"
#include "host/process/installation.h"
#include "pieces.h"
#include "tuva/exception.h"
#include "tuva/guid.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/remove.h"
#include "winapi/files.h"
#include "winapi/open_files.h"
#include "winapi/security.h"

namespace host::updater {
namespace {

using namespace tuva;
using namespace tuva::filesystem;

// Each line contains "done" or "pending" and the members of an entry, separated by tabs.
string16_t ListPath() {
    return string16_t(PathIn(kDataFolder, u"Updater\\replaced.dat"));
}

string16_t OldFolder() {
    return string16_t(PathIn(kDataFolder, u"Updater\\Replaced"));
}

string16_t OldFile(std::u16string_view name) {
    return string16_t(PathIn(OldFolder(), name));
}

// Copies a kept file in pieces, and returns the path of the copy. The copy lies in the folder of
// old files under a name that no entry has, so RemoveUnlisted also selects leftovers for deletion.
string16_t MakeCopy(const string16_t& path) {
    InterfacePtr<IIO> file;
    Check(OpenToRead(path, file));
    FileWriter copy(path + u".copy");
    ReadInPieces(*file, [&](std::string_view piece) { copy.Add(piece); });
    copy.Finish();
    return path + u".copy";
}

// Moved files keep their permissions, and those of the data folder exclude users.
void TakeRightsOfFolder(const string16_t& path) {
    // The list is empty but not null: a null DACL would grant everyone full access. Together with
    // the "unprotected" flag, only the entries inherited from the new parent folder remain.
    constexpr winapi::ACL kNoOwnEntries{.AclRevision = winapi::ACL_REVISION, .AclSize = sizeof(winapi::ACL)};
    const windows::Handle file(winapi::CreateFileW(path.c_str(), winapi::READ_CONTROL | winapi::WRITE_DAC, 0,
                                                   nullptr, winapi::OPEN_EXISTING, 0, {}));
    Check(file ? windows::ResultCodeFromSystemError(winapi::SetSecurityInfo(
                     file.get(), winapi::SE_FILE_OBJECT,
                     winapi::DACL_SECURITY_INFORMATION | winapi::UNPROTECTED_DACL_SECURITY_INFORMATION,
                     nullptr, nullptr, &kNoOwnEntries, nullptr))
               : windows::ResultCodeFromLastError());
}

}  // namespace

ReplacedFiles::ReplacedFiles() {
    Check(LoadStore(ListPath(), [&](std::string_view content) {
        const auto lines = text::Cast<string16_t>(content);
        for (const std::u16string_view line : text::Split(lines, u"\n")) {
            auto fields = text::Split(line, u"\t");
            // Lines with fewer than four fields are skipped, including an empty one after the last
            // line break. New fields must go at the end, or older lists would be misread.
            if (fields.size() < 4) continue;
            fields.resize(6);  // earlier versions stored only four
            (fields[0] == u"done" ? done_ : pending_)
                .push_back({string16_t(fields[1]), string16_t(fields[2]), string16_t(fields[3]),
                            string16_t(fields[4]), string16_t(fields[5])});
        }
        return true;
    }));
    TakeBack();
}

void ReplacedFiles::Replace(std::u16string_view component, std::span<const Move> moves,
                            const std::function<void()>& check) {
    // Moves of an earlier call may still be pending if their undoing failed. New moves on top of
    // them would lose the way back.
    TakeBack();
    // The first call in a run drops the entries of earlier runs, and later calls add to the list.
    // So the list covers all components updated in the last run that replaced something.
    Entries pending = Plan(component, moves), done = ofThisRun_ ? done_ : Entries();
    done.insert(done.end(), pending.begin(), pending.end());
    Carry(moves, std::move(pending), std::move(done), check);
    ofThisRun_ = true;
}

std::map<string16_t, ReplacedFiles::Entries> ReplacedFiles::List() const {
    std::map<string16_t, Entries> components;
    for (const Entry& entry : done_) components[entry.component].push_back(entry);
    return components;
}

// Moves copies, so that a failed rollback can be tried again.
void ReplacedFiles::RollBack(std::u16string_view component, const std::function<void()>& check) {
    TakeBack();
    std::vector<Move> moves;
    Entries others;
    for (const Entry& entry : done_) {
        if (entry.component != component) {
            others.push_back(entry);
        } else {
            // An entry without a kept file was new, so its rollback has an empty source and just
            // removes the file.
            moves.push_back({entry.keptAs.empty() ? u"" : MakeCopy(OldFile(entry.keptAs)), entry.path});
        }
    }
    Carry(moves, Plan(component, moves), std::move(others), check);
}

// Returns one entry for each move, in the same order; Carry relies on the equal indexes. Moves no
// files yet, but creates the folders, which remain even if the moves are undone.
ReplacedFiles::Entries ReplacedFiles::Plan(std::u16string_view component, std::span<const Move> moves) {
    Check(CreateDirectories(OldFolder()));
    Entries pending;
    for (const Move& move : moves) {
        Check(CreateDirectories(GetParentPath(move.to)));
        // A new GUID as the name keeps files with equal names from different folders apart.
        const string8_t keptAs = Exists(move.to) ? FormatGuid(NewGuid()) : "";
        pending.push_back(
            {string16_t(component), move.to, text::Cast<string16_t>(keptAs), move.actions, move.hotfix});
    }
    return pending;
}

void ReplacedFiles::Carry(std::span<const Move> moves, Entries pending, Entries done,
                          const std::function<void()>& check) {
    // Must precede the first move. If the process ends in between, the next start finds the
    // pending entries and undoes them.
    Save(done_, pending);
    pending_ = std::move(pending);
    try {
        for (std::size_t i = 0; i < moves.size(); ++i) {
            const string16_t& keptAs = pending_[i].keptAs;
            // The old file is moved away first. A deletion ends here, with the file kept for an
            // undo.
            if (!keptAs.empty()) Check(ReplaceFile(moves[i].to, OldFile(keptAs)));
            if (moves[i].from.empty()) continue;
            Check(ReplaceFile(moves[i].from, moves[i].to));
            TakeRightsOfFolder(moves[i].to);
        }
        check();
        // This is the commit. It stays inside the try block, so that a failure to save also brings
        // the old files back.
        Save(done, {});
    } catch (...) {
        TakeBack();
        throw;
    }
    pending_.clear();
    done_ = std::move(done);
    // Old files may go only now: before the commit, an undo could still need them.
    RemoveUnlisted();
}

void ReplacedFiles::Save(const Entries& done, const Entries& pending) {
    string16_t lines;
    for (const auto& [state, entries] : {std::pair{u"done", &done}, {u"pending", &pending}})
        for (const auto& [component, path, keptAs, actions, hotfix] : *entries)
            lines.append(state)
                .append(u"\t" + component + u"\t" + path + u"\t" + keptAs)
                .append(u"\t" + actions + u"\t" + hotfix + u"\n");
    Check(SaveStore(ListPath(), text::Utf16ToUtf8(lines)));
}

// Undoes all moves made so far. Continues after a failure, and can be repeated.
void ReplacedFiles::TakeBack() {
    if (pending_.empty()) return;
    result_t failure = sOk;
    for (const Entry& entry : pending_) {
        const result_t result =
            entry.keptAs.empty() ? DeleteFile(entry.path) : ReplaceFile(OldFile(entry.keptAs), entry.path);
        // A missing file is no failure: its move was not reached, or an earlier attempt has
        // already undone it.
        if (Failed(result) && !IsMissing(result)) failure = result;
    }
    // Leaves `pending_` and the list on the disk as they are, so that the next call or the next
    // start tries again.
    if (Failed(failure)) throw ResultCodeException(failure, u"the old files can't be restored");
    Save(done_, {});
    pending_.clear();
}

// Files that can't be deleted now are deleted after the next update.
void ReplacedFiles::RemoveUnlisted() const {
    std::ignore = RemoveDirectoryContent(ModuleTracer(), OldFolder(), [&](std::u16string_view path) {
        return std::ranges::count(done_, GetFileName(path), &Entry::keptAs) == 0;
    });
}

}  // namespace host::updater
