/*
 * Implements events, mutexes, waits, atoms and threads on top of one scheduler, whose lock guards
 * the state of the objects. Creating functions find or make an object by name under that lock and
 * then hand out a handle with the requested access. Waits look up the handles, sleep until the
 * objects are signalled, and take them under the same lock, so no other thread can come between.
 * Code that makes an object signalled has to call WakeReady as well. A thread that ends gives up
 * its mutexes, marks itself ended and wakes the waiters in one step.
 */
#include "winapi/sync.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "com_object.h"
#include "kernel.h"

namespace winapi {
namespace {

struct Named : Waitable {
    std::u16string name;
    std::optional<Descriptor> security;
};

struct Event final : Named {
    std::string Describe() const override {
        return "Event " + (name.empty() ? "without a name" : ToUtf8(name));
    }
    bool IsSignalled(const ThreadState&) const override { return set; }
    DWORD Take(ThreadState&) override {
        // An auto-reset event lets one waiter through. As Take runs under the lock that found the
        // event set, a second waiter sees it cleared.
        if (!manualReset) set = false;
        return 0;
    }

    bool manualReset = false;
    bool set = false;
};

struct Mutex final : Named, std::enable_shared_from_this<Mutex> {
    std::string Describe() const override {
        return "Mutex " + (name.empty() ? "without a name" : ToUtf8(name));
    }
    // The owner may take the mutex again, which only raises the count.
    bool IsSignalled(const ThreadState& thread) const override {
        return owner == 0 || owner == thread.thread->id;
    }
    DWORD Take(ThreadState& thread) override;

    DWORD owner = 0;
    int count = 0;
    bool abandoned = false;
};

// The mutexes that a thread owns. They are abandoned when it ends.
struct OwnedMutexes {
    std::vector<std::shared_ptr<Mutex>> mutexes;
    // Generation of the machine that the mutexes belong to. The thread may still run when another
    // machine has replaced it, and its old mutexes must not be treated as part of the new one.
    std::uint64_t machine = 0;

