/*
 * These tests drive Win32 process, thread, token and session calls against a simulated machine and
 * compare the results with what the machine records. A test first sets the machine up with
 * programs given as callbacks, files, accounts or hooks, then calls the API and reads the outcome
 * through handles, exit codes or the launch list. Callbacks run concurrently with the test and
 * write into its local variables, so a test waits on a process, thread or event handle before it
 * reads them. A handle left open makes the test fail when the fixture is destroyed.
 */
#include "winapi/processes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>

#include "text.h"
#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/security.h"
#include "winapi/sessions.h"
#include "winapi/sync.h"
#include "winapi/system.h"

namespace winapi {
namespace {

// The destructor body runs before the members are destroyed, so the machine can still be asked for
// its open handles. It runs after the test body, which means a test has to close what it opened,
// including the process handle that Start leaves behind.
struct ProcessesTest : testing::Test {
    ~ProcessesTest() override { EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>()); }

    // Returns the error, or 0.
    DWORD Start(const WCHAR* application, std::u16string commandLine) {
        // The command line is passed by value because CreateProcessW takes a mutable buffer, and
        // the copy gives it one even when the caller passed a literal.
        if (!CreateProcessW(application, commandLine.data(), nullptr, nullptr, FALSE, CREATE_NO_WINDOW,
                            nullptr, nullptr, nullptr, &started))
            return GetLastError();
        // Only the thread handle is closed here. After a return of 0 the caller owns
        // started.hProcess and must close it; after an error there is no new handle to close.
        CloseHandle(started.hThread);
        return 0;
    }

    Machine machine;
    // A successful start overwrites both handles, so a test that starts several processes has to
    // close the earlier ones first or it loses them.
    PROCESS_INFORMATION started{};
};

TEST_F(ProcessesTest, ResumesASuspendedProcessUnlessItHasEnded) {
    // The program increments this on its own thread while the test thread reads it, hence the
    // atomic.
    std::atomic<int> runs = 0;
    machine.processes().AddProgram(u"C:\\a.exe", [&](const Program&) { return ++runs; });
    // The order matters because the counter carries over between passes. The ended process comes
    // first and must leave it at 0, then the live one raises it to 1. In the opposite order the
    // ended pass would see 1 and fail.
    for (const bool ended : {true, false}) {
        ASSERT_TRUE(CreateProcessW(u"C:\\a.exe", nullptr, nullptr, nullptr, FALSE, CREATE_SUSPENDED, nullptr,
                                   nullptr, nullptr, &started));
        // A suspended process is already registered under its id although none of its code has
        // run.
        EXPECT_TRUE(machine.processes().Find(started.dwProcessId));
        if (ended) TerminateProcess(started.hProcess, 9);
        // ResumeThread returns the previous suspend count, or 0xFFFFFFFF on failure. A process
        // handle is not a thread handle and so fails. The thread handle then gives 1 for the
        // suspension made at creation and 0 once that is lifted, even if the process was
        // terminated in between.
        EXPECT_EQ(ResumeThread(started.hProcess), 0xFFFFFFFF);
        EXPECT_EQ(ResumeThread(started.hThread), 1u);
        EXPECT_EQ(ResumeThread(started.hThread), 0u);
        // The program body has finished or been skipped once the thread handle is signaled, so the
        // counter can be compared only after this wait.
        WaitForSingleObject(started.hThread, INFINITE);
        EXPECT_EQ(runs, ended ? 0 : 1);
        for (const HANDLE handle : {started.hProcess, started.hThread}) CloseHandle(handle);
    }
}

TEST_F(ProcessesTest, RemovesPrivilegesFromARestrictedToken) {
    HANDLE own, restricted, narrow;
    ASSERT_TRUE(OpenProcessToken(GetCurrentProcess(), TOKEN_ALL_ACCESS, &own));
    ASSERT_TRUE(
        CreateRestrictedToken(own, DISABLE_MAX_PRIVILEGE, 0, nullptr, 0, nullptr, 0, nullptr, &restricted));
    // AdjustTokenPrivileges also returns TRUE when the token lacks the privilege and reports that
    // only through GetLastError, so both have to be checked to learn whether the token holds it.
    const auto holds = [](HANDLE token, const WCHAR* name) {
        TOKEN_PRIVILEGES wanted{1, {{{}, SE_PRIVILEGE_ENABLED}}};
        LookupPrivilegeValueW(nullptr, name, &wanted.Privileges[0].Luid);
        return AdjustTokenPrivileges(token, FALSE, &wanted, 0, nullptr, nullptr) && GetLastError() == 0;
    };
    EXPECT_TRUE(holds(own, u"SeDebugPrivilege"));
    // DISABLE_MAX_PRIVILEGE strips the new token of its privileges except SeChangeNotifyPrivilege,
    // while the token it was made from keeps its own.
    EXPECT_FALSE(holds(restricted, u"SeDebugPrivilege"));
    EXPECT_TRUE(holds(restricted, u"SeChangeNotifyPrivilege"));

    DWORD session = 3;
    // The access mask given here is enough to query the copy later but not to change its session,
    // so the next call fails and the copy stays in session 0.
    ASSERT_TRUE(DuplicateTokenEx(own, 0x0B, nullptr, SecurityImpersonation, TokenPrimary, &narrow));
    EXPECT_FALSE(SetTokenInformation(narrow, TokenSessionId, &session, sizeof(session)));
    EXPECT_TRUE(SetTokenInformation(restricted, TokenSessionId, &session, sizeof(session)));
    // The session variable is overwritten by each query, so the 3 left from above cannot pass for
    // a result. Only the restricted token took the change; the token it derives from still reports
    // 0.
    for (const auto& [token, expected] : {std::pair(own, 0u), {restricted, 3u}, {narrow, 0u}}) {
        EXPECT_TRUE(GetTokenInformation(token, TokenSessionId, &session, sizeof(session), nullptr));
        EXPECT_EQ(session, expected);
        CloseHandle(token);
    }
}

TEST_F(ProcessesTest, RunsAProgramAsItsOwnProcess) {
    std::vector<std::u16string> arguments;
    DWORD id = 0;
    // The id is taken inside the callback to show that the code sees itself as the new process and
    // not as the test's process.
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

    // An ended process can be opened while a handle to it exists.
    const HANDLE again = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, id);
    EXPECT_NE(again, HANDLE{});
    CloseHandle(again);
    CloseHandle(started.hProcess);
    // This was the last handle to the ended process, so its id no longer leads to anything and the
    // same call that worked above now fails.
    EXPECT_EQ(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, id), HANDLE{});
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

