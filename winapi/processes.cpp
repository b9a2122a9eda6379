/*
 * Emulates Windows processes inside a single real one: a started program is a routine on a thread
 * of its own, with an entry in a shared process table. Start checks the image, fills in a Process
 * and a Program describing the launch, enters both under the table's mutex and starts the thread.
 * EndProcess records the first end of a process under the scheduler's mutex and wakes waiting
 * threads. Most API functions reach a process by handle through UseProcess, which checks access
 * rights, or by ID through FindProcess.
 */
#include "winapi/processes.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "kernel.h"
#include "winapi/machine/command_interpreter.h"
#include "winapi/machine/notices.h"
#include "winapi/process_id.h"
#include "winapi/security.h"
#include "winapi/sync.h"

namespace winapi {
namespace {

// Filled once by CreateToolhelp32Snapshot, so later starts and ends don't show. The position
// belongs to the snapshot, so callers sharing a handle also share the walk.
struct Snapshot final : Object {
    std::string Describe() const override { return "List of processes"; }

    std::vector<PROCESSENTRY32W> entries;
    std::size_t next = 0;
};

// Has no state: GetThreadWaitChain just checks that the handle belongs to such a session.
struct WaitChainSession final : Object {
    std::string Describe() const override { return "Wait chain session"; }
};

ProcessStore& Table() {
    return Parts().processes.store();
}

// Ended processes can be found while a handle to them is open.
bool IsThere(const Process& process) {
    // The service's entry stays findable even after its end, with or without handles.
    return !process.ended || &process == Table().service.get() || Parts().handles.Holds(process);
}

// Returns the ID. Callers hold the table's lock.
DWORD AddProcess(std::shared_ptr<Process> process) {
    auto& processes = Table().processes;
    // Old entries are cleared out when a process is added. One stays while a thread of it still
    // runs, even if it has ended and no handle is left.
    std::erase_if(processes, [](const auto& old) { return old->threads == 0 && !IsThere(*old); });
    process->id = Table().nextId;
    // IDs rise by 4 and aren't reused here: after 1004 comes 1008.
    Table().nextId += 4;
    return processes.emplace_back(std::move(process))->id;
}

// Drive C: is volume 1.
std::u16string DevicePath(std::u16string_view path) {
    const std::size_t colon = path.find(u':');
    // A path without a drive letter in front of its first colon is returned as it is.
    if (colon != 1) return std::u16string(path);
    // Setting bit 0x20 makes the letter lowercase, and adding 26 keeps A and B from going
    // negative. D gives (1 + 26) % 26 + 1 = 2, so D:\a.exe becomes \Device\HarddiskVolume2\a.exe;
    // A gives 25.
    const int volume = ((path[0] | 0x20) - 'c' + 26) % 26 + 1;
    return u"\\Device\\HarddiskVolume" + ToUtf16(std::to_string(volume)).append(path.substr(2));
}

// --- Starting -----------------------------------------------------------------------------------------

// The program at the start of a command line: quoted, or the longest existing path before a space.
std::u16string ProgramOf(std::u16string_view commandLine) {
    if (commandLine.starts_with(u'"')) {
        commandLine.remove_prefix(1);
        // Without a closing mark, find returns npos and the rest of the line is taken.
        return std::u16string(commandLine.substr(0, commandLine.find(u'"')));
    }
    // Tries the whole line, then cuts it at one space after another from the right. For C:\My
    // App\run.exe /s the second try, C:\My App\run.exe, is the one that exists. Searching from end
    // - 1 skips the space just used, so the loop moves on.
    for (std::size_t end = commandLine.size(); end != std::u16string_view::npos && end > 0;
         end = commandLine.rfind(u' ', end - 1)) {
        const auto path = commandLine.substr(0, end);
        if (Parts().files.Exists(path)) return std::u16string(path);
    }
    return {};
}

// A name without a folder means a program in the system folder.
std::u16string PathOfApplication(std::u16string_view name) {
    // For example, cmd.exe is looked for in the system folder, while tools\a.exe keeps its path as
    // given.
    const bool isBare = name.find_first_of(u"\\/:") == std::u16string_view::npos;
    return std::u16string(isBare ? u"C:\\Windows\\System32\\" : u"").append(name);
}

// Returns the arguments after the program's name, split as the C runtime does. Backslashes are literal except
// before a quotation mark: there, each pair means one, and a single one makes the mark literal.
std::vector<std::u16string> SplitArguments(std::u16string_view line) {
    std::size_t at = 0;
    const auto isBlank = [&] { return line[at] == u' ' || line[at] == u'\t'; };

    // Skips the program's name, where quotation marks just switch quoting and backslashes have no
    // special meaning.
    for (bool quoted = false; at < line.size() && (quoted || !isBlank()); ++at)
        if (line[at] == u'"') quoted = !quoted;

    std::vector<std::u16string> arguments;
    for (;;) {
        while (at < line.size() && isBlank()) ++at;
        if (at == line.size()) return arguments;
        // Added before its text is read, so that an empty pair of quotation marks gives an empty
        // argument.
        std::u16string& argument = arguments.emplace_back();
        for (bool quoted = false; at < line.size() && (quoted || !isBlank());) {
            const std::size_t first = at;
            while (at < line.size() && line[at] == u'\\') ++at;
            std::size_t backslashes = at - first;
            // These backslashes don't precede a mark, so they are all kept. Without any, one
            // ordinary character is taken, which makes sure that each round moves forward.
            if (at == line.size() || line[at] != u'"') {
                argument.append(backslashes, u'\\');
                if (backslashes == 0) argument += line[at++];
                continue;
            }
            // Three backslashes and a mark give 3 / 2 = 1 backslash and, as one is left over, a
            // literal mark. Two backslashes and a mark give one backslash, and the mark switches
            // quoting.
            argument.append(backslashes / 2, u'\\');
            ++at;
            if (backslashes % 2) {
                argument += u'"';
            } else if (quoted && at < line.size() && line[at] == u'"') {
                argument += line[at++];  // a doubled mark inside quotation marks
            } else {
                quoted = !quoted;
            }
        }
    }
}

// The arguments shared by both CreateProcess functions. The pointers belong to the caller, and
// Start copies what the new process needs before it returns.
struct StartRequest {
    const char* function;
    const WCHAR* application;
    const WCHAR* commandLine;
    DWORD flags;
    const void* environment;
    const WCHAR* folder;
    const STARTUPINFOW* startup;
};

// Returns 0 if the image can be started with this token, or else the error for the caller.
DWORD CheckImage(std::u16string_view path, const Token& token) {
    constexpr DWORD kElevationRequired = 740;
    ImageFile image;
    if (const DWORD error = LoadImageFile(path, image)) return error;
    // Turns away limited tokens alone; with another kind of elevation the image's demand is met or
    // ignored.
    if (token.elevation == Elevation::Limited && image.values["elevation"] == "required")
        return kElevationRequired;
    return 0;
}

// Reads the table, so the caller must hold its lock. A routine registered for the full path goes
// before one for the file name, which matches in any folder.
ProgramRoutine FindRoutine(const std::u16string& path) {
    const auto& programs = Table().programs;
    auto program = programs.find(path);
    if (program == programs.end()) program = programs.find(FileName(path));
    if (program != programs.end()) return program->second;
    return [](const Program&) {
        std::unique_lock lock(Parts().scheduler.mutex());
        // A program without a routine waits for a condition that can't come true, so it counts as
        // running until something ends it.
        Parts().scheduler.WaitUntil(lock, std::nullopt, [] { return false; });
        return DWORD{0};
    };
}

// An exception from `run` ends only that program.
DWORD RunProgram(const ProgramRoutine& run, const Program& program) {
    // Becomes the crashed program's exit code, as Start's thread passes the result to EndProcess.
    constexpr DWORD kUncaught = 0xE06D7363;
    try {
        return run(program);
    } catch (const std::exception& error) {
        Notice(ToUtf8(FileName(program.path)) + " has crashed: " + error.what());
        return kUncaught;
    }
}

BOOL Start(const StartRequest& request, const Token& token, PROCESS_INFORMATION* information) {
    const std::u16string_view application = View(request.application),
                              commandLine = View(request.commandLine);
    const std::u16string path = application.empty() ? ProgramOf(commandLine) : PathOfApplication(application);
    // Checked before anything is created, so a refused start leaves neither a table entry nor a
    // launch.
    if (const DWORD error = CheckImage(path, token)) return Fail(error);
    // ReadEnvironmentBlock gets UTF-16 text, so a block without the Unicode flag is refused.
    if (request.environment && !(request.flags & CREATE_UNICODE_ENVIRONMENT))
        return Fail(ERROR_INVALID_PARAMETER);

    Process& caller = *CurrentThread().process;
    const auto process = std::make_shared<Process>();
    process->path = path;
    // The default has quotation marks because SplitArguments would otherwise end the program's
    // name at a space in the path.
    process->commandLine = commandLine.empty() ? u'"' + path + u'"' : std::u16string(commandLine);
    // A copy, so later changes to the given token don't reach the new process.
    process->token = std::make_shared<Token>(token);
    process->created = Parts().clock.Now();
    {
        // Other threads of the caller may change its environment or folder meanwhile. The child
        // gets copies and doesn't see later changes.
        std::scoped_lock lock(caller.mutex);
        process->environment = request.environment
                                   ? ReadEnvironmentBlock(static_cast<const char16_t*>(request.environment))
                                   : caller.environment;
        process->folder = request.folder ? View(request.folder) : caller.folder;
    }
    // Describes the launch apart from the Process, so Launches can still return it after the
    // process has gone.
    Program program{.function = request.function,
                    .path = path,
                    .commandLine = process->commandLine,
                    .arguments = SplitArguments(process->commandLine),
                    .flags = request.flags,
                    .environment = {process->environment.begin(), process->environment.end()},
                    .folder = process->folder,
                    .desktop = std::u16string(View(request.startup ? request.startup->lpDesktop : nullptr)),
                    .user = process->token->user,
                    .session = process->token->session};
    ProgramRoutine run;
    {
        // One lock covers the ID, the entry, the launch and the routine, so no other holder sees
        // just some of them. The ID must be set before the launch is copied into the list.
        std::scoped_lock lock(Table().mutex);
        program.id = AddProcess(process);
        Table().launches.push_back(program);
        run = FindRoutine(path);
    }
    // The thread's copy of the pointer keeps the process alive while the routine runs. The
    // routine's result is the exit code, unless the process was ended earlier, as EndProcess keeps
    // the first code.
    const auto thread = StartThread(
        process, [process, run = std::move(run), program] { EndProcess(*process, RunProgram(run, program)); },
        request.flags & CREATE_SUSPENDED);
    // The entry is in the table already. Ending it lets a later AddProcess clear it out; the
    // launch stays recorded.
    if (!thread) {
        EndProcess(*process, 0);
        return Fail(ERROR_NOT_ENOUGH_MEMORY);
    }
    *information = {.hProcess = Parts().handles.Add(process, PROCESS_ALL_ACCESS, request.function),
                    .hThread = Parts().handles.Add(thread, SYNCHRONIZE, request.function),
                    .dwProcessId = process->id,
                    .dwThreadId = thread->id};
    return TRUE;
}

}  // namespace

// The unnamed arguments, for security attributes and handle inheritance, have no effect.
BOOL CreateProcessW(const WCHAR* application, WCHAR* commandLine, const SECURITY_ATTRIBUTES*,
                    const SECURITY_ATTRIBUTES*, BOOL, DWORD flags, void* environment, const WCHAR* folder,
                    const STARTUPINFOW* startup, PROCESS_INFORMATION* information) {
    if (const DWORD error = Enter(__func__, View(application ? application : commandLine)))
        return Fail(error);
    // The child gets the caller's process token, not one the thread may be impersonating with.
    return Start({__func__, application, commandLine, flags, environment, folder, startup},
                 *CurrentThread().process->token, information);
}

BOOL CreateProcessAsUserW(HANDLE token, const WCHAR* application, WCHAR* commandLine,
                          const SECURITY_ATTRIBUTES*, const SECURITY_ATTRIBUTES*, BOOL, DWORD flags,
                          void* environment, const WCHAR* folder, const STARTUPINFOW* startup,
                          PROCESS_INFORMATION* information) {
    if (const DWORD error = Enter(__func__, View(application ? application : commandLine)))
        return Fail(error);
    const auto user = UseToken(token, TOKEN_ASSIGN_PRIMARY | TOKEN_DUPLICATE | TOKEN_QUERY);
    if (!user) return FALSE;
    // An impersonation token can't be the token of a process, even if the handle has the rights.
    if (!user->primary) return Fail(kBadTokenType);
    return Start({__func__, application, commandLine, flags, environment, folder, startup}, *user,
                 information);
}

DWORD ResumeThread(HANDLE handle) {
    constexpr DWORD kFailed = 0xFFFFFFFF;
    if (const DWORD error = Enter(__func__)) return Fail(error, kFailed);
    const auto thread = Parts().handles.Find<Thread>(handle);
    if (!thread) return Fail(ERROR_INVALID_HANDLE, kFailed);
    auto& scheduler = Parts().scheduler;
    std::scoped_lock lock(scheduler.mutex());
    // Suspension is a flag and not a count, so one call is enough. The result is the earlier
    // state: 1 for a suspended thread, 0 for one already running.
    const bool wasSuspended = std::exchange(thread->suspended, false);
    scheduler.WakeAll();
    return wasSuspended;
}

// --- Ending -------------------------------------------------------------------------------------------

bool EndProcess(Process& process, DWORD exitCode) {
    auto& scheduler = Parts().scheduler;
    std::scoped_lock lock(scheduler.mutex());
    if (process.ended) return false;
    process.exitCode = exitCode;
    process.ended = true;
    scheduler.WakeAll();
    return true;
}

void EndServiceProcess(DWORD exitCode) {
    ProcessStore& processes = Table();
    std::function<void(DWORD)> handler;
    {
        std::scoped_lock lock(processes.mutex);
        // Copied so that the handler runs without the table's lock and can use the table itself.
        handler = processes.onServiceEnd;
    }
    // Without a handler the real process ends at once, without destructors or exit handlers.
    if (!handler) std::_Exit(static_cast<int>(exitCode));
    // The handler hears of the first end alone; a later call goes straight to the exception.
    if (EndProcess(*processes.service, exitCode)) handler(exitCode);
    // Unwinds the calling thread, so control doesn't come back to the caller in any case.
    throw ProcessEnded{};
}

void EndPrograms() {
    const auto own = CurrentThread().process;
    // An ended process isn't over until its last thread has left, as that thread may still be
    // running its routine.
    const auto isOver = [](const auto& process) { return process->ended && process->threads == 0; };
    // An ending program may just be starting another.
    for (;;) {
        std::vector<std::shared_ptr<Process>> programs;
        {
            std::scoped_lock lock(Table().mutex);
            for (const auto& process : Table().processes)
                if (process != Table().service && process != own && !isOver(process))
                    programs.push_back(process);
        }
        // Each round looks at the table again, because a program may have started another before
        // it ended. The loop stops at a round that finds none.
        if (programs.empty()) break;
        for (const auto& process : programs) EndProcess(*process, 0);
        auto& scheduler = Parts().scheduler;
        // Taken after the calls to EndProcess, which lock the same mutex.
        std::unique_lock lock(scheduler.mutex());
        scheduler.WaitUntil(lock, std::nullopt, [&] { return std::ranges::all_of(programs, isOver); });
    }
    // The caller's own process comes last and isn't waited for, since this very thread belongs to
    // it.
    if (own != Table().service) EndProcess(*own, 0);
}

BOOL TerminateProcess(HANDLE handle, UINT exitCode) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto process = UseProcess(handle, PROCESS_TERMINATE);
    if (!process) return FALSE;
    // Doesn't return for the service, so the line below deals with other processes. Ending one a
    // second time gives ERROR_ACCESS_DENIED.
    if (process == Table().service) EndServiceProcess(exitCode);
    return EndProcess(*process, exitCode) ? TRUE : Fail(ERROR_ACCESS_DENIED);
}

