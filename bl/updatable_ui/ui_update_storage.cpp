/*
 * Keeps one update's folder on disk and swaps files between it and the product's folder. A
 * download is checked in steps: ReadIndex compares the index's SHA-256 before parsing it,
 * VerifyFiles compares the listed files, and VerifyPrograms demands a signature where programs or
 * trust are concerned. Once LockProduct has succeeded, Apply copies the old files aside and then
 * replaces them, while Rollback and RestoreReplaced bring the copies back through the same
 * Replace. Names from the index are joined to the product's folder, so ParseIndex rejects an index
 * with names that would leave it.
 */
#include "ui_update_storage.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "bl/crypto/file_verifier.h"
#include "index_rules.h"
#include "tuva/host/environment.h"
#include "tuva/host/json.h"
#include "tuva/letter_case.h"
#include "tuva/outside_name.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/protected_folder.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/system.h"
#include "tuva/windows/temp_folder.h"

namespace bl::updatable_ui {
namespace {

using namespace tuva::filesystem;
using tuva::IIO;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;
using tuva::string8_t;

constexpr char16_t kRollbackFolder[] = u"rollback";

// Reads 65,536 bytes at a time, so that a large archive doesn't have to fit into memory. Throws on
// failure, so a partial hash is never returned. The result has 64 upper-case digits; a byte 0xA7
// becomes "A7".
string8_t Sha256Hex(IIO& file) {
    const std::shared_ptr<EVP_MD_CTX> hash(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
    tuva::Check(EVP_DigestInit_ex(hash.get(), EVP_sha256(), nullptr) == 1);
    std::vector<std::uint8_t> piece(64 << 10);
    for (std::uint32_t read = 1; read > 0;) {
        tuva::Check(file.Read(piece.data(), static_cast<std::uint32_t>(piece.size()), read));
        tuva::Check(EVP_DigestUpdate(hash.get(), piece.data(), read) == 1);
    }
    std::uint8_t digest[32];
    tuva::Check(EVP_DigestFinal_ex(hash.get(), digest, nullptr) == 1);
    string8_t text;
    for (const std::uint8_t byte : digest) {
        text.push_back("0123456789ABCDEF"[byte >> 4]);
        text.push_back("0123456789ABCDEF"[byte & 0xF]);
    }
    return text;
}

// An unreadable file has an empty hash, which never matches.
bool Fits(std::string_view hash, std::string_view checksum) {
    // Sha256Hex yields upper case, but a checksum may be written in lower case.
    return !hash.empty() && tuva::text::EqualsIgnoreCase(hash, checksum);
}

// Returns whether the file is a program or library, whatever its name is. Unreadable files count as programs,
// because a user can lock a file during this check.
bool IsProgram(std::u16string_view path) {
    InterfacePtr<IIO> file;
    const result_t opened = File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file);
    // A missing file can't be a program. VerifyPrograms also asks about product files that may not
    // exist.
    if (Failed(opened)) return !IsMissing(opened);
    char mark[2];
    std::uint32_t read = 0;
    // Compares only the bytes that were read, so an empty file or a single "M" is no program.
    return Failed(file->Read(mark, sizeof(mark), read)) || std::string_view(mark, read) == "MZ";
}

// Returns true for files that control whom the product's programs trust and which library they load. Compares
// the long path, because Windows also finds a file by its short name, or with a dot at the end.
bool DecidesWhatIsTrusted(std::u16string_view path) {
    const string16_t fullPath = GetFullPath(path);
    string16_t longPath;
    // A missing file has no long path, so the full path has to do then. Any other failure leaves
    // the name unknown, and the file counts as one of these.
    const result_t found = GetLongPath(fullPath, longPath);
    if (Failed(found) && !IsMissing(found)) return true;
    const std::u16string_view name = GetFileName(Succeeded(found) ? longPath : fullPath);
    return tuva::text::EqualsIgnoreCase(name, u"publisher.pem") ||
           tuva::text::EqualsIgnoreCase(name, u"crypto_ssl.config");
}

// Flushes the copy, so that it's complete even after a power failure.
result_t CopyWhole(std::u16string_view from, std::u16string_view to) {
    // Never overwrites. Callers must first move or delete what is at the target.
    const result_t copied = CopyFile(from, to, /*failIfExists=*/true);
    InterfacePtr<IIO> copy;
    // A write-protected copy can't be flushed; Windows writes it to disk in its own time.
    if (Failed(copied) || Failed(File::Open(to, kWrite, Disposition::OpenExisting, copy))) return copied;
    return copy->Flush();
}

// Without a target, Windows deletes the file at the next start. With one, the source must stay in
// place until then.
result_t MoveOnReboot(const string16_t& from, const string16_t* to) {
    const winapi::DWORD flags =
        winapi::MOVEFILE_DELAY_UNTIL_REBOOT | (to ? winapi::MOVEFILE_REPLACE_EXISTING : 0);
    return winapi::MoveFileExW(from.c_str(), to ? to->c_str() : nullptr, flags)
               ? tuva::sOk
               : tuva::windows::ResultCodeFromLastError();
}

string16_t GetFolder(tuva::IServiceLocator& locator, std::u16string_view variable) {
    string16_t folder = tuva::GetEnvironmentString(tuva::Get<tuva::IEnvironment>(locator).get(), variable);
    tuva::Check(!folder.empty());  // otherwise, names would be relative to the service's current folder
    return folder;
}

void AddMissingRule(UpdateIndex& index, const char16_t* kind) {
    if (std::ranges::count(index.rules, kind, &Rule::rule) == 0) index.rules.push_back({kind, kAnyValue});
}

}  // namespace

UiUpdateStorage::UiUpdateStorage(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                 std::u16string_view contentId)
    : locator_(locator),
      tracer_(tracer),
      contentId_(contentId),
      root_(JoinPath(JoinPath(GetFolder(locator, u"%DataFolder%"), u"UpdatableUi"), contentId)),
      product_(GetFolder(locator, u"%ProductFolder%")) {
    tuva::Check(IsContentId(contentId));
}

bool UiUpdateStorage::IsContentId(std::u16string_view contentId) {
    return StaysBelow(contentId) && !IsDots(contentId) && contentId.find_first_of(u"\\/") == contentId.npos;
}

string16_t UiUpdateStorage::In(std::u16string_view name) const {
    return JoinPath(root_, name);
}

string16_t UiUpdateStorage::InProduct(std::u16string_view name) const {
    return JoinPath(product_, name);
}

// Makes sure that the folder can contain only this update's files.
void UiUpdateStorage::Create() {
    const tuva::windows::Handle updates = HoldProtectedFolderOf(root_);
    // A failed check also differs from sFalse. Removal is tried then too, and its failure throws,
    // so old files can't remain unnoticed.
    if (IsExists(root_) != tuva::sFalse) tuva::Check(tuva::filesystem::RemoveAll(root_));
    tuva::Check(CreateDirectories(extractedFolder()));
}

void UiUpdateStorage::RemoveAll() {
    TUVA_TRACE(tracer(), 700) << "Removing data for " << contentId_;
    std::ignore = TUVA_TRY(tracer(), tuva::filesystem::RemoveAll(root_));
}

// --- Download

string8_t UiUpdateStorage::GetFileSha256Hex(std::u16string_view path) const {
    // Assigned only after the whole file was read, so a failure halfway still leaves it empty.
    string8_t hash;
    std::ignore = tuva::Guarded(tracer(), [&] {
        InterfacePtr<IIO> file;
        tuva::Check(File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file));
        hash = Sha256Hex(*file);
    });
    return hash;
}