TEST_F(ProcessesTest, FindsTheProgramInTheCommandLine) {
    machine.processes().AddProgram(u"C:\\a b.exe", [](const Program&) { return 0; });
    machine.files().Write(u"C:\\text.txt", "text");
    // With an application given, the command line is not searched for a program. Without one, a
    // quoted name ends at its closing quote even if -x follows directly, and an unquoted name may
    // contain a space, so the search has to go past "C:\a" to find "C:\a b.exe". An existing file
    // that is no program gives 193, and a folder gives ERROR_ACCESS_DENIED.
    const struct {
        const char16_t* application;
        const char16_t* commandLine;
        DWORD error;
    } cases[] = {
        {u"C:\\a b.exe", u"-x", 0},      {nullptr, u"\"C:\\a b.exe\"-x", 0},
        {nullptr, u"C:\\a b.exe -x", 0}, {nullptr, u"C:\\a c.exe", ERROR_FILE_NOT_FOUND},
        {u"C:\\text.txt", u"", 193},     {u"C:\\Windows", u"", ERROR_ACCESS_DENIED},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::PrintToString(std::u16string(test.commandLine)));
        EXPECT_EQ(Start(test.application, test.commandLine), test.error);
        // A failed start yields no new process handle, and started may still hold the closed one
        // from an earlier case.
        if (test.error == 0) CloseHandle(started.hProcess);
    }
}

