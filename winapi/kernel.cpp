/*
 * Carries the basics that the simulated Windows calls share: the last error, the state of the
 * calling thread, the handle table, the call log and the conversion between errors and statuses. A
 * call normally starts in `Enter` or `EnterClosing`, which ask the machine's `CallLog` to count
 * it, run due hooks and pick a planned fault. An error from there goes through `Fail`, which
 * stores it for `GetLastError` on the same thread. The handle table and the call log belong to the
 * current machine and have a mutex each, while the thread state is thread-local and rebuilt once
 * the machine's generation changes.
 */
#include "kernel.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "winapi/logon.h"
#include "winapi/machine/calls.h"

namespace winapi {
namespace {

// Kept apart from `threadState`, so a new machine doesn't reset it.
thread_local DWORD lastError = 0;
thread_local ThreadState threadState;
// Shared by all threads and not reset for a new machine. The IDs run 4, 8, 12 and so on.
std::atomic<DWORD> nextThreadId = 4;

}  // namespace

DWORD GetLastError() {
    return lastError;
}
void SetLastError(DWORD error) {
    lastError = error;
}

DWORD NewThreadId() {
    return nextThreadId.fetch_add(4);
}

ThreadState& CurrentThread() {
    const auto generation = Machine::Generation();
    if (threadState.machine != generation) {
        // Replacing the whole state also drops the impersonation token and the RPC client of the
        // former machine. The thread then counts as one of the new machine's service process.
        threadState = ThreadState{.machine = generation};
        threadState.thread = std::make_shared<Thread>();
        threadState.thread->id = NewThreadId();
        threadState.process = Parts().processes.store().service;
    }
    return threadState;
}

std::uintptr_t HandleTable::AddNumber(std::shared_ptr<Object> object, DWORD access, const char* opener) {
    std::scoped_lock lock(mutex_);
    // Counts up before use, so the first handle is 0x104 and the next 0x108. Closing doesn't give
    // a number back, so a stale handle finds nothing instead of a newer object.
    next_ += 4;
    entries_[next_] = {std::move(object), access, opener};
    return next_;
}

HandleTable::Entry HandleTable::FindNumber(std::uintptr_t handle) const {
    // The pseudo handles -1 and -2 mean the caller's own process and thread. They depend on who
    // asks, so they are answered without the table.
    if (handle == static_cast<std::uintptr_t>(-1)) return {CurrentThread().process, 0x1FFFFF};
    if (handle == static_cast<std::uintptr_t>(-2)) return {CurrentThread().thread, 0x1FFFFF};
    std::scoped_lock lock(mutex_);
    const auto entry = entries_.find(handle);
    // Returns a copy, whose shared pointer keeps the object alive if another thread closes the
    // handle meanwhile. The empty entry for an unknown number makes `Find` return nothing.
    return entry == entries_.end() ? Entry{} : entry->second;
}

std::shared_ptr<Object> HandleTable::Close(std::uintptr_t handle) {
    std::scoped_lock lock(mutex_);
    const auto entry = entries_.find(handle);
    if (entry == entries_.end()) return nullptr;
    // Takes the object out first, so that erasing the entry can't run its destructor under the
    // lock. A destructor that closes another handle would lock `mutex_` a second time.
    auto object = std::move(entry->second.object);
    entries_.erase(entry);
    return object;  // released by the caller, outside the lock
}

// Compares addresses and looks only at open handles; other shared pointers to the object don't
// count.
bool HandleTable::Holds(const Object& object) const {
    std::scoped_lock lock(mutex_);
    return std::any_of(entries_.begin(), entries_.end(),
                       [&](const auto& entry) { return entry.second.object.get() == &object; });
}

// Passes ownership to the caller, so that the destructors run after the lock is released. The
// objects come in the order in which their handles were opened.
std::vector<std::shared_ptr<Object>> HandleTable::TakeAll() {
    std::scoped_lock lock(mutex_);
    std::vector<std::shared_ptr<Object>> objects;
    for (auto& [number, entry] : entries_) objects.push_back(std::move(entry.object));
    entries_.clear();
    return objects;
}

std::vector<std::string> HandleTable::List() const {
    std::scoped_lock lock(mutex_);
    std::vector<std::string> lines;
    // `Describe` runs under the lock here, so no implementation of it may use the handle table.
    for (const auto& [number, entry] : entries_)
        lines.push_back(entry.object->Describe() + ", opened by " + entry.opener);
    return lines;
}

BOOL CloseHandle(HANDLE handle) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    // This value is also the pseudo handle of the current process. It has no entry to remove, so
    // closing it succeeds without a lookup.
    if (handle == INVALID_HANDLE_VALUE) return TRUE;
    return Parts().handles.Close(static_cast<std::uintptr_t>(handle)) ? TRUE : Fail(ERROR_INVALID_HANDLE);
}

