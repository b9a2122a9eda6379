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

// Thrown by the next call of the layer on a thread whose process has ended. Not a std::exception, so that
// nobody handles it by accident; the thread's start routine catches it.
struct ProcessEnded {};

// A program that was started: what it was told, and by whom.
struct Program {
    std::string function;  // "CreateProcessAsUserW"
    std::u16string path;
    std::u16string commandLine;             // as it was handed over
    std::vector<std::u16string> arguments;  // without the first, the program's name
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
    DWORD session = 0;  // whose user it runs as; without one as the system
};

class Processes {
public:
    explicit Processes(std::shared_ptr<ProcessStore> store);

    // The path of the process that this code runs as.
    std::u16string ServicePath() const;

    // What runs when a program is started: on a thread of its own, as that process; it answers the exit code.
    // A path gets an image file if there is none; a bare name stands for such files in all folders. Programs
    // without a routine run until somebody ends them. An image file whose "elevation" is "required" refuses
    // limited tokens.
    void AddProgram(std::u16string_view pathOrName, ProgramRoutine run);
    std::vector<Program> Launches(std::size_t first = 0) const;  // from that one on
    // Lists a process that nobody started; answers its id.
    DWORD Add(const ListedProcess& process);
    std::optional<Program> Find(DWORD id) const;  // path, command line and folder of one that is there
    void End(DWORD id, DWORD exitCode = 0);

    void SetInJob(bool inJob);
    void SetDebugged(bool debugged);
    void SetWaitChain(DWORD threadId, std::vector<WAITCHAIN_NODE_INFO> nodes, bool isCycle);

    void OnException(std::function<void(const RaisedException&)> handler);
    // Called at the end of the service process itself; without a handler the real process ends.
    void OnServiceEnd(std::function<void(DWORD exitCode)> handler);

    ProcessStore& store() { return *store_; }

private:
    std::shared_ptr<ProcessStore> store_;
};

// The calling thread serves a remote call of that process, and acts for its user, until the end of the scope.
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
