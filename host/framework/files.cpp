#include "host/framework/files.h"

#include "tuva/paths.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace host {

using namespace tuva;
using namespace tuva::filesystem;

result_t LoadFile(const string16_t& path, string8_t& content) {
    InterfacePtr<IIO> file;
    const result_t result =
        File::Open(path, kRead | kShareRead | kShareDelete, Disposition::OpenExisting, file);
    return Succeeded(result) ? ReadAll(*file, content) : result;
}

result_t SaveFile(const string16_t& path, std::string_view content) {
    const string16_t fresh = path + u".new";
    InterfacePtr<IIO> file;
    result_t result = File::Open(fresh, kWrite, Disposition::CreateAlways, file);
    if (result == ePathNotFound) {
        result = CreateDirectories(GetParentPath(path));
        if (Succeeded(result)) result = File::Open(fresh, kWrite, Disposition::CreateAlways, file);
    }
    // WriteAll also sets the file's size, with a Windows function that may be unavailable.
    std::uint32_t written = 0;
    if (Succeeded(result))
        result = file->Write(content.data(), static_cast<std::uint32_t>(content.size()), written);
    if (Succeeded(result)) result = written == content.size() ? file->Flush() : eOutOfSpace;
    file.reset();
    if (Succeeded(result)) result = ReplaceFile(fresh, path);
    if (Failed(result)) winapi::DeleteFileW(fresh.c_str());
    return result;
}

result_t ReplaceFile(const string16_t& from, const string16_t& to) {
    return winapi::MoveFileExW(from.c_str(), to.c_str(), winapi::MOVEFILE_REPLACE_EXISTING)
               ? sOk
               : windows::ResultCodeFromLastError();
}

}  // namespace host
