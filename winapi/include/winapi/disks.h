// Queries volumes ("\\.\C:") and the disks behind them ("\\.\PhysicalDrive0"), both opened with CreateFileW.
// Only administrators may open them for reading or writing.
#pragma once

#include "winapi/types.h"

namespace winapi {

inline constexpr DWORD IOCTL_STORAGE_GET_DEVICE_NUMBER = 0x002D1080;
inline constexpr DWORD IOCTL_STORAGE_QUERY_PROPERTY = 0x002D1400;
inline constexpr DWORD IOCTL_VOLUME_GET_VOLUME_DISK_EXTENTS = 0x00560000;
inline constexpr DWORD IOCTL_SCSI_PASS_THROUGH = 0x0004D004;
inline constexpr DWORD SMART_RCV_DRIVE_DATA = 0x0007C088;

// Buffers have the layout of a 32-bit process.
BOOL DeviceIoControl(HANDLE device, DWORD code, const void* in, DWORD inSize, void* out, DWORD outSize,
                     DWORD* returned, void* overlapped);

}  // namespace winapi