    ~OwnedMutexes() {
        if (mutexes.empty() || machine != Machine::Generation()) return;
        auto& scheduler = Parts().scheduler;
        std::scoped_lock lock(scheduler.mutex());
        Abandon();
        scheduler.WakeReady();
    }
    void Abandon() {  // call under the scheduler's lock
        for (const auto& mutex : mutexes) {
            mutex->owner = 0;
            mutex->count = 0;
            mutex->abandoned = true;
        }
        mutexes.clear();
    }
};
thread_local OwnedMutexes ownedMutexes;

// Must run on the thread that becomes the owner, under the scheduler's lock, because it registers
// the mutex in that thread's own list. A second Take by the owner raises the count from 1 to 2 and
// doesn't register it again, so the list has one entry for each mutex.
DWORD Mutex::Take(ThreadState& thread) {
    if (count++ > 0) return 0;
    owner = thread.thread->id;
    if (ownedMutexes.machine != thread.machine) ownedMutexes = {.machine = thread.machine};
    ownedMutexes.mutexes.push_back(shared_from_this());
    // Reported once: the next owner after this one gets 0 unless the mutex is abandoned again.
    return std::exchange(abandoned, false) ? WAIT_ABANDONED : 0;
}

// Global\X is shared by the whole machine. Plain names and Local\X belong to the caller's session.
std::u16string FullName(std::u16string_view name) {
    constexpr std::u16string_view kGlobal = u"Global\\", kLocal = u"Local\\";
    if (name.starts_with(kGlobal)) return std::u16string(name);
    if (name.starts_with(kLocal)) name.remove_prefix(kLocal.size());
    const auto session = std::to_string(CurrentThread().process->token->session);
    // In session 1, both X and Local\X become "Session 1\X", so they name the same object.
    return u"Session " + ToUtf16(session) + u"\\" + std::u16string(name);
}

// An object that existed comes with ERROR_ALREADY_EXISTS, so an error alone doesn't mean failure;
// a null object does.
struct Creation {
    std::shared_ptr<Named> object;
    DWORD error = 0;
    bool existed = false;
};

// Opens the object with that name, or creates it with `make`. Callers hold the scheduler's lock.
template <class T>
Creation OpenOrMake(const std::u16string& name, DWORD access,
                    const std::function<std::shared_ptr<T>()>& make) {
    // The map holds weak pointers, so an entry can outlast its object. Such an entry counts as
    // absent, and a new object takes its place.
    auto& objects = Parts().named.objects;
    if (const auto known = objects.find(name); !name.empty() && known != objects.end()) {
        if (const auto object = known->second.lock()) {
            const auto same = std::dynamic_pointer_cast<T>(object);
            if (!same) return {nullptr, ERROR_INVALID_HANDLE};
            const Descriptor* security = same->security ? &*same->security : nullptr;
            if (!AccessCheck(CurrentThread().EffectiveToken(), security, access, kEventRights))
                return {nullptr, ERROR_ACCESS_DENIED};
            return {same, ERROR_ALREADY_EXISTS, true};
        }
    }
    // Opening passes no `make`, so a missing name is an error then.
    if (!make) return {nullptr, ERROR_FILE_NOT_FOUND};
    std::shared_ptr<T> object = make();
    object->name = name;
    if (!name.empty()) objects[name] = object;
    return {object};
}

// If the name is in use, the existing event comes back unchanged, and the descriptor, reset mode
// and initial state given here have no effect.
Creation MakeEvent(const std::u16string& name, DWORD access, std::optional<Descriptor> security,
                   bool manualReset, bool set) {
    std::scoped_lock lock(Parts().scheduler.mutex());
    return OpenOrMake<Event>(name, access, [&] {
        auto event = std::make_shared<Event>();
        event->security = std::move(security);
        event->manualReset = manualReset;
        event->set = set;
        return event;
    });
}

// Native functions return a separate status if the name belongs to another kind of object.
NTSTATUS StatusOfFailed(const Creation& creation) {
    constexpr DWORD kObjectTypeMismatch = 0xC0000024;
    return creation.error == ERROR_INVALID_HANDLE ? static_cast<NTSTATUS>(kObjectTypeMismatch)
                                                  : StatusOf(creation.error);
}

// Sets the last error on success too: callers of the creating functions learn from
// ERROR_ALREADY_EXISTS, next to a valid handle, that the object isn't new, and from 0 that it is.
HANDLE Answer(const Creation& creation, DWORD access, const char* function) {
    SetLastError(creation.error);
    if (!creation.object) return {};
    return Parts().handles.Add(creation.object, MapGeneric(access, kEventRights), function);
}

// Native names lead to the same entries as FullName's global ones: \BaseNamedObjects\X, Global\X
// and X all become Global\X. The length is in bytes, and no terminator is expected. No name, or
// nothing after the prefixes, gives an empty text, which means an object without a name.
std::u16string NativeName(const OBJECT_ATTRIBUTES* attributes) {
    if (!attributes || !attributes->ObjectName) return {};
    std::u16string_view name(attributes->ObjectName->Buffer, attributes->ObjectName->Length / sizeof(WCHAR));
    constexpr std::u16string_view kFolder = u"\\BaseNamedObjects\\", kGlobal = u"Global\\";
    if (name.starts_with(kFolder)) name.remove_prefix(kFolder.size());
    if (name.starts_with(kGlobal)) name.remove_prefix(kGlobal.size());
    return name.empty() ? std::u16string() : std::u16string(kGlobal).append(name);
}

void Change(Event& event, bool set) {
    auto& scheduler = Parts().scheduler;
    std::scoped_lock lock(scheduler.mutex());
    event.set = set;
    if (set) scheduler.WakeReady();
}

BOOL ChangeEvent(HANDLE handle, bool set) {
    const auto event = Parts().handles.Find<Event>(handle);
    if (!event) return Fail(ERROR_INVALID_HANDLE);
    if (!(event.access & EVENT_MODIFY_STATE)) return Fail(ERROR_ACCESS_DENIED);
    Change(*event.object, set);
    return TRUE;
}

// Validates the handles, sleeps until one or all objects are signalled, and takes them. With
// `all`, nothing is taken before everything is signalled, so a waiting thread doesn't hold part of
// the set. Otherwise the first signalled object in the order of the handles wins, and its index is
// part of the result.
DWORD Wait(DWORD count, const HANDLE* handles, bool all, DWORD milliseconds) {
    if (count == 0 || count > MAXIMUM_WAIT_OBJECTS) return Fail(ERROR_INVALID_PARAMETER, WAIT_FAILED);
    std::vector<std::shared_ptr<Waitable>> objects;
    for (DWORD i = 0; i < count; ++i) {
        // The shared pointers keep the objects alive even if their handles are closed during the
        // wait.
        objects.push_back(Parts().handles.Find<Waitable>(handles[i]).object);
        if (!objects.back()) return Fail(ERROR_INVALID_HANDLE, WAIT_FAILED);
    }

    ThreadState& thread = CurrentThread();
    // Waits for threads don't throw ProcessEnded: destructors use them, and the threads end with the process
    // anyway.
    const bool joins =
        std::ranges::all_of(objects, [](const auto& object) { return dynamic_cast<Thread*>(object.get()); });
    // Puts canEnd back on return and also when ProcessEnded passes through. `before` is declared
    // after the reference because members are initialized in that order.
    struct Restore {
        bool& canEnd;
        const bool before = canEnd;
        ~Restore() { canEnd = before; }
    } restore{thread.canEnd};
    thread.canEnd = thread.canEnd && !joins;
    if (thread.IsOver()) throw ProcessEnded{};

    auto& scheduler = Parts().scheduler;
    std::unique_lock lock(scheduler.mutex());
    const auto signalled = [&](const auto& object) { return object->IsSignalled(thread); };
    std::size_t first = 0;
    const bool met = scheduler.WaitUntil(lock, Timeout(milliseconds), [&] {
        if (all) return std::all_of(objects.begin(), objects.end(), signalled);
        first = std::find_if(objects.begin(), objects.end(), signalled) - objects.begin();
        return first < objects.size();
    });
    if (!met) return WAIT_TIMEOUT;
    // For example, an abandoned mutex at index 2 gives 0x80 + 2 = 0x82, and an event there gives
    // 2.
    if (!all) return objects[first]->Take(thread) + static_cast<DWORD>(first);
    DWORD abandoned = 0;
    // All of them are taken, and one abandoned mutex is enough for WAIT_ABANDONED; the result
    // names no index.
    for (const auto& object : objects) abandoned |= object->Take(thread);
    return abandoned;
}

}  // namespace

// The returned function owns a share of the event, so it works after the handle is closed. It's
// empty if the handle isn't an event's.
std::function<void()> SignalOf(HANDLE handle) {
    const auto event = Parts().handles.Find<Event>(handle).object;
    if (!event) return {};
    return [event] { Change(*event, true); };
}

HANDLE CreateEventExW(const SECURITY_ATTRIBUTES* attributes, const WCHAR* name, DWORD flags, DWORD access) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HANDLE>(error);
    const Creation event = MakeEvent(name ? FullName(name) : u"", access, ReadDescriptor(attributes),
                                     flags & CREATE_EVENT_MANUAL_RESET, flags & CREATE_EVENT_INITIAL_SET);
    return Answer(event, access, __func__);
}

