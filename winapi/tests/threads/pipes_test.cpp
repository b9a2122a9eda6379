/*
 * Drives the server end of a named pipe with overlapped calls while a client opens, uses and
 * closes the other end. The fixture creates the pipe and keeps one OVERLAPPED for connecting and
 * one that reads and writes share. A call reports ERROR_IO_PENDING first, and `Result()` then
 * tells how the operation ended. The client is a simulated program in the first test and a handle
 * in the test's own thread in the others.
 */
#include "winapi/pipes.h"

#include <gtest/gtest.h>

#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"
#include "winapi/processes.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

constexpr char16_t kName[] = u"\\\\.\\pipe\\news";

// `machine` is declared first because the handles below are created on it, and it is destroyed
// last. The destructor closes the fixture's handles and then expects none open, so each test must
// close the handles it opened itself.
struct PipesTest : testing::Test {
    ~PipesTest() override {
        CloseHandle(server);
        CloseHandle(connect.hEvent);
        CloseHandle(transfer.hEvent);
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }

    static HANDLE Create() { return CreateNamedPipeW(kName, 0x40080003, 0, 1, 0, 0, 0, nullptr); }
    // Opened without the overlapped flag, so the client's reads and writes block until they are
    // done.
    static HANDLE Open() {
        return CreateFileW(kName, GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, {});
    }
    // Returns 0 for a successful call, or else the last error.
    static DWORD ErrorOf(BOOL result) { return result ? 0 : GetLastError(); }
    // Doesn't wait: an unfinished operation gives ERROR_IO_INCOMPLETE. `transferred` is meaningful
    // only after a result of 0.
    DWORD Result(OVERLAPPED& overlapped) {
        return ErrorOf(GetOverlappedResult(server, &overlapped, &transferred, FALSE));
    }
    // Shares `transfer` with `Write()`, so one operation must end before the next begins.
    DWORD Read() { return ErrorOf(ReadFile(server, buffer, sizeof(buffer), nullptr, &transfer)); }
    DWORD Write(std::string_view text) {
        return ErrorOf(WriteFile(server, text.data(), text.size(), nullptr, &transfer));
    }

    Machine machine;
    HANDLE server = Create();
    OVERLAPPED connect{.hEvent = CreateEventW(nullptr, TRUE, FALSE, nullptr)};
    // Starts signaled, unlike the event of `connect`, so a later timeout on it proves that
    // starting a read resets the event.
    OVERLAPPED transfer{.hEvent = CreateEventW(nullptr, TRUE, TRUE, nullptr)};
    DWORD transferred = 0;
    char buffer[8]{};
};

TEST_F(PipesTest, KeepsDataReadableAfterTheClientCloses) {
    std::string heard;
    machine.processes().AddProgram(u"C:\\client.exe", [&](const Program&) {
        const HANDLE pipe = Open();
        char question[8]{};
        DWORD size = 0;
        ReadFile(pipe, question, sizeof(question), &size, nullptr);
        heard.assign(question, size);
        WriteFile(pipe, "good evening", 12, &size, nullptr);
        CloseHandle(pipe);
        return 0;
    });
    ASSERT_EQ(ErrorOf(ConnectNamedPipe(server, &connect)), ERROR_IO_PENDING);
    EXPECT_EQ(Result(connect), ERROR_IO_INCOMPLETE);
    PROCESS_INFORMATION client{};
    ASSERT_TRUE(CreateProcessW(u"C:\\client.exe", nullptr, nullptr, nullptr, FALSE, 0, nullptr, nullptr,
                               nullptr, &client));
    WaitForSingleObject(connect.hEvent, INFINITE);
    EXPECT_EQ(Result(connect), 0u);
    ULONG id = 0;
    EXPECT_TRUE(GetNamedPipeClientProcessId(server, &id));
    EXPECT_EQ(id, client.dwProcessId);

    // An overlapped write reports that it is pending even when its result is available right
    // after.
    EXPECT_EQ(Write("hello"), ERROR_IO_PENDING);
    EXPECT_EQ(Result(transfer), 0u);
    EXPECT_EQ(transferred, 5u);
    // Once the client has ended, `heard` can be read without a race, and the answer below is read
    // from a pipe whose other end is closed.
    WaitForSingleObject(client.hProcess, INFINITE);
    EXPECT_EQ(heard, "hello");
    std::string answer;
    // The answer has 12 bytes and the buffer 8, so it takes at least two reads, such as 8 and 4.
    // The read after the last byte fails and ends the loop.
    while (Read() == ERROR_IO_PENDING) {
        WaitForSingleObject(transfer.hEvent, INFINITE);
        ASSERT_EQ(Result(transfer), 0u);
        answer.append(buffer, transferred);
    }
    EXPECT_EQ(GetLastError(), ERROR_BROKEN_PIPE);
    EXPECT_EQ(answer, "good evening");
    // Writing to a closed client gives another error than reading from it.
    EXPECT_EQ(Write("late"), ERROR_NO_DATA);
    for (const HANDLE handle : {client.hProcess, client.hThread}) CloseHandle(handle);
}