TEST_F(ProcessesTest, StopsTheThreadsOfAnEndedProcess) {
    std::atomic<int> unwound = 0;
    // The event resets itself after releasing one wait, so the second run below can use it again
    // without seeing the first run's signal.
    const HANDLE ready = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    machine.processes().AddProgram(u"C:\\waits.exe", [&](const Program&) -> DWORD {
        // When the program body returns, this destructor blocks on a thread that sleeps forever,
        // which keeps the process running. Ending the process stops that thread, the wait returns,
        // and the count goes up once the remaining calls have been made.
        struct Worker {
            HANDLE thread;
            std::atomic<int>& ended;
            ~Worker() {
                WaitForSingleObject(thread, INFINITE);
                FlushFileBuffers(thread);
                ShutdownBlockReasonDestroy({});
                CloseHandle(thread);
                ++ended;
            }
        };
        const auto sleep = [](void*) { return Sleep(INFINITE), 0u; };
        const Worker worker{HANDLE{_beginthreadex(nullptr, 0, sleep, nullptr, 0, nullptr)}, unwound};
        SetEvent(ready);
        return 0;  // the destructor outlives the process, so its calls must not throw
    });
    ASSERT_EQ(Start(u"C:\\waits.exe", u""), 0);
    WaitForSingleObject(ready, INFINITE);
    // The program has signaled and may already have returned, yet the process is still running
    // because its worker's destructor is waiting.
    EXPECT_EQ(WaitForSingleObject(started.hProcess, 0), WAIT_TIMEOUT);
    EXPECT_TRUE(TerminateProcess(started.hProcess, 3));
    // An ended process cannot be ended again, and the failed attempt leaves the exit code at 3
    // rather than 4.
    EXPECT_FALSE(TerminateProcess(started.hProcess, 4));
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    DWORD exitCode = 0;
    GetExitCodeProcess(started.hProcess, &exitCode);
    EXPECT_EQ(exitCode, 3);
    CloseHandle(started.hProcess);

    // This second process is left running on purpose, so that the reboot is what ends it.
    ASSERT_EQ(Start(u"C:\\waits.exe", u""), 0);
    WaitForSingleObject(ready, INFINITE);
    machine.Reboot();
    // Both destructors have finished by the time Reboot returns: one released by TerminateProcess,
    // the other by the reboot. The handle from before the reboot is still usable and shows the
    // process as ended.
    EXPECT_EQ(unwound, 2);
    EXPECT_EQ(WaitForSingleObject(started.hProcess, 0), WAIT_OBJECT_0);
    CloseHandle(started.hProcess);
    CloseHandle(ready);
}

TEST_F(ProcessesTest, EndsAProgramThatIsStartedDuringAReboot) {
    machine.files().Write(u"C:\\child.exe", MakeImageFile({}));
    machine.processes().AddProgram(u"C:\\parent.exe", [](const Program&) {
        PROCESS_INFORMATION child{};
        EXPECT_TRUE(CreateProcessW(u"C:\\child.exe", nullptr, nullptr, nullptr, FALSE, 0, nullptr, nullptr,
                                   nullptr, &child));
        for (const HANDLE handle : {child.hProcess, child.hThread}) CloseHandle(handle);
        return 0;
    });
    // The test's own CreateProcessW is the first call and the parent's is the second, so the 2
    // puts the hook on the parent's call. There it waits on the parent process itself, which keeps
    // the call pending until the reboot ends that process.
    machine.Before("CreateProcessW", [] { WaitForSingleObject(GetCurrentProcess(), 1000); }, 2);
    ASSERT_EQ(Start(u"C:\\parent.exe", u""), 0);
    // Without this the reboot might come before the parent has reached its CreateProcessW, and no
    // child would be launched at all.
    machine.clock().AwaitSleepers(1);
    machine.Reboot();
    ASSERT_EQ(machine.processes().Launches().size(), 2);
    // The child's launch is still recorded, as the count of 2 shows, but a process started while
    // the machine goes down must not be left running afterwards.
    EXPECT_FALSE(machine.processes().Find(machine.processes().Launches().back().id));
    CloseHandle(started.hProcess);
}

TEST_F(ProcessesTest, ReportsACrashedProgramAndContinues) {
    std::vector<std::string> said;
    // The listener refers to the vector, so it is declared after it and destroyed before it.
    const NoticeListener listener([&](const std::string& line, NoticeKind) { said.push_back(line); });
    machine.processes().AddProgram(
        u"C:\\a.exe", [](const Program&) -> DWORD { throw std::runtime_error("The disk is full"); });
    ASSERT_EQ(Start(u"C:\\a.exe", u""), 0);
    WaitForSingleObject(started.hProcess, INFINITE);
    DWORD exitCode = 0;
    GetExitCodeProcess(started.hProcess, &exitCode);
    // An exception that leaves the program does not reach the test. It turns into this exit code
    // and a single notice with the file name, without its folder, and the exception's text. The
    // notice has to be sent before the process handle is signaled, because the test reads it right
    // after the wait.
    EXPECT_EQ(exitCode, 0xE06D7363);
    EXPECT_EQ(said, (std::vector<std::string>{"a.exe has crashed: The disk is full"}));
    CloseHandle(started.hProcess);
}