HANDLE CreateEventW(const SECURITY_ATTRIBUTES* attributes, BOOL manualReset, BOOL initialState,
                    const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HANDLE>(error);
    const Creation event = MakeEvent(name ? FullName(name) : u"", EVENT_ALL_ACCESS,
                                     ReadDescriptor(attributes), manualReset, initialState);
    return Answer(event, EVENT_ALL_ACCESS, __func__);
}

HANDLE OpenEventW(DWORD access, BOOL, const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<HANDLE>(error);
    if (!name) return Fail<HANDLE>(ERROR_INVALID_PARAMETER);
    Creation event;
    {
        std::scoped_lock lock(Parts().scheduler.mutex());
        event = OpenOrMake<Event>(FullName(name), access, nullptr);
    }
    if (!event.object) return Fail<HANDLE>(event.error);
    return Parts().handles.Add(event.object, MapGeneric(access, kEventRights), __func__);
}

SecurityInfo Machine::SecurityOf(std::u16string_view name) const {
    std::scoped_lock lock(parts_->scheduler.mutex());
    const auto entry = parts_->named.objects.find(FullName(name));
    if (entry == parts_->named.objects.end()) return {};
    const auto object = std::dynamic_pointer_cast<Named>(entry->second.lock());
    return object && object->security ? Describe(*object->security) : SecurityInfo{};
}

BOOL SetEvent(HANDLE event) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return ChangeEvent(event, true);
}

BOOL ResetEvent(HANDLE event) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return ChangeEvent(event, false);
}

