// Files, folders and paths.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr DWORD FILE_READ_DATA = 0x0001;
inline constexpr DWORD FILE_WRITE_DATA = 0x0002;
inline constexpr DWORD FILE_APPEND_DATA = 0x0004;
inline constexpr DWORD FILE_READ_ATTRIBUTES = 0x0080;

inline constexpr DWORD FILE_SHARE_READ = 1;
inline constexpr DWORD FILE_SHARE_WRITE = 2;
inline constexpr DWORD FILE_SHARE_DELETE = 4;

inline constexpr DWORD CREATE_NEW = 1;
inline constexpr DWORD CREATE_ALWAYS = 2;
inline constexpr DWORD OPEN_EXISTING = 3;
inline constexpr DWORD OPEN_ALWAYS = 4;
inline constexpr DWORD TRUNCATE_EXISTING = 5;

inline constexpr DWORD FILE_ATTRIBUTE_READONLY = 0x01;
inline constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x02;
inline constexpr DWORD FILE_ATTRIBUTE_SYSTEM = 0x04;
inline constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr DWORD FILE_ATTRIBUTE_ARCHIVE = 0x20;
inline constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
inline constexpr DWORD FILE_ATTRIBUTE_TEMPORARY = 0x100;
inline constexpr DWORD FILE_ATTRIBUTE_REPARSE_POINT = 0x400;
inline constexpr DWORD FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;
inline constexpr DWORD FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;
inline constexpr DWORD FILE_FLAG_DELETE_ON_CLOSE = 0x04000000;
inline constexpr DWORD FILE_FLAG_SEQUENTIAL_SCAN = 0x08000000;
inline constexpr DWORD FILE_FLAG_RANDOM_ACCESS = 0x10000000;
inline constexpr DWORD FILE_FLAG_NO_BUFFERING = 0x20000000;
inline constexpr DWORD INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

inline constexpr DWORD FILE_BEGIN = 0;
inline constexpr DWORD FILE_CURRENT = 1;
inline constexpr DWORD FILE_END = 2;

inline constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
inline constexpr DWORD MOVEFILE_COPY_ALLOWED = 2;
inline constexpr DWORD MOVEFILE_DELAY_UNTIL_REBOOT = 4;

HANDLE CreateFileW(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* attributes,
                   DWORD disposition, DWORD flags, HANDLE templateFile);
BOOL ReadFile(HANDLE file, void* buffer, DWORD bytes, DWORD* read, void* overlapped);
BOOL WriteFile(HANDLE file, const void* buffer, DWORD bytes, DWORD* written, void* overlapped);
DWORD SetFilePointer(HANDLE file, LONG distance, LONG* distanceHigh, DWORD origin);
BOOL SetFilePointerEx(HANDLE file, LONGLONG distance, LONGLONG* position, DWORD origin);
BOOL SetEndOfFile(HANDLE file);
BOOL GetFileSizeEx(HANDLE file, LONGLONG* size);
BOOL FlushFileBuffers(HANDLE file);
BOOL GetFileTime(HANDLE file, FILETIME* created, FILETIME* accessed, FILETIME* written);

struct BY_HANDLE_FILE_INFORMATION {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD dwVolumeSerialNumber;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
    DWORD nNumberOfLinks;
    DWORD nFileIndexHigh;
    DWORD nFileIndexLow;
};
BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information);

struct IO_STATUS_BLOCK {
    std::uintptr_t Status;
    std::uintptr_t Information;
};
inline constexpr int FileDispositionInformation = 13;  // 1 byte; 1 deletes the file with its last handle
inline constexpr int FileEndOfFileInformation = 20;    // 8 bytes
NTSTATUS NtSetInformationFile(HANDLE file, IO_STATUS_BLOCK* status, const void* data, ULONG size,
                              int informationClass);

struct WIN32_FILE_ATTRIBUTE_DATA {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
};
DWORD GetFileAttributesW(const WCHAR* name);
BOOL GetFileAttributesExW(const WCHAR* name, int always_zero, WIN32_FILE_ATTRIBUTE_DATA* data);

struct WIN32_FIND_DATAW {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
    DWORD dwReserved0;  // tag of a reparse point
    DWORD dwReserved1;
    WCHAR cFileName[260];
    WCHAR cAlternateFileName[14];
};
HANDLE FindFirstFileW(const WCHAR* pattern, WIN32_FIND_DATAW* data);
HANDLE FindFirstFileExW(const WCHAR* pattern, int level, WIN32_FIND_DATAW* data, int search, void* filter,
                        DWORD flags);
BOOL FindNextFileW(HANDLE search, WIN32_FIND_DATAW* data);
BOOL FindClose(HANDLE search);

BOOL CreateDirectoryW(const WCHAR* name, const SECURITY_ATTRIBUTES* attributes);
BOOL DeleteFileW(const WCHAR* name);
BOOL MoveFileW(const WCHAR* from, const WCHAR* to);
BOOL MoveFileExW(const WCHAR* from, const WCHAR* to, DWORD flags);
// Replaces a file but keeps its attributes, its creation time and, if both files are in the same folder, its
// security. On failure, both files stay unchanged. Makes no backup.
BOOL ReplaceFileW(const WCHAR* replaced, const WCHAR* replacement, const WCHAR* backup, DWORD flags,
                  void* exclude, void* reserved);
BOOL CopyFileW(const WCHAR* from, const WCHAR* to, BOOL failIfExists);

// These return the length of the text, or the needed size with the terminator.
DWORD GetFullPathNameW(const WCHAR* name, DWORD size, WCHAR* buffer, WCHAR** filePart);
DWORD GetLongPathNameW(const WCHAR* name, WCHAR* buffer, DWORD size);
// Creates an empty file, named by up to three characters of the prefix, a number and ".tmp". Returns the
// number, or 0 on failure. Pass 0 as `number`, and a buffer for 260 characters.
UINT GetTempFileNameW(const WCHAR* folder, const WCHAR* prefix, UINT number, WCHAR* name);
DWORD GetCurrentDirectoryW(DWORD size, WCHAR* buffer);
UINT GetWindowsDirectoryW(WCHAR* buffer, UINT size);
UINT GetSystemDirectoryW(WCHAR* buffer, UINT size);

BOOL GetDiskFreeSpaceExW(const WCHAR* folder, ULONGLONG* freeToCaller, ULONGLONG* total, ULONGLONG* free);

}  // namespace winapi