void FailFast(DWORD code) {
    // The error is ignored, as the service has to end whatever Enter returns.
    std::ignore = Enter(__func__);
    EndServiceProcess(code);
}

BOOL GetExitCodeProcess(HANDLE handle, DWORD* exitCode) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    if (!process) return FALSE;
    // The lock under which EndProcess writes the code. Before the end, the caller gets the value
    // the process started with.
    std::scoped_lock lock(Parts().scheduler.mutex());
    *exitCode = process->exitCode;
    return TRUE;
}

// Sets the last error and returns null on failure, so callers can return their own failure value
// directly.
std::shared_ptr<Process> UseProcess(HANDLE handle, DWORD access) {
    const auto process = Parts().handles.Find<Process>(handle);
    if (!process) return Fail<std::shared_ptr<Process>>(ERROR_INVALID_HANDLE);
    DWORD granted = process.access;
    // On Windows the full query right includes the limited one, so handles opened with it pass
    // checks for either.
    if (granted & PROCESS_QUERY_INFORMATION) granted |= PROCESS_QUERY_LIMITED_INFORMATION;
    // All requested bits are needed, not just one of them.
    if ((granted & access) != access) return Fail<std::shared_ptr<Process>>(ERROR_ACCESS_DENIED);
    return process.object;
}

