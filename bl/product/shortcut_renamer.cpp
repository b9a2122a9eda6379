#include "shortcut_renamer.h"

#include "bl/core/product_info.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"
#include "winapi/base.h"
#include "winapi/files.h"

namespace bl::product {

namespace fs = tuva::filesystem;
using tuva::result_t;
using tuva::string16_t;

ShortcutRenamer::ShortcutRenamer(const product_platform::LogicBase& logic, std::string_view section)
    : locator_(logic.context().locator),
      tracer_(logic.tracer()),
      journal_(*tuva::Get<product_platform::IBlPersistentStorage>(*locator_), {section, "Renaming"}) {}

std::u16string_view ShortcutRenamer::NameOf(std::u16string_view path) {
    const std::u16string_view file = fs::GetFileName(path);
    return file.substr(0, file.rfind(u'.'));
}

// --- Installer's list

tuva::IStorage& ShortcutRenamer::List() {
    if (!list_) {
        const auto root = tuva::text::Utf16ToUtf8(product_info::GetProductInfo().productRegistryKey);
        tuva::Check(tuva::Get<tuva::IRegistryStorageFactory>(*locator_)->CreateRegistryStorage(
            "HKEY_LOCAL_MACHINE\\" + root + "\\Installer\\Shortcuts", list_, false));
    }
    return *list_;
}

string16_t ShortcutRenamer::GetName(std::string_view nameKey) {
    tuva::variant_t value;
    const result_t result = List().GetValue(nameKey, value);
    if (Failed(result)) {
        TUVA_TRACE(tracer_.get(), 300)
            << "Get registry value failed,  key= " << nameKey << ", err=" << result;
        return {};
    }
    const string16_t* const text = value.Get<string16_t>();
    return text ? *text : throw std::bad_cast();
}

void ShortcutRenamer::SetName(std::string_view nameKey, std::u16string_view name) {
    tuva::Check(List().SetValue(nameKey, string16_t(name)));
}

// --- Files

bool ShortcutRenamer::Rename(const string16_t& path, const ShortcutInfo& info) {
    const string16_t newPath = fs::JoinPath(fs::GetParentPath(path), info.name + u".lnk");
    // If the new name is taken, record nothing: Settle would take that file for this shortcut.
    if (!fs::Exists(newPath)) {
        Journal journal = journal_;
        journal.nameKey = info.nameKey;
        journal.from = path;
        journal.to = newPath;
        std::erase(journal.replaced, newPath);
        tuva::Check(journal_.Set(journal));
    }
    const bool moved = Move(path, newPath);
    if (moved) SetName(info.nameKey, info.name);
    EndMove();
    return moved;
}

// Returns false if neither the file nor a copy of it has the new name.
bool ShortcutRenamer::Move(const string16_t& path, const string16_t& newPath) {
    if (newPath == path) return true;
    const result_t moved = fs::MoveFile(path, newPath);
    TUVA_TRACE(tracer_.get(), 700) << "Rename '" << path << "' to '" << newPath << "' rc = " << moved;
    if (Succeeded(moved)) return true;
    const result_t copied = fs::CopyFile(path, newPath, true);
    TUVA_TRACE(tracer_.get(), 700) << "Copy '" << path << "' to '" << newPath << "' rc = " << copied;
    if (Failed(copied)) return false;
    // Once this is stored, the copy is the shortcut, whatever else fails.
    Journal journal = journal_;
    journal.from.clear();
    journal.replaced.push_back(path);
    tuva::Check(journal_.Set(journal));
    return true;
}

void ShortcutRenamer::EndMove() {
    journal_ = Journal{.replaced = journal_.Get().replaced};
}

// Makes the name in the installer's list match the shortcut's file.
void ShortcutRenamer::Settle() {
    const Journal journal = journal_;
    if (!journal.nameKey.empty() && fs::Exists(journal.to)) {
        const bool copied = !journal.from.empty() && fs::Exists(journal.from);
        SetName(journal.nameKey, NameOf(copied ? journal.from : journal.to));
        if (copied) tuva::Check(fs::DeleteFile(journal.to));  // the copy may be incomplete
    }
    EndMove();
}

// Files that were in use may be closed by now. The rest are deleted at the next reboot.
bool ShortcutRenamer::RemoveReplaced() {
    Journal journal = journal_;
    std::erase_if(journal.replaced, [&](const string16_t& path) {
        const result_t deleted = fs::DeleteFile(path);
        if (Succeeded(deleted) || fs::IsMissing(deleted) ||
            winapi::MoveFileExW(path.c_str(), nullptr, winapi::MOVEFILE_DELAY_UNTIL_REBOOT))
            return true;
        TUVA_TRACE(tracer_.get(), 300) << "Remove '" << path << "' win error = " << winapi::GetLastError();
        return false;
    });
    journal_ = journal;
    return journal.replaced.empty();
}

}  // namespace bl::product