bool UiUpdateStorage::HasData(std::string_view checksum) const {
    return Fits(GetFileSha256Hex(dataFile()), checksum);
}

result_t UiUpdateStorage::ReadIndex(std::string_view checksum, UpdateIndex& index) const {
    // The order matters: the parser sees only an index with the expected checksum, and the
    // product's files are compared with a list that is known to be the right one. The caller's
    // index changes only after the last check.
    if (!Fits(GetFileSha256Hex(indexFile()), checksum)) return tuva::eInvalidSignature;
    UpdateIndex read;
    if (const result_t parsed = ParseIndex(read); Failed(parsed)) return parsed;
    // A missing original file counts as another product version, just like a different one.
    if (Failed(VerifyFiles(product_, read.originalFiles))) return tuva::eInvalidVersion;
    index = std::move(read);
    return tuva::sOk;
}

// Doesn't look at the checksum. ReadIndex does that first, while Rollback calls this directly to
// learn the names of the replaced files.
result_t UiUpdateStorage::ParseIndex(UpdateIndex& index) const {
    const auto staysBelow = [](const EntryFileInfo& file) { return StaysBelow(file.filename); };
    try {
        InterfacePtr<IIO> file;
        string8_t text;
        tuva::Check(File::Open(indexFile(), kRead | kShareRead, Disposition::OpenExisting, file));
        tuva::Check(ReadAll(*file, text));
        UpdateIndex read;
        tuva::DeserializeJson(locator_, text, read);
        // An index without a rule of these kinds gets one with kAnyValue; a rule that is present
        // stays unchanged.
        AddMissingRule(read, kInstallTypeRule);
        AddMissingRule(read, kStartupTypeRule);
        // Names of both lists are later joined to the product's folder, for reading or for
        // replacing. A single one that leads elsewhere makes the whole index invalid.
        if (!std::ranges::all_of(read.originalFiles, staysBelow) ||
            !std::ranges::all_of(read.updateFiles, [&](const IndexEntry& entry) {
                return std::ranges::all_of(entry.modules, staysBelow);
            }))
            throw tuva::InvalidArgumentException(u"a file lies outside of the product's folder");
        index = std::move(read);
        return tuva::sOk;
    } catch (...) {
        const string16_t failure = u"Failed to deserialize index from " + indexFile() + u":";
        return tuva::handle_current_exception(tracer(), tuva::text::Utf16ToUtf8(failure).c_str());
    }
}