// Takes the table's lock, so callers must not hold it. The result stays valid after unlocking, as
// the caller shares ownership.
std::shared_ptr<Process> FindProcess(DWORD id) {
    std::scoped_lock lock(Table().mutex);
    for (const auto& process : Table().processes)
        if (process->id == id && IsThere(*process)) return process;
    return nullptr;
}

// --- Queries ------------------------------------------------------------------------------------------

HANDLE OpenProcess(DWORD access, BOOL, DWORD id) {
    if (const DWORD error = Enter(__func__, ToUtf16(std::to_string(id)))) return Fail<HANDLE>(error);
    const auto process = FindProcess(id);
    if (!process) return Fail<HANDLE>(ERROR_INVALID_PARAMETER);
    // MAXIMUM_ALLOWED gives full access. Otherwise the handle gets just the requested rights,
    // which UseProcess checks on later calls.
    return Parts().handles.Add(process, access & MAXIMUM_ALLOWED ? PROCESS_ALL_ACCESS : access, __func__);
}

HANDLE GetCurrentProcess() {
    // A pseudo handle with the value -1, as on Windows; it isn't added to the handle table and
    // needs no closing.
    return INVALID_HANDLE_VALUE;
}

DWORD GetCurrentProcessId() {
    return CurrentThread().process->id;
}