TEST_F(ProcessesTest, StopsAllThreadsWhenTheServiceEndsItself) {
    DWORD exitCode = 0;
    machine.processes().OnServiceEnd([&](DWORD code) { exitCode = code; });
    // Nothing sets this event, so only the end of the service can release the thread that waits on
    // it.
    const HANDLE event = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    const auto waits = [](void* event) {
        return unsigned{WaitForSingleObject(*static_cast<HANDLE*>(event), INFINITE)};
    };
    // The conversion only gives the lambda the return type a thread function needs; the value is
    // not checked.
    const auto ends = [](void*) { return unsigned(TerminateProcess(GetCurrentProcess(), 0xBAADBABE)); };
    const HANDLE threads[] = {
        HANDLE{_beginthreadex(nullptr, 0, waits, const_cast<HANDLE*>(&event), 0, nullptr)},
        HANDLE{_beginthreadex(nullptr, 0, ends, nullptr, 0, nullptr)}};
    // Both threads count as finished once the service ends itself, while the test thread carries
    // on and can read the code passed to the callback.
    EXPECT_EQ(WaitForMultipleObjects(2, threads, TRUE, INFINITE), WAIT_OBJECT_0);
    EXPECT_EQ(exitCode, 0xBAADBABE);
    for (const HANDLE handle : {event, threads[0], threads[1]}) CloseHandle(handle);
}

TEST_F(ProcessesTest, ListsRunningProcesses) {
    const DWORD shell = machine.processes().Add({.path = u"C:\\Windows\\explorer.exe", .session = 1});
    // A process that was added and ended again, with no handle held on it, must be absent from the
    // snapshot.
    machine.processes().End(machine.processes().Add({.path = u"C:\\gone.exe"}));
    const HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
    // The caller has to fill in dwSize before Process32FirstW, which uses it to check the
    // structure.
    PROCESSENTRY32W entry{.dwSize = sizeof(entry)};
    std::vector<std::u16string> names;
    for (BOOL more = Process32FirstW(snapshot, &entry); more; more = Process32NextW(snapshot, &entry))
        names.emplace_back(entry.szExeFile);
    // The loop stops on any failure, so the error code is what tells the end of the list from a
    // real problem. The process the test itself runs in, service.exe, comes first.
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    EXPECT_EQ(names, (std::vector<std::u16string>{u"service.exe", u"explorer.exe"}));
    CloseHandle(snapshot);

    DWORD session = 0;
    EXPECT_TRUE(ProcessIdToSessionId(shell, &session));
    EXPECT_EQ(session, 1);
    EXPECT_FALSE(ProcessIdToSessionId(shell + 1, &session));

    const HANDLE process = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, shell);
    WCHAR path[30];
    // The path has 23 characters and needs a 24th place for its terminator, so 23 is one too few.
    // On success the size is set to the length without the terminator, again 23, which is why it
    // can be used to build the string below.
    DWORD size = 23;
    EXPECT_FALSE(QueryFullProcessImageNameW(process, 0, path, &size));
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    size = 24;
    EXPECT_TRUE(QueryFullProcessImageNameW(process, 0, path, &size));
    EXPECT_EQ(std::u16string(path, size), u"C:\\Windows\\explorer.exe");
    // The device form of the path is 44 characters long. It does not fit the 30 of this buffer,
    // but it does fit the 45 of the next one with its terminator.
    EXPECT_EQ(GetProcessImageFileNameW(process, path, std::size(path)), 0);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    WCHAR name[45];
    EXPECT_EQ(GetProcessImageFileNameW(process, name, std::size(name)), 44);
    EXPECT_EQ(std::u16string(name), u"\\Device\\HarddiskVolume1\\Windows\\explorer.exe");
    EXPECT_FALSE(TerminateProcess(process, 0));  // the handle lacks the access
    CloseHandle(process);
}

