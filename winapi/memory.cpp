/*
 * Emulates physical pages that a program allocates by number and maps into address ranges it has
 * reserved. The pages live in a memory file, where the page number gives the offset, so their
 * contents outlast any one mapping. A program reserves a range with VirtualAlloc, gets page
 * numbers from AllocateUserPhysicalPages and joins the two with MapUserPhysicalPages. The
 * bookkeeping for ranges and pages sits in one store behind one mutex. Calls about working sets
 * and system caches check handles, arguments or privileges and leave the pages alone.
 */
#include "winapi/memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <system_error>
#include <utility>

#include "kernel.h"

namespace winapi {

struct MemoryStore {
    // Ranges that the program didn't release are unmapped here, so pointers into them end with the
    // store.
    ~MemoryStore() {
        for (const auto& [address, size] : reserved) munmap(address, size);
        close(file);
    }

    std::mutex mutex;
    // Only reported by NtQueryInformationProcess; SetProcessWorkingSetSize doesn't change it.
    SIZE_T workingSet = 64 << 20;
    // Pages that can still be allocated: 65536 of 4096 bytes at first, which is 256 MiB.
    // Allocation lowers the number and freeing raises it.
    SIZE_T freePages = 1 << 16;
    const int file = memfd_create("physical pages", MFD_CLOEXEC);  // one page after another
    std::set<ULONG_PTR> pages;                                     // numbers of allocated pages
    // Start address of each range from VirtualAlloc, with its size rounded up to whole pages.
    std::map<std::byte*, SIZE_T> reserved;
};

namespace {

constexpr SIZE_T kPage = 4096;

// Page 3 begins at byte 12288.
off_t PlaceOf(ULONG_PTR page) {
    return static_cast<off_t>(page * kPage);
}

// Maps pages of the file, or inaccessible memory if `file` is negative.
bool Map(std::byte* address, SIZE_T size, int file, ULONG_PTR page) {
    const int protection = file < 0 ? PROT_NONE : PROT_READ | PROT_WRITE;
    // MAP_FIXED replaces whatever is mapped at the address, so callers must first check that the
    // range is a reserved one. MAP_SHARED sends writes to the file, which lets a page keep its
    // contents when it is mapped elsewhere.
    const int flags = MAP_FIXED | (file < 0 ? MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE : MAP_SHARED);
    return mmap(address, size, protection, flags, file, PlaceOf(page)) != MAP_FAILED;
}

}  // namespace

Memory::Memory() : store_(std::make_shared<MemoryStore>()) {}

void Memory::SetWorkingSet(SIZE_T bytes) {
    std::scoped_lock lock(store_->mutex);
    store_->workingSet = bytes;
}

// Sets how many more pages can be handed out; pages already allocated don't count against it.
void Memory::SetFreePages(SIZE_T pages) {
    std::scoped_lock lock(store_->mutex);
    store_->freePages = pages;
}

// Flips all bits of one byte in the file, so 0x0F becomes 0xF0. Programs see the change through
// their mappings, because these share the file's memory.
void Memory::Damage(ULONG_PTR page, SIZE_T offset) {
    const off_t place = PlaceOf(page) + static_cast<off_t>(offset);
    std::byte byte{};
    if (pread(store_->file, &byte, 1, place) == 1) byte = ~byte;
    if (pwrite(store_->file, &byte, 1, place) != 1) throw std::system_error(errno, std::generic_category());
}

BOOL SetProcessWorkingSetSize(HANDLE process, SIZE_T, SIZE_T) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return Parts().handles.Find<Process>(process) ? TRUE : Fail(ERROR_INVALID_HANDLE);
}

BOOL SetSystemFileCacheSize(SIZE_T, SIZE_T, DWORD) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const Token& token = CurrentThread().EffectiveToken();
    return token.privileges.IsEnabled(Privilege::IncreaseQuota) ? TRUE : Fail(ERROR_PRIVILEGE_NOT_HELD);
}

NTSTATUS NtSetSystemInformation(SYSTEM_INFORMATION_CLASS what, const void* information, ULONG size) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    SYSTEM_MEMORY_LIST_COMMAND command;
    if (what != SystemMemoryListInformation) return StatusOf(ERROR_INVALID_PARAMETER);
    if (size != sizeof(command)) return StatusOf(ERROR_BAD_LENGTH);
    std::memcpy(&command, information, sizeof(command));
    if (command != MemoryFlushModifiedList) return StatusOf(ERROR_INVALID_PARAMETER);
    const Token& token = CurrentThread().EffectiveToken();
    return StatusOf(token.privileges.IsEnabled(Privilege::ProfileSingleProcess) ? ERROR_SUCCESS
                                                                                : ERROR_PRIVILEGE_NOT_HELD);
}

NTSTATUS NtQueryInformationProcess(HANDLE process, PROCESSINFOCLASS what, void* information, ULONG size,
                                   ULONG* needed) {
    if (const DWORD error = Enter(__func__)) return StatusOf(error);
    if (!Parts().handles.Find<Process>(process)) return StatusOf(ERROR_INVALID_HANDLE);
    if (what != ProcessVmCounters) return StatusOf(ERROR_INVALID_PARAMETER);
    // Set before the size check, so a caller with the wrong size still learns the right one.
    if (needed) *needed = sizeof(VM_COUNTERS);
    if (size != sizeof(VM_COUNTERS)) return StatusOf(ERROR_BAD_LENGTH);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    *static_cast<VM_COUNTERS*>(information) = {.WorkingSetSize = memory.workingSet};
    return 0;
}

