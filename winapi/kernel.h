// Basics that all Windows functions share: handles, the calling thread, faults and waits.
#pragma once

#include <atomic>
#include <condition_variable>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "access.h"
#include "store.h"
#include "text.h"
#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/disks.h"
#include "winapi/machine/files.h"
#include "winapi/machine/memory.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/network.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/services.h"
#include "winapi/machine/system.h"

namespace winapi {

// State of the machine that only one source file uses.
template <class T>
using PerMachine = PerGeneration<T, &Machine::Generation>;

// --- Objects and handles ------------------------------------------------------------------------------

class Object {
public:
    virtual ~Object() = default;
    virtual std::string Describe() const = 0;  // such as "File C:\a"
};

struct ThreadState;

// An object that threads can wait for. These functions are called under the scheduler's lock.
class Waitable : public Object {
public:
    virtual bool IsSignalled(const ThreadState& thread) const = 0;
    virtual DWORD Take(ThreadState&) { return 0; }  // returns 0x80 for an abandoned mutex
};

template <class T>
struct Opened {
    std::shared_ptr<T> object;
    DWORD access = 0;

    explicit operator bool() const { return object != nullptr; }
    T* operator->() const { return object.get(); }
};

class HandleTable {
public:
    template <class Handle = HANDLE>
    Handle Add(std::shared_ptr<Object> object, DWORD access, const char* opener) {
        return static_cast<Handle>(AddNumber(std::move(object), access, opener));
    }

    // Returns nothing if the handle is closed, null or of another kind.
    template <class T, class Handle>
    Opened<T> Find(Handle handle) const {
        const Entry entry = FindNumber(static_cast<std::uintptr_t>(handle));
        return {std::dynamic_pointer_cast<T>(entry.object), entry.access};
    }

    // Returns the object that the handle held, if any.
    std::shared_ptr<Object> Close(std::uintptr_t handle);
    bool Holds(const Object& object) const;
    std::vector<std::shared_ptr<Object>> TakeAll();
    std::vector<std::string> List() const;

private:
    struct Entry {
        std::shared_ptr<Object> object;
        DWORD access = 0;
        const char* opener = "";
    };
    std::uintptr_t AddNumber(std::shared_ptr<Object> object, DWORD access, const char* opener);
    Entry FindNumber(std::uintptr_t handle) const;

    mutable std::mutex mutex_;
    std::map<std::uintptr_t, Entry> entries_;
    std::uintptr_t next_ = 0x100;
};

// --- Processes and threads ----------------------------------------------------------------------------

using Environment = std::map<std::u16string, std::u16string, NoCaseLess>;

struct Process : Waitable {
    std::string Describe() const override { return "Process " + ToUtf8(path); }
    bool IsSignalled(const ThreadState&) const override { return ended; }

    DWORD id = 0;
    std::u16string path;
    std::u16string commandLine;
    std::u16string folder = u"C:\\Windows\\System32";
    Environment environment;
    std::shared_ptr<Token> token;
    std::uint64_t created = 0;
    std::atomic<bool> ended = false;
    std::atomic<int> threads = 0;   // number of running threads that StartThread started
    DWORD exitCode = STILL_ACTIVE;  // guarded by the scheduler's lock
    std::mutex mutex;               // guards folder and environment
};

struct Thread : Waitable {
    std::string Describe() const override { return "Thread " + std::to_string(id); }
    bool IsSignalled(const ThreadState&) const override { return ended; }

    DWORD id = 0;
    bool ended = false;
    bool suspended = false;  // guarded by the scheduler's lock
    std::atomic<int> priority = 0;
};

// State of the calling thread. Reset for every new machine.
struct ThreadState {
    // Whether StartThread started the thread, and so catches ProcessEnded. Other threads, such as a test's,
    // continue after the end of their process to clean up.
    bool canEnd = false;
    std::uint64_t machine = 0;
    std::shared_ptr<Thread> thread;
    std::shared_ptr<Process> process;
    std::shared_ptr<Token> impersonation;
    DWORD rpcClient = 0;  // ID of the process whose remote call the thread serves

    const Token& EffectiveToken() const { return impersonation ? *impersonation : *process->token; }
    // Whether to throw ProcessEnded; never while an exception is unwinding the stack.
    bool IsOver() const { return process->ended && canEnd && std::uncaught_exceptions() == 0; }
};

ThreadState& CurrentThread();
DWORD NewThreadId();

HANDLE AddToken(std::shared_ptr<Token> token, DWORD access, const char* opener);
// Sets the last error and returns null if the handle isn't a token or lacks the access.
std::shared_ptr<Token> UseToken(HANDLE handle, DWORD access);

// --- Waits --------------------------------------------------------------------------------------------

// One lock for all waitable objects, and a condition variable for each waiting thread.
class Scheduler {
public:
    explicit Scheduler(Clock& clock) : clock_(clock) {}

