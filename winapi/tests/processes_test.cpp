#include "winapi/processes.h"

#include <gtest/gtest.h>

#include <atomic>

#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

struct ProcessesTest : testing::Test {
    ~ProcessesTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    // Answers the error, or 0.
    DWORD Start(const WCHAR* application, std::u16string commandLine) {
        if (!CreateProcessW(application, commandLine.data(), nullptr, nullptr, FALSE, CREATE_NO_WINDOW,
                            nullptr, nullptr, nullptr, &started))
            return GetLastError();
        CloseHandle(started.hThread);
        return 0;
    }

    Machine machine;
    PROCESS_INFORMATION started{};
};

TEST_F(ProcessesTest, AProgramRunsAsItsOwnProcess) {
    std::vector<std::u16string> arguments;
    DWORD id = 0;
    machine.processes().AddProgram(u"C:\\Tools\\my tool.exe", [&](const Program& program) {
        arguments = program.arguments;
        id = GetCurrentProcessId();
        return 7;
    });
    ASSERT_EQ(Start(nullptr, uR"("C:\Tools\my tool.exe" a "b c" "\"d\\" e\\f "" "g""h")"), 0);
    EXPECT_EQ(WaitForSingleObject(started.hProcess, INFINITE), WAIT_OBJECT_0);
    DWORD exitCode = 0;
    EXPECT_TRUE(GetExitCodeProcess(started.hProcess, &exitCode));
    EXPECT_EQ(exitCode, 7);
    EXPECT_EQ(id, started.dwProcessId);
    EXPECT_EQ(arguments, (std::vector<std::u16string>{u"a", u"b c", u"\"d\\", uR"(e\\f)", u"", u"g\"h"}));
    EXPECT_EQ(machine.processes().Launches().front().flags, CREATE_NO_WINDOW);

    // It can be opened as long as somebody holds it.
    const HANDLE again = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, id);
    EXPECT_NE(again, HANDLE{});
    CloseHandle(again);
    CloseHandle(started.hProcess);
    EXPECT_EQ(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, id), HANDLE{});
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

TEST_F(ProcessesTest, TheProgramIsFoundInTheCommandLine) {
    machine.processes().AddProgram(u"C:\\a b.exe", [](const Program&) { return 0; });
    machine.files().Write(u"C:\\text.txt", "text");
    const struct {
        const char16_t* application;
        const char16_t* commandLine;
        DWORD error;
    } cases[] = {
        {u"C:\\a b.exe", u"-x", 0},      {nullptr, u"\"C:\\a b.exe\"-x", 0},
        {nullptr, u"C:\\a b.exe -x", 0}, {nullptr, u"C:\\a c.exe", ERROR_FILE_NOT_FOUND},
        {u"C:\\text.txt", u"", 193},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::PrintToString(std::u16string(test.commandLine)));
        EXPECT_EQ(Start(test.application, test.commandLine), test.error);
        if (test.error == 0) CloseHandle(started.hProcess);
    }
}

TEST_F(ProcessesTest, TheEndOfAProcessStopsItsThreads) {
    std::atomic<int> unwound = 0;
    machine.processes().AddProgram(u"C:\\waits.exe", [&](const Program&) -> DWORD {
        struct Witness {
            std::atomic<int>& seen;
            ~Witness() {
                Sleep(0);  // no second exception out of a destructor
                ++seen;
            }
        } witness{unwound};
        Sleep(INFINITE);
        return 0;
    });
    ASSERT_EQ(Start(u"C:\\waits.exe", u""), 0);
    EXPECT_EQ(WaitForSingleObject(started.hProcess, 0), WAIT_TIMEOUT);
    EXPECT_TRUE(TerminateProcess(started.hProcess, 3));
    EXPECT_FALSE(TerminateProcess(started.hProcess, 4));
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    DWORD exitCode = 0;
    GetExitCodeProcess(started.hProcess, &exitCode);
    EXPECT_EQ(exitCode, 3);
    CloseHandle(started.hProcess);

    ASSERT_EQ(Start(u"C:\\waits.exe", u""), 0);
    machine.Reboot();
    EXPECT_EQ(unwound, 2);
    EXPECT_EQ(WaitForSingleObject(started.hProcess, 0), WAIT_OBJECT_0);
    CloseHandle(started.hProcess);
}

TEST_F(ProcessesTest, TheServiceMayEndItself) {
    DWORD exitCode = 0;
    machine.processes().OnServiceEnd([&](DWORD code) { exitCode = code; });
    const HANDLE event = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    const auto waits = [](void* event) {
        return unsigned{WaitForSingleObject(*static_cast<HANDLE*>(event), INFINITE)};
    };
    const auto ends = [](void*) { return unsigned(TerminateProcess(GetCurrentProcess(), 0xBAADBABE)); };
    const HANDLE threads[] = {
        HANDLE{_beginthreadex(nullptr, 0, waits, const_cast<HANDLE*>(&event), 0, nullptr)},
        HANDLE{_beginthreadex(nullptr, 0, ends, nullptr, 0, nullptr)}};
    EXPECT_EQ(WaitForMultipleObjects(2, threads, TRUE, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(exitCode, 0xBAADBABE);
    for (const HANDLE handle : {event, threads[0], threads[1]}) CloseHandle(handle);
}

TEST_F(ProcessesTest, ListsWhatRuns) {
    const DWORD shell = machine.processes().Add({.path = u"C:\\Windows\\explorer.exe", .session = 1});
    machine.processes().End(machine.processes().Add({.path = u"C:\\gone.exe"}));
    const HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
    PROCESSENTRY32W entry{.dwSize = sizeof(entry)};
    std::vector<std::u16string> names;
    for (BOOL more = Process32FirstW(snapshot, &entry); more; more = Process32NextW(snapshot, &entry))
        names.emplace_back(entry.szExeFile);
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    EXPECT_EQ(names, (std::vector<std::u16string>{u"service.exe", u"explorer.exe"}));
    CloseHandle(snapshot);

    DWORD session = 0;
    EXPECT_TRUE(ProcessIdToSessionId(shell, &session));
    EXPECT_EQ(session, 1);
    EXPECT_FALSE(ProcessIdToSessionId(shell + 1, &session));

    const HANDLE process = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, shell);
    WCHAR path[30];
    DWORD size = 23;
    EXPECT_FALSE(QueryFullProcessImageNameW(process, 0, path, &size));
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    size = 24;
    EXPECT_TRUE(QueryFullProcessImageNameW(process, 0, path, &size));
    EXPECT_EQ(std::u16string(path, size), u"C:\\Windows\\explorer.exe");
    EXPECT_FALSE(TerminateProcess(process, 0));  // the handle can't
    CloseHandle(process);
}

}  // namespace
}  // namespace winapi
