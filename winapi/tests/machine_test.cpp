#include "winapi/machine.h"

#include <gtest/gtest.h>

#include <thread>

#include "text.h"
#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"
#include "winapi/registry.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

using namespace std::chrono_literals;

struct MachineTest : testing::Test {
    ~MachineTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }
    Machine machine;
};

TEST_F(MachineTest, FailsOnlyTheRequestedCall) {
    HKEY key;
    ASSERT_EQ(RegCreateKeyExW(HKEY_LOCAL_MACHINE, u"SOFTWARE\\Test", 0, nullptr, 0, KEY_ALL_ACCESS, nullptr,
                              &key, nullptr),
              0);
    machine.Fail("RegSetValueExW", {.error = ERROR_ACCESS_DENIED, .call = 3});
    const DWORD number = 7;
    std::vector<LSTATUS> answers;
    for (const auto* name : {u"a", u"b", u"c", u"d"})
        answers.push_back(RegSetValueExW(key, name, 0, REG_DWORD, &number, sizeof(number)));
    EXPECT_EQ(answers, (std::vector<LSTATUS>{0, 0, ERROR_ACCESS_DENIED, 0}));
    EXPECT_EQ(machine.registry().GetNumber(u"HKLM\\software\\test", u"B"), 7);
    EXPECT_EQ(machine.registry().GetNumber(u"HKLM\\software\\test", u"c"), std::nullopt);
    EXPECT_EQ(machine.Calls("RegSetValueExW"), 4);
    RegCloseKey(key);
}