DWORD GetProcessId(HANDLE handle) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    return process ? process->id : 0;
}

BOOL ProcessIdToSessionId(DWORD id, DWORD* session) {
    if (const DWORD error = Enter(__func__, ToUtf16(std::to_string(id)))) return Fail(error);
    const auto process = FindProcess(id);
    if (!process) return Fail(ERROR_INVALID_PARAMETER);
    *session = process->token->session;
    return TRUE;
}

BOOL GetProcessTimes(HANDLE handle, FILETIME* created, FILETIME* ended, FILETIME* kernel, FILETIME* user) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    // Just the creation time is filled from the process; the other three are zero, even for one
    // that has ended.
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    if (!process) return FALSE;
    *created = ToFileTime(process->created);
    *ended = *kernel = *user = {};
    return TRUE;
}

BOOL QueryFullProcessImageNameW(HANDLE handle, DWORD, WCHAR* buffer, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    if (!process) return FALSE;
    // The size counts characters and must leave room for the final null: a path of 10 needs 11. On
    // failure the size stays as it was.
    if (process->path.size() >= *size) return Fail(ERROR_INSUFFICIENT_BUFFER);
    *size = CopyText(process->path, buffer, *size);
    return TRUE;
}

DWORD GetModuleFileNameExW(HANDLE handle, HMODULE, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto process = UseProcess(handle, PROCESS_QUERY_INFORMATION | PROCESS_VM_READ);
    if (!process) return 0;
    // A short buffer is filled without a final null, and its size is returned with an error. With
    // a path of 30 characters and room for 10, the caller gets the first 10 and the result 10.
    if (process->path.size() < size) return CopyText(process->path, buffer, size);
    std::copy_n(process->path.begin(), size, buffer);
    return Fail(ERROR_INSUFFICIENT_BUFFER, size);
}