void CallLog::Fail(std::string_view function, Fault fault) {
    std::scoped_lock lock(mutex_);
    // Creates the function's record if it wasn't called yet, so `AllCalls` may list it with 0
    // calls.
    functions_[std::string(function)].faults.push_back(std::move(fault));
}

// `call` counts from now: 1 runs the action at the next call, 3 at the third from here. Each hook
// runs once.
void CallLog::Before(std::string_view function, std::function<void()> action, int call) {
    std::scoped_lock lock(mutex_);
    functions_[std::string(function)].hooks.push_back({std::move(action), call});
}

int CallLog::Calls(std::string_view function) const {
    std::scoped_lock lock(mutex_);
    const auto entry = functions_.find(function);
    return entry == functions_.end() ? 0 : entry->second.calls;
}

std::map<std::string, int> CallLog::AllCalls() const {
    std::scoped_lock lock(mutex_);
    std::map<std::string, int> counts;
    for (const auto& [name, function] : functions_) counts[name] = function.calls;
    return counts;
}

std::map<std::string, int> CountCalls() {
    return Parts().calls.AllCalls();
}

// Hooks and call counts stay.
void CallLog::ForgetFaults() {
    std::scoped_lock lock(mutex_);
    for (auto& [name, function] : functions_) function.faults.clear();
}

void ForgetFaults() {
    Parts().calls.ForgetFaults();
}

// Counts the call first, then runs the hooks that are due, and looks for a fault last. A hook can
// therefore plan a fault that already hits the call it runs in.
std::optional<Fault> CallLog::Enter(std::string_view name, std::u16string_view about) {
    std::unique_lock lock(mutex_);
    auto entry = functions_.find(name);
    if (entry == functions_.end()) entry = functions_.emplace(std::string(name), Function{}).first;
    // The reference stays valid while the lock is released below, because a map doesn't move its
    // elements on insertion and nothing removes any from `functions_`.
    Function& function = entry->second;
    ++function.calls;

    std::vector<std::function<void()>> due;
    std::erase_if(function.hooks, [&](Hook& hook) {
        if (--hook.call > 0) return false;
        due.push_back(std::move(hook.action));
        return true;
    });
    if (!due.empty()) {
        // The actions run unlocked, since they may call simulated functions or this log
        // themselves, which would otherwise deadlock.
        lock.unlock();
        for (const auto& action : due) action();
        lock.lock();
    }

    std::optional<Fault> met;
    // The first fault that is due wins, and those after it don't count this call. `about` is
    // searched as a part of the UTF-8 text, and calls that don't match leave `call` as it is. With
    // `call` 3 and `times` 2, two matching calls pass, the third and fourth fail, and the fault is
    // then removed.
    std::erase_if(function.faults, [&](Fault& fault) {
        if (met || (!fault.about.empty() && ToUtf8(about).find(fault.about) == std::string::npos))
            return false;
        if (--fault.call > 0) return false;
        met = fault;
        return --fault.times <= 0;
    });
    return met;
}

Entered EnterTransfer(const char* function, std::u16string_view about) {
    const auto fault = Parts().calls.Enter(function, about);
    if (!fault) return {};
    return {fault->error, fault->transfer};
}

// Drops the transfer limit of a fault, as `Enter` does; only callers of `EnterTransfer` see it.
DWORD EnterClosing(const char* function) {
    return EnterTransfer(function, {}).error;
}

DWORD Enter(const char* function, std::u16string_view about) {
    // Comes before the count, so a call from a thread that is over is neither logged nor runs any
    // hooks.
    if (CurrentThread().IsOver()) throw ProcessEnded{};
    return EnterTransfer(function, about).error;
}

