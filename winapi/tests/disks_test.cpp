/*
 * Checks which control codes an ordinary user may send to a volume. Reading the volume is refused,
 * but a handle opened with no access still answers harmless queries, and the errors show whether a
 * code failed for its rights, its buffer or being unknown.
 */
#include "winapi/disks.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/disks.h"

namespace winapi {
namespace {

TEST(DisksTest, AllowsUsersOnlyControlCodesThatNeedNoAccess) {
    Machine machine;
    machine.disks().SetDrive(u'D', 3);
    machine.disks().SetSerial(3, "S1");
    machine.accounts().RunAs(u"User", [] {
        const auto open = [](DWORD access) {
            return CreateFileW(u"\\\\.\\d:", access, 0, nullptr, OPEN_EXISTING, 0, {});
        };
        EXPECT_EQ(open(GENERIC_READ), INVALID_HANDLE_VALUE);
        const HANDLE volume = open(0);
        DWORD answer[8], size;
        const auto ask = [&](DWORD code) {
            return DeviceIoControl(volume, code, nullptr, 0, answer, sizeof(answer), &size, nullptr)
                       ? 0
                       : GetLastError();
        };
        EXPECT_EQ(ask(IOCTL_VOLUME_GET_VOLUME_DISK_EXTENTS), 0);
        // The first disk extent starts after 8 bytes, the count and its alignment, so its disk
        // number is the third DWORD.
        EXPECT_EQ(answer[2], 3);
        // This error, unlike a denial, shows that the code passed the access check.
        EXPECT_EQ(ask(IOCTL_STORAGE_QUERY_PROPERTY), ERROR_INSUFFICIENT_BUFFER);
        EXPECT_EQ(ask(SMART_RCV_DRIVE_DATA), ERROR_ACCESS_DENIED);
        EXPECT_EQ(ask(0x1234), ERROR_INVALID_FUNCTION);
        EXPECT_TRUE(CloseHandle(volume));
    });
}

}  // namespace
}  // namespace winapi
