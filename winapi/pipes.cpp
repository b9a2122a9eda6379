/*
 * Emulates Windows named pipes in memory, with an overlapped server end and a blocking client end,
 * for one client at a time. Two byte strings in a shared Connection carry the data, and the
 * scheduler's mutex guards them, the names and the pending operations. Server reads and connects
 * are queued by Begin; a client's arrival, write or end then calls Progress, which completes what
 * it can. CreateNamedPipeW must come first, but a client may open the pipe before
 * ConnectNamedPipe.
 */
#include "winapi/pipes.h"

#include <algorithm>

#include "kernel.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

// Stands in OVERLAPPED::Internal from Begin until End writes the result there; GetOverlappedResult
// tests for it.
constexpr std::uintptr_t kPending = 0x103;

// Holds the scheduler's lock, and signals the events of completed operations after releasing it.
class PipeLock {
public:
    PipeLock() : lock_(Parts().scheduler.mutex()) {}
    ~PipeLock() {
        // The holder's changes are made by now, so threads waiting on the scheduler, as in
        // Client::Read, can see them.
        Parts().scheduler.WakeReady();
        lock_.unlock();
        for (const auto& signal : signals_) signal();
    }
    void SignalAtEnd(std::function<void()> signal) {
        // Calling an empty function would throw, so an operation without a signal is left out
        // here.
        if (signal) signals_.push_back(std::move(signal));
    }

private:
    std::unique_lock<std::mutex> lock_;
    std::vector<std::function<void()>> signals_;
};

// State shared by both ends.
struct Connection {
    // Plain byte streams without a size limit or message boundaries: writes of 3 and 4 bytes can
    // be read as 7.
    std::string toServer, toClient;
    DWORD clientProcess = 0;
    bool clientGone = false;
    DWORD serverGone = 0;  // error for a client that reads; 0 while connected
};

// Returns what was there, up to size. From 10 bytes, a buffer of 4 takes 4 and leaves 6 for the
// next read.
std::size_t Take(std::string& bytes, void* buffer, std::size_t size) {
    size = bytes.copy(static_cast<char*>(buffer), size);
    bytes.erase(0, size);
    return size;
}

struct Server final : PipeEnd {
    ~Server() override;
    std::string Describe() const override { return "Pipe " + ToUtf8(name); }
    BOOL Read(void* buffer, DWORD bytes, DWORD* read, void* overlapped) override;
    BOOL Write(const void* buffer, DWORD bytes, DWORD* written, void* overlapped) override;

    struct Operation {
        // The caller owns this structure and the buffer, and must keep both until the operation
        // has ended.
        OVERLAPPED* overlapped;
        std::function<void()> signal;
        // The thread that began the operation, since CancelIo cancels the calling thread's
        // operations alone.
        DWORD thread = 0;
        bool connects = false;  // waits for a client instead of data
        void* buffer = nullptr;
        DWORD size = 0;
    };
    // Everything below is used under the lock.
    BOOL Begin(PipeLock& lock, Operation operation);
    void Progress(PipeLock& lock);
    // Records the error before letting go. The client has its own reference to the connection and
    // finds the error there.
    void Drop(DWORD told) {
        if (connection) connection->serverGone = told;
        connection.reset();
    }

    std::optional<Descriptor> security;
    // True from the start, so a client can come before ConnectNamedPipe. OpenPipe clears it, and
    // after that ConnectNamedPipe alone sets it again.
    bool listens = true;
    std::shared_ptr<Connection> connection;
    std::vector<Operation> operations;
};

// Doesn't take the operation out of the queue; Progress and CancelIo do so by returning true.
void End(PipeLock& lock, const Server::Operation& operation, DWORD error, std::size_t transferred) {
    operation.overlapped->Internal = error;
    operation.overlapped->InternalHigh = transferred;
    lock.SignalAtEnd(operation.signal);
}

BOOL Server::Begin(PipeLock& lock, Operation operation) {
    operation.overlapped->Internal = kPending;
    operation.signal = SignalOf(operation.overlapped->hEvent);
    operation.thread = CurrentThread().thread->id;
    operations.push_back(std::move(operation));
    Progress(lock);
    // Reported even if Progress has just completed the operation; the caller learns the result
    // from the event or GetOverlappedResult.
    return Fail(ERROR_IO_PENDING);
}

void Server::Progress(PipeLock& lock) {
    // Serves operations in the order they began. With two reads of 4 bytes waiting, a write of 6
    // gives the first 4 and the second 2. Data is tested before clientGone, so what a client wrote
    // before it left is still delivered.
    std::erase_if(operations, [&](const Operation& operation) {
        if (operation.connects) {
            if (!connection) return false;
            End(lock, operation, 0, 0);
        } else if (!connection) {
            End(lock, operation, ERROR_PIPE_NOT_CONNECTED, 0);
        } else if (!connection->toServer.empty()) {
            End(lock, operation, 0, Take(connection->toServer, operation.buffer, operation.size));
        } else if (connection->clientGone) {
            End(lock, operation, ERROR_BROKEN_PIPE, 0);
        } else {
            return false;
        }
        return true;
    });
}