    std::mutex& mutex() { return mutex_; }

    // Waits until `ready` returns true. Returns false on timeout. Throws ProcessEnded if the thread `IsOver`
    // while waiting. `lock` holds the scheduler's mutex.
    bool WaitUntil(std::unique_lock<std::mutex>& lock, std::optional<Ticks100ns> timeout,
                   const std::function<bool()>& ready);
    void WakeReady();  // call after a change, with the lock held
    void WakeAll();    // call when a process ends or the clock changes, with the lock held
    void TimeMoved();

    void AwaitSleepers(int n);
    void RunThrough(const std::function<void()>& action);
    std::optional<Ticks100ns> NextDeadline();
    void Describe(const std::shared_ptr<Thread>& thread, std::u16string_view description);
    bool AwaitIdle(std::u16string_view description, std::chrono::steady_clock::time_point deadline);

private:
    struct Waiter {
        std::condition_variable changed;
        const std::function<bool()>* ready = nullptr;
        std::optional<Ticks100ns> deadline;
        DWORD threadId = 0;
    };

    Clock& clock_;
    std::mutex mutex_;
    std::vector<Waiter*> waiters_;
    std::condition_variable waitersChanged_;
    std::map<std::shared_ptr<Thread>, std::u16string> descriptions_;
};

std::optional<Ticks100ns> Timeout(DWORD milliseconds);
// Returns a function that sets the event and keeps it alive; empty if the handle isn't an event.
std::function<void()> SignalOf(HANDLE event);

// --- Calls and faults ---------------------------------------------------------------------------------

class CallLog {
public:
    void Fail(std::string_view function, Fault fault);
    void Before(std::string_view function, std::function<void()> action, int call);
    int Calls(std::string_view function) const;
    std::map<std::string, int> AllCalls() const;
    void ForgetFaults();
    // Counts a call and returns the fault that applies to it.
    std::optional<Fault> Enter(std::string_view function, std::u16string_view about);

private:
    struct Hook {
        std::function<void()> action;
        int call;
    };
    struct Function {
        int calls = 0;
        std::vector<Fault> faults;
        std::vector<Hook> hooks;
    };
    mutable std::mutex mutex_;
    std::map<std::string, Function, std::less<>> functions_;
};

struct NamedObjects {
    std::map<std::u16string, std::weak_ptr<Waitable>> objects;  // by full name; needs the scheduler's lock
    std::vector<std::shared_ptr<Waitable>> permanent;
    std::vector<std::u16string> atoms;
};

// The threads that StartThread started.
class ThreadPark {
public:
    void Start(std::shared_ptr<Thread> thread, std::function<void()> run);
    void JoinAll();

private:
    struct Running {
        std::shared_ptr<Thread> thread;
        std::thread runner;
    };
    std::mutex mutex_;
    std::vector<Running> running_;
};

struct Notices {
    std::mutex mutex;  // also held while `hear` runs, so a listener is never destroyed during a call
    std::vector<std::pair<std::string, NoticeKind>> unheard;
    NoticeListener::Hear hear;
};

struct Machine::Parts {
    explicit Parts(const MachineOptions& options);
    ~Parts();