TEST_F(ProcessesTest, ReturnsTheWaitChainOfAThread) {
    WAITCHAIN_NODE_INFO nodes[16];
    DWORD count = 16;
    // Starting at TRUE shows that the call really writes the flag, since FALSE is expected first.
    BOOL isCycle = TRUE;
    const HWCT session = OpenThreadWaitChainSession(0, nullptr);
    const auto ask = [&] {
        // The count is the buffer's capacity on the way in and the chain's length on the way out,
        // so it must be reset before each call. Otherwise the second call would offer room for
        // just one node.
        count = 16;
        return GetThreadWaitChain(session, 0, 0, GetCurrentThreadId(), &count, nodes, &isCycle);
    };
    ASSERT_TRUE(ask());
    EXPECT_EQ(count, 1);
    EXPECT_EQ(nodes[0].ObjectStatus, WAITCHAIN_NODE_INFO::WctStatusRunning);
    EXPECT_EQ(nodes[0].ThreadObject.ThreadId, GetCurrentThreadId());
    EXPECT_FALSE(isCycle);
    // One node more than the buffer holds. The call fails but still reports the full length and
    // the cycle flag.
    machine.processes().SetWaitChain(GetCurrentThreadId(), std::vector<WAITCHAIN_NODE_INFO>(17), true);
    EXPECT_FALSE(ask());
    EXPECT_EQ(GetLastError(), ERROR_MORE_DATA);
    EXPECT_EQ(count, 17);
    EXPECT_TRUE(isCycle);
    CloseThreadWaitChainSession(session);
}

TEST_F(ProcessesTest, StartsAProcessWithTheUsersTokenAndEnvironment) {
    std::u16string folder, seen;
    machine.processes().AddProgram(u"C:\\ui.exe", [&](const Program& program) {
        folder = program.environment.at(u"USERPROFILE");
        seen = program.environment.at(u"Service");
        return 0;
    });
    const std::u16string user = ToUtf16(machine.accounts().Find(u"User")->sid);
    // The user's variable and the service's own variable have to be set before the block is
    // created, because the block is a snapshot. The TRUE passed to CreateEnvironmentBlock adds the
    // service's variables to the user's, which is how the program comes to see Service.
    machine.registry().SetText(u"HKU\\" + user + u"\\Environment", u"TEMP", u"D:\\Mine");
    SetEnvironmentVariableW(u"Service", u"yes");

    HANDLE token;
    ASSERT_TRUE(WTSQueryUserToken(1, &token));
    void* environment;
    ASSERT_TRUE(CreateEnvironmentBlock(&environment, token, TRUE));
    STARTUPINFOW startup{.cb = sizeof(startup), .lpDesktop = const_cast<WCHAR*>(u"winsta0\\default")};
    const auto start = [&](HANDLE as, DWORD flags) -> DWORD {
        if (!CreateProcessAsUserW(as, u"C:\\ui.exe", nullptr, nullptr, nullptr, FALSE, flags, environment,
                                  nullptr, &startup, &started))
            return GetLastError();
        // Waiting for the end of the process lets the test read folder and seen without racing the
        // program.
        WaitForSingleObject(started.hProcess, INFINITE);
        CloseHandle(started.hThread);
        CloseHandle(started.hProcess);
        return 0;
    };
    // The block holds UTF-16 text, and without the flag that says so the start is refused.
    EXPECT_EQ(start(token, 0), ERROR_INVALID_PARAMETER);
    ASSERT_EQ(start(token, CREATE_UNICODE_ENVIRONMENT), 0);
    EXPECT_EQ(folder, u"C:\\Users\\User");
    EXPECT_EQ(seen, u"yes");
    // This is a copy, so it does not depend on the launch list staying unchanged.
    const Program launch = machine.processes().Launches().back();
    EXPECT_EQ(launch.environment.at(u"TEMP"), u"D:\\Mine");
    EXPECT_EQ(launch.desktop, u"winsta0\\default");
    EXPECT_EQ(ToUtf16(launch.user), user);
    EXPECT_EQ(launch.session, 1);

    // The file now asks for elevation, which this user's token does not have, so the same start
    // that worked above fails with 740.
    machine.files().Write(u"C:\\ui.exe", MakeImageFile({.values = {{"elevation", "required"}}}));
    EXPECT_EQ(start(token, CREATE_UNICODE_ENVIRONMENT), 740);
    HANDLE impersonation;
    ASSERT_TRUE(DuplicateTokenEx(token, MAXIMUM_ALLOWED, nullptr, SecurityImpersonation, TokenImpersonation,
                                 &impersonation));
    // The file still requires elevation, so getting 1349 instead of 740 shows that the kind of
    // token is checked first: a process needs a primary token.
    EXPECT_EQ(start(impersonation, CREATE_UNICODE_ENVIRONMENT), 1349);
    DestroyEnvironmentBlock(environment);
    CloseHandle(impersonation);
    CloseHandle(token);
}

