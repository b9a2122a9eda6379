#include "known_files.h"

#include "host/framework/store.h"
#include "host/process/installation.h"
#include "tuva/exception.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace host::updater {
namespace {

using namespace tuva;

// Each line contains a file's hash, a tab, and its path.
string16_t ListPath() {
    return string16_t(PathIn(kDataFolder, u"Updater\\files.dat"));
}

string16_t KeyOf(string16_t path) {
    text::ToLowerInPlace(path);
    return path;
}

}  // namespace

KnownFiles::KnownFiles() {
    Check(LoadStore(ListPath(), [&](std::string_view content) {
        for (const std::string_view line : text::Split(content, "\n"))
            if (const auto fields = text::Split(line, "\t"); fields.size() == 2)
                stored_.emplace(text::Cast<string16_t>(fields[1]), fields[0]);
        return true;
    }));
    hashes_ = stored_;
}

bool KnownFiles::Has(const string16_t& path, std::string_view sha256) const {
    const auto known = hashes_.find(KeyOf(path));
    return known != hashes_.end() && known->second == sha256;
}

void KnownFiles::Forget(const string16_t& path) {
    hashes_.erase(KeyOf(path));
}

void KnownFiles::Note(const string16_t& path, const std::string& sha256) {
    hashes_[KeyOf(path)] = sha256;
}

result_t KnownFiles::Flush() {
    if (hashes_ == stored_) return sOk;
    std::string lines;
    for (const auto& [path, sha256] : hashes_)
        lines.append(sha256).append("\t").append(text::Utf16ToUtf8(path)).append("\n");
    const result_t saved = SaveStore(ListPath(), lines);
    if (Succeeded(saved)) stored_ = hashes_;
    return saved;
}

}  // namespace host::updater
