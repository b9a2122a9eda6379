// Opens files with the framework's flags.
#pragma once

#include "tuva/io.h"
#include "tuva/windows/handle.h"

namespace tuva::filesystem {

// The requested access, and what others may do while the file is open.
enum OpenMode : std::uint32_t {
    kRead = 0x1,
    kWrite = 0x2,
    kExecute = 0x4,
    kDelete = 0x8,
    kShareRead = 0x10000,
    kShareWrite = 0x20000,
    kShareDelete = 0x40000,
};

enum class Disposition : std::uint32_t {
    CreateAlways = 1,
    CreateNew = 2,
    OpenAlways = 3,
    OpenExisting = 4,
    TruncateExisting = 5,
};

enum OpenAttributes : std::uint32_t {
    kReadOnly = 0x1,
    kArchive = 0x2,
    kHidden = 0x4,
    kSystem = 0x8,
    kNoBuffering = 0x10000,
    kRandomAccess = 0x20000,
    kSequentialScan = 0x40000,
    kBackupSemantics = 0x80000,  // also opens folders
};

// A new file gets the security descriptor, if there is one.
result_t OpenFile(std::u16string_view path, std::uint32_t mode, Disposition disposition,
                  windows::Handle& file, std::uint32_t attributes = 0, void* securityDescriptor = nullptr);

class File final : public Implements<IIO> {
public:
    static result_t Open(std::u16string_view path, std::uint32_t mode, Disposition disposition,
                         InterfacePtr<IIO>& file);

    explicit File(windows::Handle handle) : handle_(std::move(handle)) {}
    const windows::Handle& handle() const { return handle_; }

    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override;
    result_t Write(const void* buffer, std::uint32_t size, std::uint32_t& written) override;
    result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override;
    result_t Tell(std::uint64_t& position) override;
    result_t GetSize(std::uint64_t& size) override;
    result_t SetSize(std::uint64_t size) override;
    result_t Flush() override;

private:
    windows::Handle handle_;
};

}  // namespace tuva::filesystem