TEST_F(ProcessesTest, ReturnsTheUserAndStateOfASession) {
    machine.accounts().AddUser(u"Guest2");
    machine.accounts().LogOn(u"Guest2", 2);
    // A disconnected session keeps its user, so its name must still be reported along with the
    // changed state.
    machine.accounts().SetConnected(2, false);
    const struct {
        DWORD session, error;
        WTS_CONNECTSTATE_CLASS state;
        const char16_t *user, *station;
    } cases[] = {{1, 0, WTSActive, u"User", u"Console"},
                 {2, 0, WTSDisconnected, u"Guest2", u"RDP-Tcp"},
                 {3, ERROR_FILE_NOT_FOUND, WTSActive, u"", u""}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.session);
        WCHAR* buffer = nullptr;
        DWORD bytes = 0;
        const BOOL found = WTSQuerySessionInformationW(WTS_CURRENT_SERVER_HANDLE, test.session,
                                                       WTSSessionInfo, &buffer, &bytes);
        // The error is read only after a failure. The row for session 3 stops here, so its state
        // and names are not compared.
        ASSERT_EQ(found ? 0 : GetLastError(), test.error);
        if (!found) continue;
        // The function returns its result through a WCHAR pointer whatever was asked for; for
        // WTSSessionInfo it points to a WTSINFOW, which the caller frees.
        const auto& info = *reinterpret_cast<const WTSINFOW*>(buffer);
        EXPECT_EQ(info.State, test.state);
        EXPECT_EQ(std::u16string(info.UserName), test.user);
        EXPECT_EQ(std::u16string(info.WinStationName), test.station);
        WTSFreeMemory(buffer);
    }
    EXPECT_EQ(WTSGetActiveConsoleSessionId(), 1);
    HANDLE token;
    EXPECT_FALSE(WTSQueryUserToken(3, &token));
    EXPECT_EQ(GetLastError(), ERROR_NO_TOKEN);
    // Session 1 does have a user, so this refusal is due to the caller: an ordinary user may not
    // fetch the token.
    machine.accounts().RunAs(u"User", [&] { EXPECT_FALSE(WTSQueryUserToken(1, &token)); });
}

TEST_F(ProcessesTest, ImpersonatesTheCallerDuringARemoteCall) {
    const DWORD shell = machine.processes().Add({.path = u"C:\\Windows\\explorer.exe", .session = 1});
    WTS_PROCESS_INFOW* processes;
    DWORD count = 0;
    ASSERT_TRUE(WTSEnumerateProcessesW(WTS_CURRENT_SERVER_HANDLE, 0, 1, &processes, &count));
    // The index 1 below depends on this count. The entry at 0 is the service itself.
    ASSERT_EQ(count, 2);
    EXPECT_EQ(std::u16string(processes[1].pProcessName), u"explorer.exe");
    EXPECT_EQ(processes[1].SessionId, 1);
    WTSFreeMemory(processes);

    ULONG client = 0;
    EXPECT_EQ(I_RpcBindingInqLocalClientPID(nullptr, &client), RPC_S_NO_CALL_ACTIVE);
    {
        // While this object lives, the thread counts as serving a call from the shell process: the
        // client id can be asked for and the thread has a token. Its destructor ends both, so the
        // token request after the block fails and leaves nothing to close.
        const ScopedRpcCall call(shell);
        EXPECT_EQ(I_RpcBindingInqLocalClientPID(nullptr, &client), 0);
        EXPECT_EQ(client, shell);
        HANDLE token;
        EXPECT_TRUE(OpenThreadToken(GetCurrentThread(), TOKEN_QUERY, TRUE, &token));
        CloseHandle(token);
    }
    HANDLE token;
    EXPECT_FALSE(OpenThreadToken(GetCurrentThread(), TOKEN_QUERY, TRUE, &token));
}

}  // namespace
}  // namespace winapi