struct Client final : PipeEnd {
    ~Client() override;
    std::string Describe() const override { return "Client of pipe " + ToUtf8(name); }
    BOOL Read(void* buffer, DWORD bytes, DWORD* read, void* overlapped) override;
    BOOL Write(const void* buffer, DWORD bytes, DWORD* written, void* overlapped) override;

    // Weak, so an open client doesn't keep a closed server and its name in use.
    std::weak_ptr<Server> server;
    const std::shared_ptr<Connection> connection = std::make_shared<Connection>();
};

// Guarded by the scheduler's lock.
using Names = std::map<std::u16string, std::weak_ptr<Server>, NoCaseLess>;
Names& Pipes() {
    static PerMachine<std::shared_ptr<Names>> names;
    return *names.Get([] { return std::make_shared<Names>(); });
}

std::shared_ptr<Server> FindServer(HANDLE handle) {
    const auto server = Parts().handles.Find<Server>(handle).object;
    if (!server) SetLastError(ERROR_INVALID_HANDLE);
    return server;
}

Server::~Server() {
    // Takes the scheduler's lock, so the last reference to a server must not be dropped while that
    // lock is held.
    PipeLock lock;
    Drop(ERROR_BROKEN_PIPE);
    // Wakes whoever waits for these operations, but leaves their OVERLAPPED structures unchanged.
    for (const Operation& operation : operations) lock.SignalAtEnd(operation.signal);
}

BOOL Server::Read(void* buffer, DWORD bytes, DWORD*, void* overlapped) {
    auto* const operation = static_cast<OVERLAPPED*>(overlapped);
    if (!operation) return Fail(ERROR_INVALID_PARAMETER);
    // Reset before the operation begins; a later reset could wipe out the signal of its
    // completion.
    ResetEvent(operation->hEvent);
    PipeLock lock;
    if (!connection) return Fail(ERROR_PIPE_NOT_CONNECTED);
    if (connection->clientGone && connection->toServer.empty()) return Fail(ERROR_BROKEN_PIPE);
    return Begin(lock, {.overlapped = operation, .buffer = buffer, .size = bytes});
}

BOOL Server::Write(const void* buffer, DWORD bytes, DWORD*, void* overlapped) {
    auto* const operation = static_cast<OVERLAPPED*>(overlapped);
    if (!operation) return Fail(ERROR_INVALID_PARAMETER);
    ResetEvent(operation->hEvent);
    PipeLock lock;
    if (!connection) return Fail(ERROR_PIPE_NOT_CONNECTED);
    if (connection->clientGone) return Fail(ERROR_NO_DATA);
    connection->toClient.append(static_cast<const char*>(buffer), bytes);
    // Completed at once, as toClient has no limit, and never queued, so CancelIo doesn't find it.
    // The caller still sees ERROR_IO_PENDING, as for a read.
    End(lock, {operation, SignalOf(operation->hEvent)}, 0, bytes);
    return Fail(ERROR_IO_PENDING);
}

Client::~Client() {
    // Locked before PipeLock and so released after it: if this is the last reference, ~Server can
    // take the lock.
    const auto other = server.lock();
    PipeLock lock;
    connection->clientGone = true;
    // The server may have dropped this client and accepted another since, which this end doesn't
    // concern.
    if (other && other->connection == connection) other->Progress(lock);
}

BOOL Client::Read(void* buffer, DWORD bytes, DWORD* read, void*) {
    std::unique_lock lock(Parts().scheduler.mutex());
    Parts().scheduler.WaitUntil(lock, std::nullopt,
                                [&] { return !connection->toClient.empty() || connection->serverGone; });
    // Bytes left by a closed server are read first; the error comes once they are used up.
    if (connection->toClient.empty()) return Fail(connection->serverGone);
    const std::size_t taken = Take(connection->toClient, buffer, bytes);
    if (read) *read = static_cast<DWORD>(taken);
    return TRUE;
}

BOOL Client::Write(const void* buffer, DWORD bytes, DWORD* written, void*) {
    const auto other = server.lock();
    PipeLock lock;
    if (connection->serverGone) return Fail(ERROR_NO_DATA);
    connection->toServer.append(static_cast<const char*>(buffer), bytes);
    if (written) *written = bytes;
    // The check of serverGone shows that the server hasn't dropped this connection. The pointer
    // can still be null if the server's destruction has begun but ~Server hasn't got the lock yet.
    if (other) other->Progress(lock);
    return TRUE;
}

}  // namespace

