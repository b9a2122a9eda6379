#include "tuva/windows/filesystem.h"

#include <memory>

#include "read_text.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/file.h"
#include "tuva/windows/library.h"
#include "winapi/known_folders.h"
#include "winapi/shell.h"

namespace tuva::filesystem {
namespace {

result_t Outcome(winapi::BOOL succeeded) {
    return succeeded ? sOk : windows::ResultCodeFromLastError();
}

// Opens files and folders for queries, without blocking others.
result_t OpenToAsk(std::u16string_view path, windows::Handle& file) {
    return OpenFile(path, kShareRead | kShareWrite | kShareDelete, Disposition::OpenExisting, file,
                    kBackupSemantics);
}

result_t EnsureDirectory(const string16_t& path) {
    const result_t result = Outcome(winapi::CreateDirectoryW(path.c_str(), nullptr));
    std::uint32_t attributes = 0;
    if (Failed(result)) std::ignore = GetFileAttributes(path, attributes);
    return attributes & winapi::FILE_ATTRIBUTE_DIRECTORY ? sOk : result;
}

}  // namespace

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes) {
    const winapi::DWORD found = winapi::GetFileAttributesW(string16_t(path).c_str());
    if (found == winapi::INVALID_FILE_ATTRIBUTES) return windows::ResultCodeFromLastError();
    attributes = found;
    return sOk;
}

result_t IsExists(std::u16string_view path) {
    std::uint32_t attributes;
    const result_t result = GetFileAttributes(path, attributes);
    return IsMissing(result) ? sFalse : result;
}

bool Exists(std::u16string_view path) {
    const result_t exists = IsExists(path);
    Check(exists);
    return exists == sOk;
}

bool IsPlainFile(std::u16string_view path) {
    std::uint32_t attributes = 0;
    return Succeeded(GetFileAttributes(path, attributes)) &&
           !(attributes & (winapi::FILE_ATTRIBUTE_DIRECTORY | winapi::FILE_ATTRIBUTE_REPARSE_POINT));
}

result_t GetFileSize(std::u16string_view path, std::uint64_t& size) {
    windows::Handle file;
    if (const result_t result = OpenToAsk(path, file); Failed(result)) return result;
    winapi::LONGLONG found;
    if (!winapi::GetFileSizeEx(file.get(), &found)) return windows::ResultCodeFromLastError();
    size = static_cast<std::uint64_t>(found);
    return sOk;
}

result_t GetFileTimes(std::u16string_view path, FileTimes& times) {
    windows::Handle file;
    if (const result_t result = OpenToAsk(path, file); Failed(result)) return result;
    winapi::FILETIME created, accessed, written;
    if (!winapi::GetFileTime(file.get(), &created, &accessed, &written))
        return windows::ResultCodeFromLastError();
    times = {DateTime(Ticks(created)), DateTime(Ticks(written)), DateTime(Ticks(accessed))};
    return sOk;
}

result_t GetAvailableSpace(std::u16string_view folder, DiskSpace& space) {
    winapi::ULONGLONG available, total;
    if (!winapi::GetDiskFreeSpaceExW(string16_t(folder).c_str(), &available, &total, nullptr))
        return windows::ResultCodeFromLastError();
    space = {total, available};
    return sOk;
}

result_t LoadFileContents(std::u16string_view path, vector_t<std::uint8_t>& content,
                          std::uint32_t maximumSize) try {
    InterfacePtr<IIO> file;
    std::uint64_t size = 0;
    result_t result = File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file);
    if (Succeeded(result)) result = file->GetSize(size);
    if (Failed(result)) return result;
    Check(size < maximumSize);

    vector_t<std::uint8_t> bytes(size);
    std::uint32_t read = 0;
    result = file->Read(bytes.data(), static_cast<std::uint32_t>(size), read);
    if (Failed(result)) return result;
    if (read != size) return eUnexpected;
    content = std::move(bytes);
    return sOk;
} catch (const std::bad_alloc&) {
    return eOutOfMemory;
}