DWORD GetProcessImageFileNameW(HANDLE handle, WCHAR* buffer, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    const auto process = UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION);
    if (!process) return 0;
    const std::u16string path = DevicePath(process->path);
    // Unlike GetModuleFileNameExW, this leaves a short buffer untouched and returns 0.
    if (path.size() >= size) return Fail<DWORD>(ERROR_INSUFFICIENT_BUFFER);
    return CopyText(path, buffer, size);
}

BOOL IsProcessInJob(HANDLE handle, HANDLE, BOOL* result) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!UseProcess(handle, PROCESS_QUERY_LIMITED_INFORMATION)) return FALSE;
    std::scoped_lock lock(Table().mutex);
    *result = Table().inJob;
    return TRUE;
}

BOOL IsDebuggerPresent() {
    // The result can't carry an error, so the one from Enter is dropped.
    Enter(__func__);
    std::scoped_lock lock(Table().mutex);
    return Table().debugged;
}

ULONG RtlGetNtGlobalFlags() {
    Enter(__func__);
    return Parts().facts->globalFlags;
}

HANDLE CreateToolhelp32Snapshot(DWORD flags, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error, INVALID_HANDLE_VALUE);
    // Must be this flag alone; combined with another it is refused as well.
    if (flags != TH32CS_SNAPPROCESS) return Fail(ERROR_INVALID_PARAMETER, INVALID_HANDLE_VALUE);
    const auto snapshot = std::make_shared<Snapshot>();
    {
        std::scoped_lock lock(Table().mutex);
        for (const auto& process : Table().processes) {
            if (process->ended) continue;
            auto& entry = snapshot->entries.emplace_back();
            entry.dwSize = sizeof(entry);
            entry.th32ProcessID = process->id;
            const std::u16string name = FileName(process->path);
            // The new entry is all zeros and the last character is left out, so the name ends in a
            // null even if it is cut.
            name.copy(entry.szExeFile, std::size(entry.szExeFile) - 1);
        }
    }
    return Parts().handles.Add(snapshot, 0, __func__);
}