void* VirtualAlloc(void* address, SIZE_T size, DWORD type, DWORD protection) {
    if (const DWORD error = Enter(__func__)) return Fail<void*>(error);
    if (address || size == 0 || type != (MEM_RESERVE | MEM_PHYSICAL) || protection != PAGE_READWRITE)
        return Fail<void*>(ERROR_INVALID_PARAMETER);
    // Rounds up to whole pages: 5000 bytes become 8192.
    size = (size + kPage - 1) / kPage * kPage;
    // The range only takes up addresses; touching it faults until MapUserPhysicalPages puts pages
    // there.
    void* const reserved = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (reserved == MAP_FAILED) return Fail<void*>(ERROR_NOT_ENOUGH_MEMORY);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    memory.reserved[static_cast<std::byte*>(reserved)] = size;
    return reserved;
}

BOOL VirtualFree(void* address, SIZE_T size, DWORD type) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    // Only the exact start of a range is accepted, and the whole range goes at once. Pages mapped
    // in it stay allocated until FreeUserPhysicalPages.
    const auto range = memory.reserved.find(static_cast<std::byte*>(address));
    if (range == memory.reserved.end() || size != 0 || type != MEM_RELEASE)
        return Fail(ERROR_INVALID_PARAMETER);
    munmap(range->first, range->second);
    memory.reserved.erase(range);
    return TRUE;
}

BOOL VirtualLock(const void* address, SIZE_T size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    return mlock(address, size) == 0 ? TRUE : Fail(ERROR_NOT_ENOUGH_MEMORY);
}

BOOL VirtualUnlock(const void* address, SIZE_T size) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return munlock(address, size) == 0 ? TRUE : Fail(ERROR_INVALID_PARAMETER);
}

BOOL AllocateUserPhysicalPages(HANDLE process, ULONG_PTR* count, ULONG_PTR* pages) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (!Parts().handles.Find<Process>(process)) return Fail(ERROR_INVALID_HANDLE);
    if (!CurrentThread().EffectiveToken().privileges.IsEnabled(Privilege::LockMemory))
        return Fail(ERROR_PRIVILEGE_NOT_HELD);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    *count = std::min(*count, memory.freePages);
    // *count is now what the caller really gets: a request for 16 pages with 10 free yields 10 and
    // still succeeds.
    memory.freePages -= *count;
    ULONG_PTR next = 0;
    // Hands out the lowest unused numbers: with 0, 1 and 3 taken, two new pages are 2 and 4. next
    // needn't restart, since the numbers below it are taken.
    for (ULONG_PTR i = 0; i < *count; ++i) {
        while (memory.pages.contains(next)) ++next;
        memory.pages.insert(next);
        pages[i] = next;
    }
    // The file must reach the end of the highest page, because touching a mapping beyond the end
    // of its file raises SIGBUS. If the highest page is 4, the size becomes 20480 bytes.
    if (memory.pages.empty() || ftruncate(memory.file, PlaceOf(*memory.pages.rbegin() + 1)) == 0) return TRUE;
    return Fail(ERROR_NOT_ENOUGH_MEMORY);
}

BOOL FreeUserPhysicalPages(HANDLE process, ULONG_PTR* count, const ULONG_PTR* pages) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    if (!Parts().handles.Find<Process>(process)) return Fail(ERROR_INVALID_HANDLE);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    // From here *count is the number of pages freed so far, which is also what the caller finds
    // after a failure. If the second of three numbers isn't allocated, it ends at 1.
    const ULONG_PTR wanted = std::exchange(*count, 0);
    for (; *count < wanted; ++*count) {
        const ULONG_PTR page = pages[*count];
        if (!memory.pages.erase(page)) return Fail(ERROR_INVALID_PARAMETER);
        // Gives the page's memory back to the host. The hole reads as zeros, so the number starts
        // out blank when it is handed out again, and keeping the file size leaves the other pages
        // where they are.
        fallocate(memory.file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, PlaceOf(page), kPage);
        ++memory.freePages;
    }
    return TRUE;
}

BOOL MapUserPhysicalPages(void* address, ULONG_PTR count, const ULONG_PTR* pages) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    MemoryStore& memory = Parts().memory.store();
    std::scoped_lock lock(memory.mutex);
    auto* at = static_cast<std::byte*>(address);
    const auto range = memory.reserved.find(at);
    if (range == memory.reserved.end() || count * kPage > range->second) return Fail(ERROR_INVALID_PARAMETER);
    // Without page numbers the call unmaps: inaccessible memory covers the pages again, while the
    // range stays reserved.
    if (!pages) return Map(at, count * kPage, -1, 0) ? TRUE : Fail(ERROR_NOT_ENOUGH_MEMORY);
    for (ULONG_PTR i = 0; i < count; ++i, at += kPage) {
        if (!memory.pages.contains(pages[i])) return Fail(ERROR_INVALID_PARAMETER);
        if (!Map(at, kPage, memory.file, pages[i])) return Fail(ERROR_NOT_ENOUGH_MEMORY);
    }
    return TRUE;
}

}  // namespace winapi