TEST_F(MachineTest, EndsWaitsByAdvancingTheClock) {
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    DWORD answer = 0;
    machine.clock().RunThrough([&] { answer = WaitForSingleObject(event, 60'000); });
    EXPECT_EQ(answer, WAIT_TIMEOUT);
    EXPECT_EQ(machine.clock().Uptime(), 1h + 1min);
    Sleep(500);
    EXPECT_EQ(machine.clock().Uptime(), 1h + 1min + 500ms);
    CloseHandle(event);
}

TEST_F(MachineTest, WakesOneWaiterOfAnAutoResetEvent) {
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    std::atomic<int> woken = 0;
    std::thread a([&] { woken += WaitForSingleObject(event, 1000) == WAIT_OBJECT_0; });
    std::thread b([&] { woken += WaitForSingleObject(event, 1000) == WAIT_OBJECT_0; });
    machine.clock().AwaitSleepers(2);
    SetEvent(event);
    machine.clock().AwaitSleepers(1);
    machine.clock().Advance(1s);
    a.join();
    b.join();
    EXPECT_EQ(woken, 1);
    CloseHandle(event);
}

TEST_F(MachineTest, ReportsTheFirstSignaledObjectAndAbandonedMutexes) {
    const HANDLE first = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    const HANDLE second = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    const HANDLE mutex = CreateMutexA(nullptr, FALSE, "guard");
    std::thread([&] { WaitForSingleObject(mutex, 0); }).join();
    const HANDLE all[] = {first, second, mutex};
    EXPECT_EQ(WaitForMultipleObjects(3, all, FALSE, 0), 1);
    EXPECT_EQ(WaitForMultipleObjects(3, all, TRUE, 0), WAIT_TIMEOUT);
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_ABANDONED);
    EXPECT_EQ(WaitForMultipleObjects(65, all, FALSE, 0), WAIT_FAILED);
    for (const HANDLE handle : all) CloseHandle(handle);
}

TEST_F(MachineTest, KeepsNamedObjectsUntilTheirLastHandleCloses) {
    const HANDLE event = CreateEventW(nullptr, TRUE, TRUE, u"Global\\Ready");
    EXPECT_EQ(GetLastError(), 0);
    const HANDLE again = CreateEventW(nullptr, FALSE, FALSE, u"Global\\Ready");
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_EQ(WaitForSingleObject(again, 0), WAIT_OBJECT_0);  // state and mode are unchanged
    EXPECT_EQ(machine.OpenHandles().front(), "Event Global\\Ready, opened by CreateEventW");
    EXPECT_EQ(CreateMutexA(nullptr, FALSE, "Global\\Ready"), HANDLE{});
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
    CloseHandle(event);
    CloseHandle(again);
    EXPECT_EQ(OpenEventW(SYNCHRONIZE, FALSE, u"Global\\Ready"), HANDLE{});
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST_F(MachineTest, ReportsATypeMismatchInNativeCalls) {
    const HANDLE mutex = CreateMutexA(nullptr, FALSE, "Global\\Ready");
    constexpr std::u16string_view kName = u"\\BaseNamedObjects\\Ready";
    const UNICODE_STRING name{2 * kName.size(), 2 * kName.size(), kName.data()};
    const OBJECT_ATTRIBUTES attributes{.Length = sizeof(attributes), .ObjectName = &name};
    HANDLE event;
    const NTSTATUS status = NtCreateEvent(&event, SYNCHRONIZE, &attributes, NotificationEvent, FALSE);
    EXPECT_EQ(static_cast<DWORD>(status), 0xC0000024);
    EXPECT_EQ(NtOpenEvent(&event, SYNCHRONIZE, &attributes), status);
    EXPECT_EQ(RtlNtStatusToDosError(status), ERROR_INVALID_HANDLE);
    CloseHandle(mutex);
}

TEST_F(MachineTest, SignalsARegistryWatchOnceForMatchingChanges) {
    struct Case {
        const char* name;
        DWORD filter;
        BOOL subtree;
        std::function<void(Registry&, HKEY)> change;
        bool fires;
    };
    const Case cases[] = {
        {"value", REG_NOTIFY_CHANGE_LAST_SET, FALSE, [](auto& r, HKEY) { r.SetNumber(u"HKLM\\W", u"v", 1); },
         true},
        {"value, but only names are watched", REG_NOTIFY_CHANGE_NAME, FALSE,
         [](auto& r, HKEY) { r.SetNumber(u"HKLM\\W", u"v", 1); }, false},
        {"sub key", REG_NOTIFY_CHANGE_NAME, FALSE, [](auto& r, HKEY) { r.Create(u"HKLM\\W\\New"); }, true},
        {"value in a subkey", REG_NOTIFY_CHANGE_LAST_SET, FALSE,
         [](auto& r, HKEY) { r.SetNumber(u"HKLM\\W\\Sub", u"v", 1); }, false},
        {"value in a subkey, subtree", REG_NOTIFY_CHANGE_LAST_SET, TRUE,
         [](auto& r, HKEY) { r.SetNumber(u"HKLM\\W\\Sub", u"v", 1); }, true},
        {"deleted", REG_NOTIFY_CHANGE_LAST_SET, FALSE, [](auto& r, HKEY) { r.Delete(u"HKLM\\W"); }, true},
        {"closed", REG_NOTIFY_CHANGE_LAST_SET, FALSE, [](auto&, HKEY key) { RegCloseKey(key); }, true},
    };
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        machine.registry().Create(u"HKLM\\W\\Sub");
        HKEY key;
        ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, u"W", 0, KEY_READ, &key), 0);
        ASSERT_EQ(RegNotifyChangeKeyValue(key, test.subtree, test.filter, event, TRUE), 0);
        test.change(machine.registry(), key);
        EXPECT_EQ(WaitForSingleObject(event, 0), test.fires ? WAIT_OBJECT_0 : WAIT_TIMEOUT);
        machine.registry().SetNumber(u"HKLM\\W", u"v", 2);
        EXPECT_EQ(WaitForSingleObject(event, 0),
                  test.fires || test.filter == 1 ? WAIT_TIMEOUT : WAIT_OBJECT_0);
        RegCloseKey(key);
        WaitForSingleObject(event, 0);
    }
    CloseHandle(event);
}

TEST(MachineStateTest, KeepsRegistryAndFilesBetweenRuns) {
    std::string folder = std::filesystem::temp_directory_path() / "state-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    std::u16string user;  // a key that is loaded at the user's logon
    {
        Machine machine({.root = folder});
        user = u"HKU\\" + ToUtf16(machine.accounts().Find(u"User")->sid) + u"\\Software";
        machine.registry().SetNumber(user, u"Kept", 5);
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Kept", u"Name", u"value");
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Dropped", u"Name", u"value");
        machine.registry().Delete(u"HKLM\\SOFTWARE\\Dropped");
        machine.files().Write(u"C:\\a.txt", "a");
        machine.files().SetAttributes(u"C:\\a.txt", FILE_ATTRIBUTE_HIDDEN);
    }
    {
        Machine machine({.root = folder});
        EXPECT_EQ(machine.registry().GetText(u"HKLM\\software\\kept", u"name"), u"value");
        EXPECT_EQ(machine.registry().GetNumber(user, u"Kept"), 5);
        EXPECT_FALSE(machine.registry().Exists(u"HKLM\\SOFTWARE\\Dropped"));
        EXPECT_EQ(GetFileAttributesW(u"C:\\a.txt"), FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_ARCHIVE);
    }
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace winapi