namespace {

BOOL TakeEntry(HANDLE handle, PROCESSENTRY32W* entry, bool first) {
    const auto snapshot = Parts().handles.Find<Snapshot>(handle);
    if (!snapshot) return Fail(ERROR_INVALID_HANDLE);
    // The caller must set dwSize before the first call. The copied entry holds the same size, so
    // the structure can be used again for the next one.
    if (entry->dwSize != sizeof(*entry)) return Fail(ERROR_BAD_LENGTH);
    if (first) snapshot->next = 0;
    // The position stays at the end, so further calls fail in the same way until Process32FirstW
    // starts over.
    if (snapshot->next == snapshot->entries.size()) return Fail(ERROR_NO_MORE_FILES);
    *entry = snapshot->entries[snapshot->next++];
    return TRUE;
}

}  // namespace

BOOL Process32FirstW(HANDLE snapshot, PROCESSENTRY32W* entry) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return TakeEntry(snapshot, entry, true);
}

BOOL Process32NextW(HANDLE snapshot, PROCESSENTRY32W* entry) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return TakeEntry(snapshot, entry, false);
}

// --- Wait chains --------------------------------------------------------------------------------------

HWCT OpenThreadWaitChainSession(DWORD, void*) {
    if (const DWORD error = Enter(__func__)) return Fail<HWCT>(error);
    return Parts().handles.Add<HWCT>(std::make_shared<WaitChainSession>(), 0, __func__);
}