result_t UiUpdateStorage::VerifyFiles(std::u16string_view folder,
                                      const tuva::vector_t<EntryFileInfo>& files) const {
    for (const auto& [filename, checksum] : files) {
        const string16_t path = JoinPath(folder, filename);
        const string8_t hash = GetFileSha256Hex(path);
        if (hash.empty()) return tuva::eFileNotFound;
        if (!Fits(hash, checksum)) {
            TUVA_TRACE(tracer(), 500)
                << "Hash not match for " << path << ". Expected " << checksum << ", calculated " << hash;
            return tuva::eInvalidSignature;
        }
    }
    return tuva::sOk;
}

result_t UiUpdateStorage::VerifyPrograms(const tuva::vector_t<EntryFileInfo>& files) const {
    for (const EntryFileInfo& file : files) {
        const string16_t path = JoinPath(extractedFolder(), file.filename),
                         replaced = InProduct(file.filename);
        // A text file that replaces a text file needs no signature. One that replaces a program
        // does, even if its own content doesn't start with "MZ", and so does a file that can't be
        // read.
        if (!IsProgram(path) && !IsProgram(replaced) && !DecidesWhatIsTrusted(replaced)) continue;
        if (!crypto::FileVerifier(locator_, tracer_).VerifyFile(path)) return tuva::eInvalidSignature;
    }
    return tuva::sOk;
}

// --- Product files

result_t UiUpdateStorage::LockProduct(product_platform::IProductModulesUpdateLocker& locker) {
    return locker.Lock(lock_);
}

// Has two phases. Until PrepareRollback is done, the product is untouched, so its failure needs no
// repair. From Replace on, a failure leads to Restore, which puts back all names, also those that
// weren't replaced yet.
UiUpdateApplyResult UiUpdateStorage::Apply(const FileNames& names) {
    tuva::Check(lock_ != nullptr);
    TUVA_TRACE(tracer(), 700) << "Try apply update from " << contentId_;
    if (!PrepareRollback(names)) {
        TUVA_TRACE(tracer(), 300) << "Failed to prepare rollback";
        return UiUpdateApplyResult::NotApplied;
    }
    if (Replace(names, extractedFolder(), u".unmod", Missing::Fails)) return UiUpdateApplyResult::Applied;
    TUVA_TRACE(tracer(), 300) << "Failed to replace files";
    return Restore(names) ? UiUpdateApplyResult::RestoredFromRollback
                          : UiUpdateApplyResult::RestoreScheduledOnReboot;
}

UiUpdateRollbackResult UiUpdateStorage::Rollback() {
    tuva::Check(lock_ != nullptr);
    UpdateIndex index;
    FileNames names;
    // The index lists the names in the normal case. If it can't be parsed, the names are taken
    // from the copies themselves.
    if (const result_t parsed = ParseIndex(index); Succeeded(parsed)) {
        for (const IndexEntry& entry : index.updateFiles)
            for (const EntryFileInfo& file : entry.modules) names.push_back(file.filename);
    } else {
        TUVA_TRACE(tracer(), 300) << "Failed to read index, rc " << parsed;
        const result_t listed = ListRollbackFiles(names);
        if (Failed(listed)) return UiUpdateRollbackResult::ScheduledOnReboot;
        if (names.empty()) return UiUpdateRollbackResult::IndexUnreadable;
    }
    return Restore(names) ? UiUpdateRollbackResult::RolledBack : UiUpdateRollbackResult::ScheduledOnReboot;
}

bool UiUpdateStorage::RestoreReplaced() {
    tuva::Check(lock_ != nullptr);
    FileNames names;
    // Uses the names of the copies and not the index, because their folder exists only if
    // PrepareRollback finished. No copies mean that nothing was replaced, which counts as success.
    return Succeeded(ListRollbackFiles(names)) && (names.empty() || Restore(names));
}