HANDLE OpenPipe(std::u16string_view name, DWORD access) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    // Declared before the lock as well, since ~Client takes it when an attempt fails.
    auto client = std::make_shared<Client>();
    std::shared_ptr<Server> server;  // released after `lock`, which ~Server takes, too
    PipeLock lock;
    const auto entry = Pipes().find(std::u16string(name));
    if (entry != Pipes().end()) server = entry->second.lock();
    if (!server) return fail(ERROR_FILE_NOT_FOUND);
    if (!AccessCheck(CurrentThread().EffectiveToken(), server->security ? &*server->security : nullptr,
                     access, kFileRights))
        return fail(ERROR_ACCESS_DENIED);
    if (!server->listens) return fail(ERROR_PIPE_BUSY);
    // A second client gets ERROR_PIPE_BUSY from here on, even after this one has left, until the
    // server disconnects and listens again.
    server->listens = false;
    client->name = name;
    client->server = server;
    client->connection->clientProcess = CurrentThread().process->id;
    server->connection = client->connection;
    // Completes a ConnectNamedPipe that is already waiting.
    server->Progress(lock);
    return Parts().handles.Add(client, MapGeneric(access, kFileRights), "CreateFileW");
}

HANDLE CreateNamedPipeW(const WCHAR* name, DWORD openMode, DWORD, DWORD, DWORD, DWORD, DWORD,
                        const SECURITY_ATTRIBUTES* attributes) {
    const auto fail = [](DWORD error) { return Fail(error, INVALID_HANDLE_VALUE); };
    if (const DWORD error = Enter(__func__, View(name))) return fail(error);
    constexpr DWORD kKnown = PIPE_ACCESS_DUPLEX | FILE_FLAG_FIRST_PIPE_INSTANCE | FILE_FLAG_OVERLAPPED;
    if (openMode != kKnown) return fail(ERROR_NOT_SUPPORTED);
    if (!View(name).starts_with(kPipes)) return fail(ERROR_INVALID_NAME);
    const auto server = std::make_shared<Server>();
    server->name = View(name);
    server->security = ReadDescriptor(attributes);
    std::scoped_lock lock(Parts().scheduler.mutex());
    // Names of closed servers would otherwise block the insertion below. A name still in use
    // fails, as this is a first instance.
    std::erase_if(Pipes(), [](const auto& known) { return known.second.expired(); });
    if (!Pipes().try_emplace(server->name, server).second) return fail(ERROR_ACCESS_DENIED);
    return Parts().handles.Add(server, kFileRights.all, __func__);
}

BOOL ConnectNamedPipe(HANDLE pipe, OVERLAPPED* overlapped) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto server = FindServer(pipe);
    if (!server) return FALSE;
    if (!overlapped) return Fail(ERROR_INVALID_PARAMETER);
    ResetEvent(overlapped->hEvent);
    PipeLock lock;
    // A client that is already here gives ERROR_PIPE_CONNECTED, and nothing is queued or signaled.
    // If it has left again, the server must call DisconnectNamedPipe before it can listen.
    if (server->connection)
        return Fail(server->connection->clientGone ? ERROR_NO_DATA : ERROR_PIPE_CONNECTED);
    server->listens = true;
    return server->Begin(lock, {.overlapped = overlapped, .connects = true});
}

BOOL DisconnectNamedPipe(HANDLE pipe) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto server = FindServer(pipe);
    if (!server) return FALSE;
    PipeLock lock;
    if (!server->connection) return Fail(ERROR_PIPE_NOT_CONNECTED);
    // Discards what the client hasn't read, so its next read fails at once. Progress then ends the
    // server's waiting reads with the same error.
    server->connection->toClient.clear();
    server->Drop(ERROR_PIPE_NOT_CONNECTED);
    server->Progress(lock);
    return TRUE;
}

BOOL GetNamedPipeClientProcessId(HANDLE pipe, ULONG* id) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto server = FindServer(pipe);
    if (!server) return FALSE;
    const PipeLock lock;
    if (!server->connection) return Fail(ERROR_PIPE_NOT_CONNECTED);
    *id = server->connection->clientProcess;
    return TRUE;
}

BOOL GetOverlappedResult(HANDLE file, OVERLAPPED* overlapped, DWORD* transferred, BOOL) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!FindServer(file)) return FALSE;
    const PipeLock lock;
    // Doesn't wait, whatever the last argument says; a caller waits for the event instead.
    if (overlapped->Internal == kPending) return Fail(ERROR_IO_INCOMPLETE);
    *transferred = static_cast<DWORD>(overlapped->InternalHigh);
    return overlapped->Internal ? Fail(static_cast<DWORD>(overlapped->Internal)) : TRUE;
}

BOOL CancelIo(HANDLE file) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    const auto server = FindServer(file);
    if (!server) return FALSE;
    PipeLock lock;
    std::erase_if(server->operations, [&](const Server::Operation& operation) {
        if (operation.thread != CurrentThread().thread->id) return false;
        End(lock, operation, ERROR_OPERATION_ABORTED, 0);
        return true;
    });
    return TRUE;
}

}  // namespace winapi
