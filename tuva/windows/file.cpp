#include "tuva/windows/file.h"

#include "tuva/windows/system.h"
#include "winapi/files.h"

namespace tuva::filesystem {
namespace {

struct Flag {
    std::uint32_t ours;
    winapi::DWORD theirs;
};
constexpr Flag kAccess[] = {{kRead, winapi::GENERIC_READ},
                            {kWrite, winapi::GENERIC_WRITE},
                            {kExecute, winapi::GENERIC_EXECUTE},
                            {kDelete, winapi::DELETE}};
constexpr Flag kShare[] = {{kShareRead, winapi::FILE_SHARE_READ},
                           {kShareWrite, winapi::FILE_SHARE_WRITE},
                           {kShareDelete, winapi::FILE_SHARE_DELETE}};
constexpr Flag kAttributes[] = {{kReadOnly, winapi::FILE_ATTRIBUTE_READONLY},
                                {kArchive, winapi::FILE_ATTRIBUTE_ARCHIVE},
                                {kHidden, winapi::FILE_ATTRIBUTE_HIDDEN},
                                {kSystem, winapi::FILE_ATTRIBUTE_SYSTEM},
                                {kNoBuffering, winapi::FILE_FLAG_NO_BUFFERING},
                                {kRandomAccess, winapi::FILE_FLAG_RANDOM_ACCESS},
                                {kSequentialScan, winapi::FILE_FLAG_SEQUENTIAL_SCAN},
                                {kBackupSemantics, winapi::FILE_FLAG_BACKUP_SEMANTICS}};

template <std::size_t N>
winapi::DWORD Translate(std::uint32_t flags, const Flag (&table)[N]) {
    winapi::DWORD translated = 0;
    for (const Flag& flag : table)
        if (flags & flag.ours) translated |= flag.theirs;
    return translated;
}

winapi::DWORD Translate(Disposition disposition) {
    switch (disposition) {
        case Disposition::CreateAlways:
            return winapi::CREATE_ALWAYS;
        case Disposition::CreateNew:
            return winapi::CREATE_NEW;
        case Disposition::OpenAlways:
            return winapi::OPEN_ALWAYS;
        case Disposition::OpenExisting:
            return winapi::OPEN_EXISTING;
        case Disposition::TruncateExisting:
            return winapi::TRUNCATE_EXISTING;
    }
    return static_cast<winapi::DWORD>(disposition);  // invalid; Windows rejects it
}

}  // namespace

result_t OpenFile(std::u16string_view path, std::uint32_t mode, Disposition disposition,
                  windows::Handle& file, std::uint32_t attributes, void* securityDescriptor) {
    const winapi::SECURITY_ATTRIBUTES security{sizeof(security), securityDescriptor, winapi::FALSE};
    windows::Handle opened(winapi::CreateFileW(string16_t(path).c_str(), Translate(mode, kAccess),
                                               Translate(mode, kShare), &security, Translate(disposition),
                                               Translate(attributes, kAttributes), {}));
    if (!opened) return windows::ResultCodeFromLastError();
    file = std::move(opened);
    return sOk;
}

result_t File::Open(std::u16string_view path, std::uint32_t mode, Disposition disposition,
                    InterfacePtr<IIO>& file) {
    windows::Handle handle;
    const result_t result = OpenFile(path, mode, disposition, handle);
    if (Succeeded(result)) file = Make<File>(std::move(handle));
    return result;
}

result_t File::Read(void* buffer, std::uint32_t size, std::uint32_t& read) {
    winapi::DWORD count = 0;
    if (!winapi::ReadFile(handle_.get(), buffer, size, &count, nullptr))
        return windows::ResultCodeFromLastError();
    read = count;
    return sOk;
}

result_t File::Write(const void* buffer, std::uint32_t size, std::uint32_t& written) {
    winapi::DWORD count = 0;
    if (!winapi::WriteFile(handle_.get(), buffer, size, &count, nullptr))
        return windows::ResultCodeFromLastError();
    written = count;
    return sOk;
}

result_t File::Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) {
    if (origin > SeekOrigin::End) return eInvalidArgument;
    winapi::LONGLONG reached = 0;
    if (!winapi::SetFilePointerEx(handle_.get(), offset, &reached, static_cast<winapi::DWORD>(origin)))
        return windows::ResultCodeFromLastError();
    if (position) *position = static_cast<std::uint64_t>(reached);
    return sOk;
}

result_t File::Tell(std::uint64_t& position) {
    return Seek(SeekOrigin::Current, 0, &position);
}

result_t File::GetSize(std::uint64_t& size) {
    winapi::LONGLONG bytes = 0;
    if (!winapi::GetFileSizeEx(handle_.get(), &bytes)) return windows::ResultCodeFromLastError();
    size = static_cast<std::uint64_t>(bytes);
    return sOk;
}

// Sets the size in one step, without moving the position.
result_t File::SetSize(std::uint64_t size) {
    const auto setInformation = system::OptionalEntries().NtSetInformationFile;
    if (!setInformation) return eNotSupported;
    winapi::IO_STATUS_BLOCK status{};
    return windows::ResultCodeFromNtStatus(
        setInformation(handle_.get(), &status, &size, sizeof(size), winapi::FileEndOfFileInformation));
}

result_t File::Flush() {
    return winapi::FlushFileBuffers(handle_.get()) ? sOk : windows::ResultCodeFromLastError();
}

}  // namespace tuva::filesystem