// The folder gets its name only when all copies are complete, because RestoreReplaced uses all files in it.
bool UiUpdateStorage::PrepareRollback(const FileNames& names) {
    const string16_t folder = In(kRollbackFolder), unfinished = folder + u".new";
    // A leftover from an earlier attempt would make CopyWhole fail, or would mix old copies with
    // new ones.
    for (const string16_t& old : {folder, unfinished})
        if (IsExists(old) != tuva::sFalse) std::ignore = tuva::filesystem::RemoveAll(old);
    for (const string16_t& name : names) {
        const string16_t source = InProduct(name), target = JoinPath(unfinished, name);
        TUVA_TRACE(tracer(), 700) << "Creating rollback for " << source;
        if (const result_t created = CreateDirectories(GetParentPath(target)); Failed(created)) {
            TUVA_TRACE(tracer(), 300)
                << "Failed to create directory " << GetParentPath(target) << ", rc: " << created;
            return false;
        }
        // Also fails if the product lacks the file. An update can therefore only replace files,
        // not add new ones.
        if (const result_t copied = CopyWhole(source, target); Failed(copied)) {
            TUVA_TRACE(tracer(), 300) << "Failed to copy " << source << " to " << target << ", rc " << copied;
            return false;
        }
    }
    return names.empty() || Succeeded(TUVA_TRY(tracer(), MoveFile(unfinished, folder)));
}

// Fails if the folder can't be read, because treating it as empty would lose the copies.
result_t UiUpdateStorage::ListRollbackFiles(FileNames& names) const {
    const string16_t folder = In(kRollbackFolder);
    RecursiveDirectoryIterator entry;
    result_t result = entry.Open(folder);
    for (; result == tuva::sOk; result = entry.Next()) {
        const string16_t name = entry.Current()->GetFileName();
        if (IsDots(name)) continue;
        if (!entry.Current()->IsFile()) return tuva::eAccessDenied;
        // Cuts off the folder and the separator. With the folder C:\d\rollback, which has 13
        // characters, C:\d\rollback\UI\main.html becomes UI\main.html.
        names.push_back(JoinPath(entry.CurrentDirectory(), name).substr(folder.size() + 1));
    }
    return IsMissing(result) ? tuva::sOk : result;
}

// Copies the files back instead of moving them, so that the rollback folder stays complete and a
// failed attempt can be repeated.
bool UiUpdateStorage::Restore(const FileNames& names) {
    const string16_t folder = In(kRollbackFolder);
    TUVA_TRACE(tracer(), 700) << "Try rollback " << contentId_ << " using " << folder;
    // An interrupted replacement may have moved the product's file away without putting another
    // there, so a missing target is fine.
    if (Replace(names, folder, u".mod", Missing::IsFine)) return true;

    TUVA_TRACE(tracer(), 300) << "Try to do rollback on reboot";
    // Schedules all files, also those that Replace has just restored, and goes on after a failure
    // so that as many as possible return.
    for (const string16_t& name : names) {
        const string16_t source = JoinPath(folder, name), target = InProduct(name);
        if (const result_t moved = MoveOnReboot(source, &target); Failed(moved)) {
            TUVA_TRACE(tracer(), 300)
                << "Failed to move " << source << " to " << target << " on reboot: " << moved;
        }
    }
    return false;
}

bool UiUpdateStorage::Replace(const FileNames& names, std::u16string_view source, std::u16string_view suffix,
                              Missing missing) {
    // Stops at the first failure, which can leave a mixture of old and new files; Apply and
    // Restore deal with that. With the suffix .unmod, UI\main.html is set aside as
    // UI\main.html.unmod.
    return std::ranges::all_of(names, [&](const string16_t& name) {
        const string16_t target = InProduct(name);
        return Replace(target, JoinPath(source, name), target + string16_t(suffix), missing);
    });
}

// Renames the old file instead of overwriting it, because Windows lets a loaded program or library
// be renamed but not written.
bool UiUpdateStorage::Replace(const string16_t& target, const string16_t& with, const string16_t& aside,
                              Missing missing) {
    TUVA_TRACE(tracer(), 700) << "Replacing " << target << " with " << with;
    // Don't move the old file away if there is no new one.
    if (IsExists(with) != tuva::sOk) {
        TUVA_TRACE(tracer(), 300) << "Failed to find " << with;
        return false;
    }
    std::ignore = DeleteFile(aside);
    if (const result_t moved = MoveFile(target, aside); Succeeded(moved)) {
        // The old file may still be in use, so the next system start deletes it. If that can't be
        // scheduled, only a spare file remains.
        if (const result_t marked = MoveOnReboot(aside, nullptr); Failed(marked)) {
            TUVA_TRACE(tracer(), 300) << "Failed to mark " << aside << " for deletion: " << marked;
        }
    } else if (missing == Missing::Fails || !IsMissing(moved)) {
        TUVA_TRACE(tracer(), 300) << "Failed to rename " << target << " to " << aside;
        return false;
    }
    // The target is free now, as CopyWhole requires. If the copy fails, a part of it may remain
    // there; Restore then moves that part aside like any other old file.
    if (const result_t copied = CopyWhole(with, target); Failed(copied)) {
        TUVA_TRACE(tracer(), 300) << "Failed to copy " << with << " to " << target;
        return false;
    }
    return true;
}

}  // namespace bl::updatable_ui