TEST_F(PipesTest, EndsAPendingReadWhenTheClientClosesOrTheReadingThreadCancels) {
    HANDLE client = Open();
    // The client came before the server listened. The call then returns FALSE, yet the connection
    // is usable.
    EXPECT_EQ(ErrorOf(ConnectNamedPipe(server, &connect)), ERROR_PIPE_CONNECTED);
    ASSERT_EQ(Read(), ERROR_IO_PENDING);
    EXPECT_EQ(WaitForSingleObject(transfer.hEvent, 0), WAIT_TIMEOUT);
    // CancelIo covers only operations started by the calling thread, so this other thread must
    // leave the read pending.
    std::thread([&] { CancelIo(server); }).join();
    EXPECT_EQ(Result(transfer), ERROR_IO_INCOMPLETE);
    CancelIo(server);
    EXPECT_EQ(WaitForSingleObject(transfer.hEvent, 0), WAIT_OBJECT_0);
    EXPECT_EQ(Result(transfer), ERROR_OPERATION_ABORTED);

    ASSERT_EQ(Read(), ERROR_IO_PENDING);
    CloseHandle(client);
    EXPECT_EQ(Result(transfer), ERROR_BROKEN_PIPE);
}

TEST_F(PipesTest, AcceptsTheNextClientOnlyAfterDisconnecting) {
    EXPECT_EQ(Create(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    const HANDLE first = Open();
    EXPECT_EQ(Open(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PIPE_BUSY);
    // Disconnecting discards data the client hasn't read, so the read below fails instead of
    // returning "lost".
    Write("lost");
    EXPECT_TRUE(DisconnectNamedPipe(server));
    EXPECT_EQ(ErrorOf(DisconnectNamedPipe(server)), ERROR_PIPE_NOT_CONNECTED);
    DWORD size;
    EXPECT_EQ(ErrorOf(ReadFile(first, buffer, 1, &size, nullptr)), ERROR_PIPE_NOT_CONNECTED);
    CloseHandle(first);

    EXPECT_EQ(Open(), INVALID_HANDLE_VALUE);  // the server isn't listening
    ASSERT_EQ(ErrorOf(ConnectNamedPipe(server, &connect)), ERROR_IO_PENDING);
    const HANDLE second = Open();
    EXPECT_EQ(Result(connect), 0u);
    CloseHandle(second);
    // The second client is gone, but its connection still occupies the pipe until the server
    // disconnects.
    EXPECT_EQ(ErrorOf(ConnectNamedPipe(server, &connect)), ERROR_NO_DATA);

    CloseHandle(server);
    // Keeps the destructor from closing the same handle twice.
    server = {};
    EXPECT_EQ(Open(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

}  // namespace
}  // namespace winapi