NTSTATUS NtCreateEvent(HANDLE* result, DWORD access, const OBJECT_ATTRIBUTES* attributes, EVENT_TYPE type,
                       BYTE initialState) {
    const std::u16string name = NativeName(attributes);
    if (const DWORD error = Enter(__func__, name)) return StatusOf(error);
    const ULONG flags = attributes ? attributes->Attributes : 0;
    // Checked before the event is made, so a refusal leaves nothing behind.
    if ((flags & OBJ_PERMANENT) &&
        !CurrentThread().EffectiveToken().privileges.IsEnabled(Privilege::CreatePermanent))
        return StatusOf(ERROR_PRIVILEGE_NOT_HELD);
    std::optional<Descriptor> security;
    if (attributes && attributes->SecurityDescriptor)
        security = ReadDescriptor(*static_cast<const SECURITY_DESCRIPTOR*>(attributes->SecurityDescriptor));
    const Creation event =
        MakeEvent(name, access, std::move(security), type == NotificationEvent, initialState);
    if (!event.object) return StatusOfFailed(event);
    // Without OBJ_OPENIF an existing name is a failure, and no handle is made, unlike in
    // CreateEventW.
    if (event.existed && !(flags & OBJ_OPENIF)) return StatusOf(ERROR_ALREADY_EXISTS);
    if ((flags & OBJ_PERMANENT) && !event.existed) {
        std::scoped_lock lock(Parts().scheduler.mutex());
        // The map's pointer is weak, so this list keeps the event alive when its last handle is
        // closed.
        Parts().named.permanent.push_back(event.object);
    }
    *result = Parts().handles.Add(event.object, MapGeneric(access, kEventRights), __func__);
    return event.existed ? 0x40000000 : 0;  // a success: the object already existed
}

NTSTATUS NtOpenEvent(HANDLE* result, DWORD access, const OBJECT_ATTRIBUTES* attributes) {
    const std::u16string name = NativeName(attributes);
    if (const DWORD error = Enter(__func__, name)) return StatusOf(error);
    std::scoped_lock lock(Parts().scheduler.mutex());
    const Creation event = OpenOrMake<Event>(name, access, nullptr);
    if (!event.object) return StatusOfFailed(event);
    *result = Parts().handles.Add(event.object, MapGeneric(access, kEventRights), __func__);
    return 0;
}

namespace {

// An atom's number is its position: the first name gets 0xC000, the third 0xC002. So the list may
// only grow at the end; removing or sorting entries would change numbers already given out. Case
// is ignored, and the first spelling is kept.
ATOM FindAtom(std::u16string_view name, bool add) {
    constexpr ATOM kFirstAtom = 0xC000;
    if (name.empty()) return Fail<ATOM>(ERROR_INVALID_PARAMETER);
    std::scoped_lock lock(Parts().scheduler.mutex());
    std::vector<std::u16string>& atoms = Parts().named.atoms;
    auto atom = std::ranges::find_if(atoms, [&](const auto& known) { return EqualNoCase(known, name); });
    if (atom == atoms.end()) {
        if (!add) return Fail<ATOM>(ERROR_FILE_NOT_FOUND);
        // emplace can move the vector's memory, so its result replaces the old iterator.
        atom = atoms.emplace(atom, name);
    }
    return static_cast<ATOM>(kFirstAtom + (atom - atoms.begin()));
}

}  // namespace

ATOM GlobalAddAtomW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<ATOM>(error);
    return FindAtom(View(name), true);
}

ATOM GlobalFindAtomW(const WCHAR* name) {
    if (const DWORD error = Enter(__func__, View(name))) return Fail<ATOM>(error);
    return FindAtom(View(name), false);
}

HANDLE CreateMutexA(const SECURITY_ATTRIBUTES* attributes, BOOL initialOwner, const char* name) {
    const std::u16string wide = name ? ToUtf16(name) : u"";
    if (const DWORD error = Enter(__func__, wide)) return Fail<HANDLE>(error);
    constexpr DWORD kMutexAllAccess = 0x1F0001;
    Creation mutex;
    {
        std::scoped_lock lock(Parts().scheduler.mutex());
        mutex = OpenOrMake<Mutex>(name ? FullName(wide) : u"", kMutexAllAccess, [&] {
            auto fresh = std::make_shared<Mutex>();
            fresh->security = ReadDescriptor(attributes);
            // Only a new mutex goes to the caller at once; an existing one must be waited for,
            // even with initialOwner. Take runs here under the lock that it needs.
            if (initialOwner) fresh->Take(CurrentThread());
            return fresh;
        });
    }
    return Answer(mutex, kMutexAllAccess, __func__);
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD milliseconds) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error, WAIT_FAILED);
    return Wait(count, objects, all, milliseconds);
}

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error, WAIT_FAILED);
    return Wait(1, &object, false, milliseconds);
}

DWORD WaitForSingleObjectEx(HANDLE object, DWORD milliseconds, BOOL) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error, WAIT_FAILED);
    return Wait(1, &object, false, milliseconds);
}