    std::uint64_t generation;
    std::thread::id maker;
    std::filesystem::path root;
    bool temporaryRoot;
    Notices notices;
    Store store;
    Clock clock;
    Scheduler scheduler;
    CallLog calls;
    HandleTable handles;
    NamedObjects named;
    ThreadPark threads;
    Registry registry;
    Files files;
    Modules modules;
    Processes processes;
    Services services{store};
    SystemFacts facts{store};
    Accounts accounts{store};
    Memory memory;
    Network network;
    Disks disks{store};
};

Machine::Parts& Parts();

// Most Windows functions begin with one of these. Both count the call, run what a test put before it, and
// return the error to fail with, or 0. `Enter` also throws ProcessEnded if the thread `IsOver`, so functions
// that destructors call use `EnterClosing`.
DWORD Enter(const char* function, std::u16string_view about = {});
DWORD EnterClosing(const char* function);
// Like `EnterClosing`, but can also limit the transferred bytes.
struct Entered {
    DWORD error = 0;
    std::optional<DWORD> transfer;
};
Entered EnterTransfer(const char* function, std::u16string_view about);

template <class Result = BOOL>
Result Fail(DWORD error, Result result = {}) {
    SetLastError(error);
    return result;
}

// Closes a handle to a `T`. Fails for handles of other kinds.
template <class T, class Handle>
BOOL CloseAs(Handle handle) {
    if (!Parts().handles.Find<T>(handle)) return Fail(ERROR_INVALID_HANDLE);
    Parts().handles.Close(static_cast<std::uintptr_t>(handle));
    return TRUE;
}

// Converts an error to a native status.
NTSTATUS StatusOf(DWORD error);

// Copies data and its size. Without a buffer, only returns the size.
BOOL AnswerData(const void* data, std::size_t needed, void* buffer, DWORD* size);
// Copies a text with its terminator. Returns its length, or the needed size.
DWORD CopyText(std::u16string_view text, WCHAR* buffer, DWORD size);

struct WaitChain {
    std::vector<WAITCHAIN_NODE_INFO> nodes;
    bool isCycle = false;
};

struct ProcessStore {
    std::mutex mutex;
    std::shared_ptr<Process> service;
    std::vector<std::shared_ptr<Process>> processes;  // in order of creation
    DWORD nextId = 1004;
    std::map<std::u16string, ProgramRoutine, NoCaseLess> programs;  // by path or name
    std::vector<Program> launches;
    std::map<DWORD, WaitChain> waitChains;  // by thread ID
    bool inJob = false;
    bool debugged = false;
    std::function<void(const RaisedException&)> onException;
    std::function<void(DWORD)> onServiceEnd;
};

// Returns the system's environment variables, without those of a user.
Environment SystemVariables();
Environment ReadEnvironmentBlock(const char16_t* block);
std::shared_ptr<Process> FindProcess(DWORD id);
// Sets the last error and returns null if the handle isn't a process or lacks the access.
std::shared_ptr<Process> UseProcess(HANDLE handle, DWORD access);
// Returns the token of the session's user, or else of the system.
std::shared_ptr<Token> TokenOfSession(DWORD session);

// Runs `routine` on a new thread of the process; if suspended, after ResumeThread. Returns null if this
// computer can't start more threads.
std::shared_ptr<Thread> StartThread(std::shared_ptr<Process> process, std::function<void()> routine,
                                    bool suspended = false);

// Returns false if it had already ended.
bool EndProcess(Process& process, DWORD exitCode);
// Ends the service process, including the calling thread.
[[noreturn]] void EndServiceProcess(DWORD exitCode);
// Ends all processes except the service. Waits for their threads, but not for those of the calling process.
void EndPrograms();

std::shared_ptr<ProcessStore> MakeProcessStore(Clock& clock);
std::shared_ptr<FileStore> MakeFileStore(const std::filesystem::path& root, Store& store, Clock& clock);
std::shared_ptr<RegistryStore> MakeRegistryStore(Store& store, Clock& clock);
std::shared_ptr<ModuleStore> MakeModuleStore();
// Returns 0 or the error; kBadImage if the file isn't an image file.
inline constexpr DWORD kBadImage = 193;
DWORD LoadImageFile(std::u16string_view path, ImageFile& image);
std::vector<Export> OpenSslExports();
std::vector<Export> WlanExports();
std::vector<Export> InstallerExports();
std::vector<Export> CabinetExports();
void RunDelayedMoves();

// Prefix of the paths of volumes and disks.
inline constexpr std::u16string_view kDevices = u"\\\\.\\";
HANDLE OpenDevice(std::u16string_view path, DWORD access);

// One end of a named pipe, as ReadFile and WriteFile use it.
struct PipeEnd : Object {
    virtual BOOL Read(void* buffer, DWORD bytes, DWORD* read, void* overlapped) = 0;
    virtual BOOL Write(const void* buffer, DWORD bytes, DWORD* written, void* overlapped) = 0;
    std::u16string name;
};
inline constexpr std::u16string_view kPipes = u"\\\\.\\pipe\\";
HANDLE OpenPipe(std::u16string_view name, DWORD access);

DWORD SetKeySecurity(HANDLE key, DWORD parts, const ACL* dacl);

IUnknown* MakeNetCfg();

// Loads a user's registry keys. They stay until UnloadHive is called as often.
void LoadHive(std::string_view sid);
void UnloadHive(std::string_view sid);

}  // namespace winapi