BOOL GetThreadWaitChain(HWCT session, std::uintptr_t, DWORD, DWORD threadId, DWORD* nodeCount,
                        WAITCHAIN_NODE_INFO* nodes, BOOL* isCycle) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Parts().handles.Find<WaitChainSession>(session)) return Fail(ERROR_INVALID_HANDLE);
    WaitChain chain;
    {
        std::scoped_lock lock(Table().mutex);
        if (const auto set = Table().waitChains.find(threadId); set != Table().waitChains.end())
            chain = set->second;
    }
    // A thread without a chain is reported as one running thread of the calling process, and its
    // ID isn't checked.
    if (chain.nodes.empty()) {
        WAITCHAIN_NODE_INFO& running = chain.nodes.emplace_back();
        running.ObjectType = WAITCHAIN_NODE_INFO::WctThreadType;
        running.ObjectStatus = WAITCHAIN_NODE_INFO::WctStatusRunning;
        running.ThreadObject = {.ProcessId = GetCurrentProcessId(), .ThreadId = threadId};
    }
    // Takes the caller's room and puts the full length in its place. With 3 nodes and room for 2,
    // the caller gets 2 nodes, a count of 3 and ERROR_MORE_DATA, and can ask again with more room.
    const DWORD room = std::exchange(*nodeCount, static_cast<DWORD>(chain.nodes.size()));
    std::copy_n(chain.nodes.begin(), std::min(room, *nodeCount), nodes);
    *isCycle = chain.isCycle;
    return *nodeCount <= room ? TRUE : Fail(ERROR_MORE_DATA);
}

void CloseThreadWaitChainSession(HWCT session) {
    EnterClosing(__func__);
    Parts().handles.Close(static_cast<std::uintptr_t>(session));
}

// --- Access for tests and the host --------------------------------------------------------------------

std::shared_ptr<ProcessStore> MakeProcessStore(Clock& clock) {
    auto store = std::make_shared<ProcessStore>();
    auto system = std::make_shared<Token>();
    system->user = kLocalSystem;
    system->privileges = {
        Privilege::LockMemory,      Privilege::IncreaseQuota, Privilege::ProfileSingleProcess,
        Privilege::CreatePermanent, Privilege::Debug,         Privilege::ChangeNotify};
    system->groups = {{kAdministrators, 0x0E}, {kEveryone}, {"S-1-5-11"}};

    auto service = std::make_shared<Process>();
    service->id = 1000;
    service->path = u"C:\\Program Files\\Product\\service.exe";
    service->commandLine = u"\"C:\\Program Files\\Product\\service.exe\"";
    service->token = std::move(system);
    service->created = clock.Now();
    service->environment = SystemVariables();
    // Copies the pointer into the list before the next line moves it away; the other order would
    // list a null process.
    store->processes = {service};
    store->service = std::move(service);
    return store;
}

Processes::Processes(std::shared_ptr<ProcessStore> store) : store_(std::move(store)) {}

std::u16string Processes::ServicePath() const {
    return store_->service->path;
}

void Processes::AddProgram(std::u16string_view pathOrName, ProgramRoutine run) {
    // A routine needs an image file, or CheckImage would refuse to start it, so a missing one is
    // written here. An existing file is kept, and a bare name gets none.
    if (pathOrName.find(u'\\') != std::u16string_view::npos && !Parts().files.Exists(pathOrName))
        Parts().files.Write(pathOrName, MakeImageFile({}));
    std::scoped_lock lock(store_->mutex);
    store_->programs[std::u16string(pathOrName)] = std::move(run);
}

