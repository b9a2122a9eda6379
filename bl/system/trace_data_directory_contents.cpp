// Traces which data files exist, to help diagnose broken installations.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "tuva/host/page_heap.h"
#include "tuva/host/trace_control.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"

namespace bl::system {
namespace {

using namespace product_platform;
namespace fs = tuva::filesystem;
using tuva::result_t;
using tuva::string16_t;

// The folder listing is made if tracing is enabled for at least one of these channels.
constexpr std::uint32_t kTraceChannels[] = {1, 4, 2};
constexpr std::uint32_t kTracedLevels = 2;
constexpr std::uint32_t kNoBasesEvent = 0;

// Also returns false if the file or folder can't be read.
bool IsEmpty(std::u16string_view path) {
    // A path that can't be read must not be reported as empty, so each failure ends in false. A
    // file is empty at size 0. A folder is empty if the search runs out of entries after "." and
    // "..", which sFalse signals, while any other entry or an error stops the loop with a
    // different result.
    std::uint32_t attributes = 0;
    if (Failed(fs::GetFileAttributes(path, attributes))) return false;
    if (!(attributes & winapi::FILE_ATTRIBUTE_DIRECTORY)) {
        std::uint64_t size = 0;
        return Succeeded(fs::GetFileSize(path, size)) && size == 0;
    }
    fs::FindHandle entry;
    result_t found = entry.FindFirst(path);
    while (found == tuva::sOk && fs::IsDots(entry.GetFileName())) found = entry.FindNext();
    return found == tuva::sFalse;
}

// Takes the folder by value because the pattern is appended to it. A missing folder and a folder
// without a match both give false.
bool HasXmlFiles(string16_t folder) {
    fs::PathAppend(folder, u"*.xml");
    winapi::WIN32_FIND_DATAW first;
    const winapi::HANDLE search = winapi::FindFirstFileW(folder.c_str(), &first);
    if (search == winapi::INVALID_HANDLE_VALUE) return false;
    // Search handles need FindClose, not CloseHandle.
    winapi::FindClose(search);
    return true;
}

// Works in two steps: the quick checks run when the product is ready, and the long folder listing
// waits for the delayed start and then runs as a task.
class TraceDataDirectoryContents final
    : public Logic<TraceDataDirectoryContents, Uses<tuva::IPageHeapControl>,
                   CreatedBy<IProductReadyEvent, IStartupDelayedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xD18CFCAA};
    static constexpr char kName[] = "TraceDataDirectoryContents";
    using Logic::Logic;

    result_t OnProductReady() override {
        return Guarded([&] {
            CheckBases();
            CheckZephConfiguration();
        });
    }

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            const string16_t folder = Expand(u"%DataFolder%");
            if (folder.empty()) {
                TUVA_TRACE(tracer(), 300) << "Failed to get path";
            } else if (tuva::IsTracingEnabledForAny(*context().locator, kTraceChannels)) {
                // The task may run after this method has returned, so it captures its own copy of
                // the folder path.
                PushTask([this, folder] { fs::TraceDirectoryContent(tracer(), folder, kTracedLevels); });
            }
        });
    }

private:
    // Callers treat an empty result as a path that isn't configured and skip their check.
    string16_t Expand(std::u16string_view name) const {
        return tuva::GetEnvironmentString(context().environment.get(), name);
    }

    void CheckBases() {
        const string16_t bases = Expand(u"%Bases%");
        if (bases.empty()) return;
        // Doesn't return here, so an empty folder gets both messages and the diagnostic event. A
        // missing folder gets only the second message and the event.
        if (IsEmpty(bases)) {
            TUVA_TRACE(tracer(), 500) << "AV bases directory \"" << bases << "\" is empty";
        }
        if (HasXmlFiles(bases)) return;
        TUVA_TRACE(tracer(), 500) << bases << " has no *.xml files";
        // The page heap control is optional, and without it the trace is the only sign.
        if (auto* const diagnostics = Find<tuva::IPageHeapControl>())
            std::ignore = diagnostics->OnDiagnosticEvent(kNoBasesEvent);
    }

    void CheckZephConfiguration() {
        const string16_t folder = Expand(u"%DataFolder%");
        if (folder.empty()) return;
        // The file is expected only if at least one of the two names is configured.
        if (Expand(u"%ZephConfigPackedFileName%").empty() && Expand(u"%ZephConfigFileName%").empty()) return;
        if (const bool exists = fs::IsExists(folder + u"\\ushata.xms") == tuva::sOk; !exists) {
            TUVA_TRACE(tracer(), 500) << exists << " not exist";
        }
    }
};

}  // namespace

// A const object is local to its source file by default, so extern is needed for other files to
// refer to this record.
extern const LogicRegistryRecord kTraceDataDirectoryContents =
    LogicRegistryRecord::Of<TraceDataDirectoryContents>();

}  // namespace bl::system
