#include "host/framework/store.h"

#include <zlib.h>

#include "document.h"
#include "host/framework/files.h"
#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/registry.h"

namespace host {

using namespace tuva;

namespace {

// Each file begins with this mark and the checksum of the rest.
constexpr std::string_view kMark = "VSTORE1\n";
constexpr std::size_t kHeadSize = kMark.size() + sizeof(std::uint32_t);

std::string HeadFor(std::string_view content) {
    const auto checksum = static_cast<std::uint32_t>(
        crc32_z(0, reinterpret_cast<const Bytef*>(content.data()), content.size()));
    return std::string(kMark).append(reinterpret_cast<const char*>(&checksum), sizeof(checksum));
}

// The registry has a key for each store, to detect files that something else removed. Create keys after
// files, and delete keys before files, so that a kill in between causes no false report.
constexpr std::u16string_view kStores = u"HKLM\\Software\\NorvaneLab\\stores\\";

winapi::Registry& Registry() {
    return winapi::Machine::Current().registry();
}

std::u16string KeyOf(std::u16string_view path) {
    return std::u16string(kStores).append(path);
}

// If this fails, the store's next change tries again.
void Note(std::u16string_view path) {
    std::ignore = Guarded(ModuleTracer(), [&] { Registry().Create(KeyOf(path)); });
}

void Miss(const string16_t& path) {
    if (!Registry().Exists(KeyOf(path))) return;
    winapi::Notice(
        "Stored data is lost because this file is missing: " + std::string(text::Utf16ToUtf8(path)) + ".");
    ForgetStores(path);
}

// Copies a damaged file without replacing earlier copies.
result_t CopyAside(const string16_t& path, string16_t& aside) {
    aside = path + u".damaged";
    for (int number = 2; !winapi::CopyFileW(path.c_str(), aside.c_str(), winapi::TRUE); ++number) {
        if (const result_t result = windows::ResultCodeFromLastError(); result != eAlreadyExists)
            return result;
        aside = path + u".damaged" + ToString16(number);
    }
    return sOk;
}

// Users may not have access to the files.
template <class Action>
result_t AsService(Action action) {
    return Guarded(ModuleTracer(), [&] {
        const windows::RevertToSelfScope asService;
        return action();
    });
}

result_t Load(const string16_t& path, const std::function<bool(std::string_view)>& read) {
    string8_t file;
    const result_t loaded = LoadFile(path, file);
    if (IsMissing(loaded)) return Miss(path), sOk;
    if (Failed(loaded)) return loaded;

    const std::string_view content = std::string_view(file).substr(std::min(kHeadSize, file.size()));
    bool whole = false;
    const bool understood = file.starts_with(HeadFor(content)) &&
                            Succeeded(Guarded(ModuleTracer(), [&] { whole = read(content); }));
    if (whole) return sOk;

    string16_t aside;
    if (const result_t kept = CopyAside(path, aside); Failed(kept)) return kept;
    if (!understood) std::ignore = DeleteStore(path);  // a file that remains is rejected again
    winapi::Notice(std::string("Stored data was damaged: ") +
                   (understood ? "parts of it are lost" : "all of it is lost") +
                   ". The damaged file is kept as " + std::string(text::Utf16ToUtf8(aside)) + ".");
    return sOk;
}

}  // namespace

void SayNotStored(result_t reason) {
    winapi::Notice("A change couldn't be saved: " + std::string(GetResultCodeText(reason)) + ".");
}

bool ForgetStores(std::u16string_view path) {
    return Succeeded(Guarded(ModuleTracer(), [&] {
        if (Registry().Exists(KeyOf(path))) Registry().Delete(KeyOf(path));
    }));
}

result_t Commit(IStorage& storage, const std::function<void()>& change) {
    if (Document* const document = DocumentOf(storage)) return document->Commit(change);
    return Guarded(ModuleTracer(), [&] { return change(), storage.Flush(); });
}

result_t SaveStore(const string16_t& path, std::string_view content) {
    return AsService([&] {
        const result_t result = SaveFile(path, HeadFor(content).append(content));
        if (Succeeded(result)) Note(path);
        return result;
    });
}

result_t DeleteStore(const string16_t& path) {
    return AsService([&] {
        const bool forgotten = ForgetStores(path);
        const result_t deleted = filesystem::DeleteFile(path);
        if (Failed(deleted) && !IsMissing(deleted)) return Note(path), deleted;
        if (!forgotten) ForgetStores(path);  // works now if the disk was full
        return sOk;
    });
}

result_t LoadStore(const string16_t& path, const std::function<bool(std::string_view)>& read) {
    return AsService([&] { return Load(path, read); });
}

}  // namespace host