void InstallCommandInterpreter() {
    Parts().processes.AddProgram(PathOfApplication(u"cmd.exe"), [](const Program& program) {
        DWORD exitCode = 1;
        // The command is what follows the first /c and its space: cmd.exe /c tool.exe -x runs
        // tool.exe -x. Without the option, or if the command can't be started, the exit code stays
        // 1.
        const std::size_t option = program.commandLine.find(u"/c ");
        if (option == std::u16string::npos) return exitCode;
        std::u16string line = program.commandLine.substr(option + 3);
        PROCESS_INFORMATION child{};
        // Without an application name, Start finds the program in the line itself, so its path may
        // contain spaces.
        if (!CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr,
                            &child))
            return exitCode;
        // A shared_ptr with a deleter calls it even for a null pointer, so this closes both
        // handles on any way out.
        const std::shared_ptr<void> close(nullptr, [&](void*) {  // also if this process is ended
            CloseHandle(child.hThread);
            CloseHandle(child.hProcess);
        });
        WaitForSingleObject(child.hProcess, INFINITE);
        // Passes the command's exit code on as that of the interpreter.
        GetExitCodeProcess(child.hProcess, &exitCode);
        return exitCode;
    });
}

std::vector<Program> Processes::Launches(std::size_t first) const {
    std::scoped_lock lock(store_->mutex);
    const std::vector<Program>& all = store_->launches;
    // A first past the end gives an empty list. A caller can remember how many launches it has
    // seen and pass that to get the newer ones.
    return {all.begin() + std::min(first, all.size()), all.end()};
}

// Lists a process without starting a thread or recording a launch, so it stays until End or
// TerminateProcess ends it.
DWORD Processes::Add(const ListedProcess& listed) {
    const auto process = std::make_shared<Process>();
    process->path = listed.path;
    process->commandLine = listed.commandLine;
    process->created = Parts().clock.Now();
    process->token = TokenOfSession(listed.session);
    std::scoped_lock lock(store_->mutex);
    return AddProcess(process);
}

std::optional<Program> Processes::Find(DWORD id) const {
    const auto process = FindProcess(id);
    if (!process) return std::nullopt;
    // Guards the folder, which the process may change while it runs. Fields not named below keep
    // their defaults.
    std::scoped_lock lock(process->mutex);
    return Program{
        .path = process->path, .commandLine = process->commandLine, .folder = process->folder, .id = id};
}

void Processes::End(DWORD id, DWORD exitCode) {
    // An unknown ID is ignored, and a process that has already ended keeps its exit code.
    if (const auto process = FindProcess(id)) EndProcess(*process, exitCode);
}

void Processes::SetInJob(bool inJob) {
    std::scoped_lock lock(store_->mutex);
    store_->inJob = inJob;
}

void Processes::SetDebugged(bool debugged) {
    std::scoped_lock lock(store_->mutex);
    store_->debugged = debugged;
}

void Processes::SetWaitChain(DWORD threadId, std::vector<WAITCHAIN_NODE_INFO> nodes, bool isCycle) {
    std::scoped_lock lock(store_->mutex);
    // Replaces an earlier chain for the thread. Empty nodes make GetThreadWaitChain report it as
    // running again.
    store_->waitChains[threadId] = {std::move(nodes), isCycle};
}

void Processes::OnException(std::function<void(const RaisedException&)> handler) {
    std::scoped_lock lock(store_->mutex);
    store_->onException = std::move(handler);
}

void Processes::OnServiceEnd(std::function<void(DWORD)> handler) {
    std::scoped_lock lock(store_->mutex);
    // An empty handler brings back the default, where the end of the service ends the real
    // process.
    store_->onServiceEnd = std::move(handler);
}

}  // namespace winapi