BOOL AnswerData(const void* data, std::size_t needed, void* buffer, DWORD* size) {
    // Stores the needed size in every case and keeps what the caller offered. With 12 bytes needed
    // and 8 offered, `*size` becomes 12, the buffer stays untouched and the call fails with
    // ERROR_MORE_DATA.
    const DWORD room = std::exchange(*size, static_cast<DWORD>(needed));
    if (!buffer) return TRUE;
    if (room < needed) return Fail(ERROR_MORE_DATA);
    std::memcpy(buffer, data, needed);
    return TRUE;
}

DWORD CopyText(std::u16string_view text, WCHAR* buffer, DWORD size) {
    // Equality is too small as well, because of the terminator. For a text of 5 units, size 5
    // returns 6 and writes nothing, while size 6 returns 5. So a result above the text's length
    // tells callers that it didn't fit.
    if (text.size() >= size) return static_cast<DWORD>(text.size() + 1);
    std::memcpy(buffer, text.data(), text.size() * sizeof(WCHAR));
    buffer[text.size()] = 0;
    return static_cast<DWORD>(text.size());
}

namespace {

// Errors without their own status are stored in the lower half of this one.
constexpr DWORD kWindowsErrors = 0xC0070000;

// If several statuses mean the same error, `StatusOf` returns the first one.
constexpr std::pair<DWORD, DWORD> kStatuses[] = {
    {0, 0},
    {0x80000005, ERROR_MORE_DATA},
    {0xC0000004, ERROR_BAD_LENGTH},
    {0xC0000008, ERROR_INVALID_HANDLE},
    {0xC000000D, ERROR_INVALID_PARAMETER},
    {0xC0000017, ERROR_NOT_ENOUGH_MEMORY},
    {0xC0000022, ERROR_ACCESS_DENIED},
    {0xC0000023, ERROR_INSUFFICIENT_BUFFER},
    {0xC0000024, ERROR_INVALID_HANDLE},
    {0xC0000034, ERROR_FILE_NOT_FOUND},
    {0xC0000035, ERROR_ALREADY_EXISTS},
    {0xC000003A, ERROR_PATH_NOT_FOUND},
    {0xC0000043, ERROR_SHARING_VIOLATION},
    {0xC0000056, ERROR_ACCESS_DENIED},
    {0xC0000061, ERROR_PRIVILEGE_NOT_HELD},
    {0xC000006D, ERROR_LOGON_FAILURE},
    {0xC000007C, ERROR_NO_TOKEN},
    {0xC00000BB, ERROR_NOT_SUPPORTED},
    {0xC00000FE, ERROR_NO_SUCH_PACKAGE},
    {0xC0000101, ERROR_DIR_NOT_EMPTY},
    {0xC0000121, ERROR_ACCESS_DENIED},
    {0xC000015B, ERROR_LOGON_TYPE_NOT_GRANTED},
};

}  // namespace

ULONG RtlNtStatusToDosError(NTSTATUS status) {
    // Undoes the packing of `StatusOf`: 0xC00700C1 gives back error 193.
    if ((static_cast<DWORD>(status) & 0xFFFF0000) == kWindowsErrors) return status & 0xFFFF;
    const auto* known =
        std::ranges::find(kStatuses, static_cast<DWORD>(status), &std::pair<DWORD, DWORD>::first);
    return known == std::end(kStatuses) ? ERROR_MR_MID_NOT_FOUND : known->second;
}

NTSTATUS StatusOf(DWORD error) {
    if (error & 0x80000000) return static_cast<NTSTATUS>(error);  // a test has injected a status
    const auto* known = std::ranges::find(kStatuses, error, &std::pair<DWORD, DWORD>::second);
    // The order of the table matters here: ERROR_ACCESS_DENIED stands in three rows and becomes
    // 0xC0000022, the first of them.
    return static_cast<NTSTATUS>(known == std::end(kStatuses) ? kWindowsErrors | error : known->first);
}

// Ignores the flags and zeroes the memory in any case. A request for 0 bytes gets one byte, so
// that it doesn't depend on what `calloc` does with 0.
void* LocalAlloc(UINT, std::size_t bytes) {
    if (const DWORD error = Enter(__func__)) return Fail<void*>(error);
    return std::calloc(1, bytes ? bytes : 1);
}

