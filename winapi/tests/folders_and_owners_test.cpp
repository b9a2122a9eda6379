#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/dos_time.h"
#include "winapi/files.h"
#include "winapi/known_folders.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/files.h"
#include "winapi/open_files.h"
#include "winapi/time.h"

namespace winapi {
namespace {

TEST(Folders, ReturnsTheCallersDesktopAndTheProcessTempFolder) {
    Machine machine;
    machine.accounts().RunAs(u"User", [&] {
        WCHAR* desktop;
        ASSERT_EQ(SHGetKnownFolderPath(FOLDERID_Desktop, 0, {}, &desktop), S_OK);
        EXPECT_EQ(std::u16string(desktop), u"C:\\Users\\User\\Desktop");
        EXPECT_TRUE(machine.files().Exists(desktop));
        CoTaskMemFree(desktop);

        WCHAR temporary[17];
        EXPECT_EQ(GetTempPathW(16, temporary), 17u);
        EXPECT_EQ(GetTempPathW(17, temporary), 16u);
        EXPECT_EQ(std::u16string(temporary), u"C:\\Windows\\Temp\\");
    });
}

TEST(DosTime, ConvertsTimesSince1980InStepsOfTwoSeconds) {
    Machine machine;
    const auto convert = [](SYSTEMTIME calendar) -> DWORD {
        FILETIME time;
        WORD date, timeOfDay;
        SystemTimeToFileTime(&calendar, &time);
        return FileTimeToDosDateTime(&time, &date, &timeOfDay) ? date << 16 | timeOfDay : GetLastError();
    };
    EXPECT_EQ(convert({2024, 3, 0, 7, 14, 5, 59, 0}), 0x586770BDu);
    EXPECT_EQ(convert({1979, 12, 0, 31, 23, 59, 59, 0}), 87u);
}

TEST(Owners, AcceptsOnlyTheCallerOrTheirGroupsAsNewOwner) {
    Machine machine;
    machine.accounts().AddUser(u"Anna");
    machine.files().Write(u"C:\\a", "x");
    constexpr BYTE kAdministratorsSid[] = {1, 2, 0, 0, 0, 0, 0, 5, 32, 0, 0, 0, 0x20, 2, 0, 0};
    const ACL nobody{2, 0, sizeof(ACL), 0, 0};
    const auto set = [&](DWORD access) {
        const HANDLE file = CreateFileW(u"C:\\a", access, 0, nullptr, OPEN_EXISTING, 0, {});
        if (file == INVALID_HANDLE_VALUE) return GetLastError();
        const DWORD error =
            SetSecurityInfo(file, SE_FILE_OBJECT, 0x80000005, kAdministratorsSid, nullptr, &nobody, nullptr);
        CloseHandle(file);
        return error;
    };
    // In the limited token of an administrator, the group only denies access.
    for (const char16_t* user : {u"Anna", u"User"})
        machine.accounts().RunAs(user, [&] { EXPECT_EQ(set(WRITE_DAC | WRITE_OWNER), 1307u); });
    EXPECT_EQ(set(WRITE_DAC), 5u);
    EXPECT_FALSE(machine.files().SecurityOf(u"C:\\a").hasDacl);
    EXPECT_EQ(set(WRITE_DAC | WRITE_OWNER), 0u);
    EXPECT_EQ(machine.files().SecurityOf(u"C:\\a").owner, kAdministrators);
    machine.accounts().RunAs(u"User", [&] { EXPECT_EQ(set(WRITE_DAC | WRITE_OWNER), 5u); });
}

}  // namespace
}  // namespace winapi