// Also joins the threads that have ended, so finished runners don't pile up until JoinAll. It
// locks mutex_ and then the scheduler, so callers must not hold the scheduler's lock.
void ThreadPark::Start(std::shared_ptr<Thread> thread, std::function<void()> run) {
    std::scoped_lock lock(mutex_);
    const auto ended = [](Running& running) {
        std::unique_lock state(Parts().scheduler.mutex());
        if (!running.thread->ended) return false;
        // Released before join, which waits until the thread is completely gone, including its
        // thread-local destructors, and these may need the lock.
        state.unlock();
        running.runner.join();
        return true;
    };
    std::erase_if(running_, ended);
    running_.push_back({thread, std::thread(std::move(run))});
}

void ThreadPark::JoinAll() {
    for (;;) {  // a thread may start another before it ends
        std::vector<Running> running;
        {
            std::scoped_lock lock(mutex_);
            running.swap(running_);
        }
        if (running.empty()) return;
        // Joined without mutex_, since a thread that is still running may call Start, which locks
        // it. The next round picks up what it started.
        for (Running& thread : running) thread.runner.join();
    }
}

std::shared_ptr<Thread> StartThread(std::shared_ptr<Process> process, std::function<void()> routine,
                                    bool suspended) {
    auto thread = std::make_shared<Thread>();
    thread->suspended = suspended;
    thread->id = NewThreadId();
    const auto run = [=, routine = std::move(routine)] {
        ThreadState& state = CurrentThread();
        state.thread = thread;
        state.process = process;
        state.canEnd = true;
        auto& scheduler = Parts().scheduler;
        try {
            if (suspended) {
                std::unique_lock lock(scheduler.mutex());
                scheduler.WaitUntil(lock, std::nullopt,
                                    [&] { return !thread->suspended && !process->ended; });
            }
            routine();
        } catch (const ProcessEnded&) {
        }
        // One lock for all of this, so whoever sees `ended` under it also finds the mutexes free
        // and the count lowered.
        std::scoped_lock lock(scheduler.mutex());
        ownedMutexes.Abandon();  // must be free when waits for this thread return
        thread->ended = true;
        --process->threads;
        scheduler.WakeReady();
    };
    // Counted before the start, because the thread may run to its end and lower the count before
    // Start returns.
    ++process->threads;
    try {
        Parts().threads.Start(thread, run);
    } catch (const std::system_error&) {
        --process->threads;
        return nullptr;
    }
    return thread;
}

std::uintptr_t _beginthreadex(void*, unsigned, ThreadRoutine routine, void* argument, unsigned,
                              unsigned* threadId) {
    if (const DWORD error = Enter(__func__)) return Fail<std::uintptr_t>(error);
    const auto thread = StartThread(CurrentThread().process, [=] { routine(argument); });
    if (!thread) return Fail<std::uintptr_t>(ERROR_NOT_ENOUGH_MEMORY);
    if (threadId) *threadId = thread->id;
    return static_cast<std::uintptr_t>(Parts().handles.Add(thread, SYNCHRONIZE, __func__));
}

HRESULT SetThreadDescription(HANDLE handle, const WCHAR* description) {
    if (const DWORD error = Enter(__func__)) return ToHresult(error);
    const auto thread = Parts().handles.Find<Thread>(handle);
    if (!thread) return ToHresult(ERROR_INVALID_HANDLE);
    Parts().scheduler.Describe(thread.object, View(description));
    return S_OK;
}

DWORD GetCurrentThreadId() {
    return CurrentThread().thread->id;
}
HANDLE GetCurrentThread() {
    // A pseudo handle as on Windows: the same number in each thread, meaning the one that uses it.
    return HANDLE{static_cast<std::uintptr_t>(-2)};
}

int GetThreadPriority(HANDLE handle) {
    if (const DWORD error = Enter(__func__)) return Fail(error, THREAD_PRIORITY_ERROR_RETURN);
    const auto thread = Parts().handles.Find<Thread>(handle);
    return thread ? thread->priority.load() : Fail(ERROR_INVALID_HANDLE, THREAD_PRIORITY_ERROR_RETURN);
}

BOOL SetThreadPriority(HANDLE handle, int priority) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    const auto thread = Parts().handles.Find<Thread>(handle);
    if (!thread) return Fail(ERROR_INVALID_HANDLE);
    // Accepts -2 to 2, and the outer values -15 and 15; 3, for instance, is refused.
    const bool known = (priority >= THREAD_PRIORITY_LOWEST && priority <= THREAD_PRIORITY_HIGHEST) ||
                       priority == THREAD_PRIORITY_IDLE || priority == THREAD_PRIORITY_TIME_CRITICAL;
    if (!known) return Fail(ERROR_INVALID_PARAMETER);
    thread->priority = priority;
    return TRUE;
}

}  // namespace winapi
