#include "winapi/memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "winapi/base.h"
#include "winapi/machine.h"
#include "winapi/machine/memory.h"
#include "winapi/processes.h"
#include "winapi/security.h"

namespace winapi {
namespace {

constexpr SIZE_T kAll = static_cast<SIZE_T>(-1);

void Enable(ULONG privilege) {
    BYTE before;
    EXPECT_EQ(RtlAdjustPrivilege(privilege, TRUE, FALSE, &before), 0);
}

TEST(MemoryTest, KeepsPageContentWhileUnmapped) {
    constexpr ULONG kLockMemory = 4;
    Machine machine;
    const HANDLE process = GetCurrentProcess();
    std::array<ULONG_PTR, 3> pages;
    ULONG_PTR count = pages.size();
    EXPECT_FALSE(AllocateUserPhysicalPages(process, &count, pages.data()));
    EXPECT_EQ(GetLastError(), ERROR_PRIVILEGE_NOT_HELD);
    Enable(kLockMemory);
    machine.memory().SetFreePages(2);
    ASSERT_TRUE(AllocateUserPhysicalPages(process, &count, pages.data()));
    EXPECT_EQ(count, 2);

    constexpr SIZE_T kSize = 2 * 4096;
    auto* const block =
        static_cast<BYTE*>(VirtualAlloc(nullptr, kSize, MEM_RESERVE | MEM_PHYSICAL, PAGE_READWRITE));
    ASSERT_NE(block, nullptr);
    ASSERT_TRUE(MapUserPhysicalPages(block, count, pages.data()));
    std::memset(block, 0xAA, kSize);
    ASSERT_TRUE(MapUserPhysicalPages(block, count, nullptr));
    machine.memory().Damage(pages[1], 5);
    ASSERT_TRUE(MapUserPhysicalPages(block, count, pages.data()));
    EXPECT_EQ(std::count(block, block + kSize, 0xAA), kSize - 1);
    EXPECT_EQ(block[4096 + 5], 0x55);

    EXPECT_TRUE(VirtualFree(block, 0, MEM_RELEASE));
    EXPECT_TRUE(FreeUserPhysicalPages(process, &count, pages.data()));
    EXPECT_EQ(count, 2);
}

TEST(MemoryTest, FlushesCachesOnlyWithTheRightPrivileges) {
    constexpr ULONG kIncreaseQuota = 5, kProfileSingleProcess = 13;
    Machine machine;
    const auto flush = [] {
        const SYSTEM_MEMORY_LIST_COMMAND command = MemoryFlushModifiedList;
        return RtlNtStatusToDosError(
            NtSetSystemInformation(SystemMemoryListInformation, &command, sizeof(command)));
    };
    EXPECT_FALSE(SetSystemFileCacheSize(kAll, kAll, 0));
    EXPECT_EQ(GetLastError(), ERROR_PRIVILEGE_NOT_HELD);
    EXPECT_EQ(flush(), ERROR_PRIVILEGE_NOT_HELD);
    Enable(kIncreaseQuota);
    Enable(kProfileSingleProcess);
    EXPECT_TRUE(SetSystemFileCacheSize(kAll, kAll, 0));
    EXPECT_EQ(flush(), 0);

    VM_COUNTERS counters;
    machine.memory().SetWorkingSet(12345);
    EXPECT_EQ(NtQueryInformationProcess(GetCurrentProcess(), ProcessVmCounters, &counters, sizeof(counters),
                                        nullptr),
              0);
    EXPECT_EQ(counters.WorkingSetSize, 12345);
}

}  // namespace
}  // namespace winapi
