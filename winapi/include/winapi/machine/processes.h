#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/processes.h"

namespace winapi {

struct ProcessStore;
struct Token;

struct RaisedException {
    DWORD code;
    std::vector<std::uintptr_t> arguments;
};

// Thrown by calls that end the service process, and by most Windows calls on threads of an ended process if
// CreateProcess or _beginthreadex started them. Only the thread's start routine should catch it, so it isn't
// a std::exception.
struct ProcessEnded {};

// A started program, and how it was started.
struct Program {
    std::string function;  // such as "CreateProcessAsUserW"
    std::u16string path;
    std::u16string commandLine;             // as given, or the quoted path
    std::vector<std::u16string> arguments;  // without the program's name
    DWORD flags = 0;
    std::map<std::u16string, std::u16string> environment;
    std::u16string folder;
    std::u16string desktop;
    std::string user;
    DWORD session = 0;
    DWORD id = 0;
};
using ProgramRoutine = std::function<DWORD(const Program&)>;

struct ListedProcess {
    std::u16string path;
    std::u16string commandLine = {};
    DWORD session = 0;  // runs as its user, or else as the system
};

class Processes {
public:
    explicit Processes(std::shared_ptr<ProcessStore> store);

    // Returns the path of the service's program.
    std::u16string ServicePath() const;

    // `run` is the program: it runs on its own thread, as its own process, and returns the exit code. A path
    // gets an image file if it has none; a bare name applies to that file name in all folders. Programs
    // without a routine run until they are ended. An image file whose "elevation" is "required" refuses
    // limited tokens.
    void AddProgram(std::u16string_view pathOrName, ProgramRoutine run);
    std::vector<Program> Launches(std::size_t first = 0) const;  // from index `first` on
    // Adds a running process without starting a program. Returns its ID.
    DWORD Add(const ListedProcess& process);
    std::optional<Program> Find(DWORD id) const;  // has only path, command line, folder and ID
    void End(DWORD id, DWORD exitCode = 0);

    void SetInJob(bool inJob);
    void SetDebugged(bool debugged);
    void SetWaitChain(DWORD threadId, std::vector<WAITCHAIN_NODE_INFO> nodes, bool isCycle);

    void OnException(std::function<void(const RaisedException&)> handler);
    // Calls `handler` when a Windows call ends the service process. Without one, the real process ends.
    void OnServiceEnd(std::function<void(DWORD exitCode)> handler);

    ProcessStore& store() { return *store_; }

private:
    std::shared_ptr<ProcessStore> store_;
};

// Lets the calling thread serve a remote call of the client process, and act for its user, until the end of
// the scope.
class ScopedRpcCall {
public:
    explicit ScopedRpcCall(DWORD client);
    ~ScopedRpcCall();
    ScopedRpcCall(const ScopedRpcCall&) = delete;
    ScopedRpcCall& operator=(const ScopedRpcCall&) = delete;

private:
    DWORD clientBefore_;
    std::shared_ptr<Token> tokenBefore_;
};

}  // namespace winapi
