#include "host/migration/self_defence.h"

#include "host/process/host.h"
#include "host/process/installation.h"
#include "ostrel/records/bl_settings.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/handle.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"
#include "winapi/open_files.h"

namespace host::migration {
namespace {

using namespace tuva;

// Returns the full path without links. If the file can't be opened, its links aren't resolved.
string16_t Resolve(std::u16string_view path) {
    using namespace winapi;
    const string16_t full = filesystem::GetFullPath(path);
    const tuva::windows::Handle file(CreateFileW(full.c_str(), 0,
                                                 FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                                 nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, {}));
    if (!file) return full;
    constexpr DWORD kLongestPath = 32768;
    string16_t real(kLongestPath, u'\0');
    const DWORD length = GetFinalPathNameByHandleW(file.get(), real.data(), kLongestPath, 0);
    return length > 0 && length < kLongestPath ? string16_t(real.c_str()) : full;
}

}  // namespace

SelfDefence::SelfDefence(Host& host) : tasks_(host.framework->taskManager()) {}

result_t SelfDefence::FollowSettings(const bool&, bool& changed) {
    ost::cBLSettings settings;
    const result_t read = ost_tuva::OstrelErrorToTuvaResult(tasks_.GetProfileInfo("Product", settings));
    if (Failed(read)) return read;
    const bool before = isActive();
    wanted_ = settings.selfProtection != 0;
    changed = isActive() != before;
    return sOk;
}

result_t SelfDefence::RegisterInvisibleProcess(std::uint32_t processId) {
    const std::scoped_lock lock(mutex_);
    return Guarded(ModuleTracer(), [&] { invisible_.insert(processId); });
}

std::set<std::uint32_t> SelfDefence::invisibleProcesses() const {
    const std::scoped_lock lock(mutex_);
    return invisible_;
}

result_t SelfDefence::RegisterProtectedProcess(std::uint32_t processId) {
    if (!winapi::Machine::Current().processes().Find(processId)) return eNotFound;
    const std::scoped_lock lock(mutex_);
    return Guarded(ModuleTracer(), [&] { protected_.insert(processId); });
}

std::set<std::uint32_t> SelfDefence::protectedProcesses() const {
    const std::scoped_lock lock(mutex_);
    return protected_;
}

result_t SelfDefence::IsFileProtected(std::u16string_view path) {
    if (!isActive()) return sFalse;
    return Guarded(ModuleTracer(), [&] {
        using namespace filesystem;
        const string16_t real = Resolve(path);
        for (const char16_t* folder : {kProductFolder, kDataRoot})
            if (MatchPathWithMask(real, folder, kDirectoryMask | kInSubdirectories | kSkipPathPrefix))
                return sOk;
        return sFalse;
    });
}

}  // namespace host::migration
