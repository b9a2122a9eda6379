/*
 * Opens files while refusing paths that lead through links. The first function opens the last part
 * of the path without following it, then compares the handle's real path with the requested one,
 * which reveals links among the folders. The second builds on it and also rejects a file that is
 * itself a link or has further hard links. The caller's handle is emptied first and filled only
 * after the checks pass.
 */
#include "tuva/windows/without_links.h"

#include "tuva/paths.h"
#include "tuva/trace.h"
#include "winapi/files.h"
#include "winapi/open_files.h"

namespace tuva::filesystem {
namespace {

// A buffer that is too small makes Windows return the needed size with the terminator, otherwise
// the length without it. A path of 300 characters gives 301 first, then 300 < 301, which ends the
// loop.
result_t GetFinalPath(const windows::Handle& file, string16_t& path) {
    path.resize(260);
    for (int tries = 0; tries < 5; ++tries) {
        const auto size = static_cast<winapi::DWORD>(path.size());
        const winapi::DWORD length = winapi::GetFinalPathNameByHandleW(file.get(), path.data(), size, 0);
        if (length == 0) return windows::ResultCodeFromLastError();
        path.resize(length);
        if (length < size) return sOk;
    }
    return eBufferTooSmall;
}

}  // namespace

result_t OpenBehindNoLink(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                          std::uint32_t flags, windows::Handle& file) {
    file = windows::Handle();
    windows::Handle opened(winapi::CreateFileW(string16_t(path).c_str(), access, share, nullptr,
                                               winapi::OPEN_EXISTING,
                                               flags | winapi::FILE_FLAG_OPEN_REPARSE_POINT, {}));
    if (!opened) {
        // Read before tracing, because calls made while tracing could replace the last error.
        const result_t result = windows::ResultCodeFromLastError();
        TUVA_TRACE(ModuleTracer(), 500)
            << "Failed to open file name " << path << " with reparse point flag, error - " << result;
        return result;
    }
    string16_t finalPath;
    if (const result_t result = GetFinalPath(opened, finalPath); Failed(result)) {
        TUVA_TRACE(ModuleTracer(), 500)
            << "Failed to get opened handle path for file " << path << ", error - " << result;
        return result;
    }
    // The open flag protects only the last part of the path. If C:\a is a junction to D:\b,
    // opening C:\a\f yields D:\b\f, which differs here.
    if (!EqualPaths(path, finalPath)) {
        TUVA_TRACE(ModuleTracer(), 700) << "Path mismatch, original is " << path
                                        << ", path of opened handle is " << finalPath << ", access is denied";
        return eAccessDenied;
    }
    file = std::move(opened);
    return sOk;
}

result_t OpenFileWithoutLinks(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                              std::uint32_t flags, windows::Handle& file) {
    file = windows::Handle();
    windows::Handle opened;
    const result_t result = OpenBehindNoLink(path, access, share, flags, opened);
    if (Failed(result)) return result;
    winapi::BY_HANDLE_FILE_INFORMATION facts;
    if (!winapi::GetFileInformationByHandle(opened.get(), &facts)) return windows::ResultCodeFromLastError();
    // The handle refers to the link itself, so its attributes show it. A hard link leaves no trace
    // in the path; only the count reveals it.
    if (facts.nNumberOfLinks > 1 || (facts.dwFileAttributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT)) {
        TUVA_TRACE(ModuleTracer(), 700) << "File " << path << " has reparse point flag, access is denied";
        return eAccessDenied;
    }
    file = std::move(opened);
    return sOk;
}

}  // namespace tuva::filesystem