// Also frees what `FormatMessageW` and `ConvertStringSidToSidW` allocate, so those must keep to
// the `malloc` family. It doesn't go through `Enter`, so it is not counted and no fault can hit
// it.
void* LocalFree(void* memory) {
    std::free(memory);
    return nullptr;
}

namespace {

// The text has no line break; `FormatMessageW` appends it.
struct Message {
    DWORD error;
    const char16_t* text;
};
constexpr Message kMessages[] = {
    {0, u"The operation succeeded."},
    {1, u"This function is not valid here."},
    {2, u"There is no such file or name."},
    {3, u"A folder of the path does not exist."},
    {5, u"Access was refused."},
    {6, u"The handle is not valid."},
    {8, u"There is not enough memory."},
    {13, u"The data is not valid."},
    {18, u"There are no more files."},
    {32, u"Another program is using the file."},
    {50, u"This request is not supported."},
    {80, u"The file exists already."},
    {87, u"An argument is not valid."},
    {122, u"The buffer is too small."},
    {123, u"The name holds characters that are not allowed."},
    {126, u"The library was not found."},
    {127, u"The library has no such function."},
    {145, u"The folder is not empty."},
    {183, u"The object exists already."},
    {203, u"There is no such environment variable."},
    {232, u"The other end of the pipe was closed."},
    {233, u"Nobody is at the other end of the pipe."},
    {234, u"There is more data than fits."},
    {258, u"The time to wait is over."},
    {259, u"There are no more items."},
    {740, u"The program needs administrator rights."},
    {1008, u"The thread has no token of its own."},
    {1018, u"The registry key was deleted."},
    {1053, u"The service did not answer in time."},
    {1056, u"The service is running already."},
    {1058, u"The service is disabled."},
    {1060, u"There is no such service."},
    {1062, u"The service is not running."},
    {1150, u"The system is too old for this."},
    {1168, u"The element was not found."},
    {1300, u"Not all of the privileges are held."},
    {1314, u"The privilege is not held."},
    {1326, u"The user name or the password is wrong."},
    {1332, u"There is no such account."},
    {1725, u"There is no remote call."},
};

}  // namespace

// Knows only the messages of the table and ignores the source, the language and the arguments.
// Returns the length without the terminator, or 0 on failure.
DWORD FormatMessageW(DWORD flags, const void*, DWORD messageId, DWORD, WCHAR* buffer, DWORD size, void*) {
    if (const DWORD error = Enter(__func__)) return Fail<DWORD>(error);
    for (const Message& message : kMessages) {
        if (message.error != messageId) continue;
        const std::u16string text = std::u16string(message.text) + u"\r\n";
        if (flags & FORMAT_MESSAGE_ALLOCATE_BUFFER) {
            // With this flag, `buffer` is really the address of a pointer, which receives the new
            // block, and `size` is not used. The extra zeroed unit is the terminator. The caller
            // frees the block with `LocalFree`.
            auto* copy = static_cast<WCHAR*>(std::calloc(text.size() + 1, sizeof(WCHAR)));
            std::memcpy(copy, text.data(), text.size() * sizeof(WCHAR));
            std::memcpy(buffer, &copy, sizeof(copy));
            return static_cast<DWORD>(text.size());
        }
        const DWORD length = CopyText(text, buffer, size);
        // Message 5 has 21 units with its line break: size 21 makes `CopyText` return 22 and
        // fails, size 22 returns 21.
        return length > text.size() ? Fail<DWORD>(ERROR_INSUFFICIENT_BUFFER) : length;
    }
    return Fail<DWORD>(ERROR_MR_MID_NOT_FOUND);
}

void RaiseException(DWORD code, DWORD, DWORD count, const std::uintptr_t* arguments) {
    // The returned error is ignored, as this function has no way to report one. The call is still
    // counted, and may throw ProcessEnded.
    Enter(__func__);
    ProcessStore& processes = Parts().processes.store();
    std::function<void(const RaisedException&)> handler;
    {
        std::scoped_lock lock(processes.mutex);
        // Copied so that it runs without the lock and may use the process store itself.
        handler = processes.onException;
    }
    if (handler) handler({code, {arguments, arguments + count}});
    constexpr DWORD kAccessViolation = 0xC0000005;
    // Other codes return to the caller after the handler, as if the exception had been handled.
    if (code == kAccessViolation) EndServiceProcess(code);
}

}  // namespace winapi