result_t CreateDirectories(std::u16string_view path) {
    if (path.empty()) return eInvalidArgument;
    // Begin with the last folder: the caller may have no access to existing parents.
    std::vector<string16_t> missing{string16_t(path)};
    result_t result;
    while ((result = EnsureDirectory(missing.back())) == ePathNotFound) {
        string16_t parent = GetParentPath(missing.back());
        if (parent.empty() || parent == missing.back()) break;
        missing.push_back(std::move(parent));
    }
    for (missing.pop_back(); Succeeded(result) && !missing.empty(); missing.pop_back())
        result = EnsureDirectory(missing.back());
    return result;
}

result_t MoveFile(std::u16string_view from, std::u16string_view to) {
    return Outcome(winapi::MoveFileW(string16_t(from).c_str(), string16_t(to).c_str()));
}

result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists) {
    return Outcome(winapi::CopyFileW(string16_t(from).c_str(), string16_t(to).c_str(), failIfExists));
}

result_t DeleteFile(std::u16string_view path) {
    return Outcome(winapi::DeleteFileW(string16_t(path).c_str()));
}

result_t GetCurrentDirectory(string16_t& path) {
    return windows::ReadText(path, [](winapi::WCHAR* buffer, winapi::DWORD size) {
        return winapi::GetCurrentDirectoryW(size, buffer);
    });
}

result_t GetWindowsDirectory(string16_t& path) {
    return windows::ReadText(path, &winapi::GetWindowsDirectoryW);
}

result_t GetSystemDirectory(string16_t& path) {
    return windows::ReadText(path, &winapi::GetSystemDirectoryW);
}

result_t GetFullPath(std::u16string_view path, string16_t& full) {
    const string16_t name(path);
    const auto read = [&](winapi::WCHAR* buffer, winapi::DWORD size) {
        return winapi::GetFullPathNameW(name.c_str(), size, buffer, nullptr);
    };
    return windows::ReadText(full, read, 2, eUnspecifiedError);
}

string16_t GetFullPath(std::u16string_view path) {
    string16_t full;
    const result_t result = GetFullPath(path, full);
    if (Failed(result)) throw SystemException(result, u"product_platform::windows::detail::GetFullPath");
    return full;
}

string16_t GetFolderPath(int folder, winapi::HANDLE token) {
    winapi::WCHAR path[261] = {};
    Check(winapi::SHGetFolderPathW({}, folder, token, winapi::SHGFP_TYPE_CURRENT, path) >= 0);
    return path;
}

int FolderNumberFromKnownFolder(const winapi::GUID& folder) {
    using namespace winapi;
    static constexpr std::pair<GUID, int> kFolders[] = {
        {FOLDERID_ProgramFiles, CSIDL_PROGRAM_FILES},
        {FOLDERID_ProgramFilesX86, CSIDL_PROGRAM_FILESX86},
        {FOLDERID_ProgramData, CSIDL_COMMON_APPDATA},
        {FOLDERID_Windows, CSIDL_WINDOWS},
        {FOLDERID_System, CSIDL_SYSTEM},
        {FOLDERID_SystemX86, CSIDL_SYSTEMX86},
    };
    for (const auto& [known, number] : kFolders)
        if (known == folder) return number;
    throw CheckResultFailedException(eNotFound);
}

string16_t GetKnownFolderPath(const winapi::GUID& folder) {
    windows::Module shell;
    Check(windows::LoadModule(u"shell32.dll", shell));
    decltype(&winapi::SHGetKnownFolderPath) getPath = nullptr;
    if (Failed(windows::GetModuleSymbol(shell.get(), "SHGetKnownFolderPath", getPath)))
        return GetFolderPath(FolderNumberFromKnownFolder(folder));
    winapi::WCHAR* path = nullptr;
    const winapi::HRESULT result = getPath(folder, winapi::KF_FLAG_NO_ALIAS, {}, &path);
    const std::unique_ptr<void, decltype(&winapi::CoTaskMemFree)> owner(path, &winapi::CoTaskMemFree);
    Check(result >= 0);
    return path;
}

}  // namespace tuva::filesystem
