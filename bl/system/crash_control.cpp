// Crashes the process on purpose to create a dump: when a reserved block of memory has changed by itself,
// which means faulty hardware, and at random about once in a hundred years.
#include <random>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/scheduler.h"
#include "physical_memory_block.h"
#include "tuva/host/dump_writer.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/sync.h"
#include "tuva/windows/thread_priority.h"
#include "winapi/base.h"

namespace bl::system {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using tuva::result_t;

constexpr std::uint32_t kCrashOnceSchedule = 0x84A7B94A, kMemoryIntegritySchedule = 0xE3A24C00;
// Distinguish the two causes in a dump.
constexpr std::uint32_t kCrashOnceMark = 0x84A7B94A, kFaultyMemoryMark = 0x84A7B94B;

constexpr std::uint32_t kHoursInHundredYears = 876'000;
// Practically never, but the scheduler can still store this time.
constexpr std::int32_t kLongestDelayInMinutes = kHoursInHundredYears * 60;
constexpr std::uint32_t kPattern = 0xAAAAAAAA;

void RaiseAccessViolation(std::uintptr_t mark) {
    constexpr winapi::DWORD kAccessViolation = 0xC0000005;
    winapi::RaiseException(kAccessViolation, 0, 1, &mark);
}

// Always returns false for 0.
bool OneIn(std::uint32_t count) {
    std::minstd_rand generator(std::random_device{}());
    return count != 0 && std::uniform_int_distribution<std::uint32_t>(1, count)(generator) == 1;
}

class CrashControl final
    : public Logic<CrashControl, Requires<IScheduler>, CreatedBy<IStartupDelayedEvent, IScheduledEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x14DA9621};
    static constexpr char kName[] = "CrashControl";
    using Logic::Logic;

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            AddSchedule(kCrashOnceSchedule, "100years", 1h);
            if (AllocateBlock()) AddSchedule(kMemoryIntegritySchedule, "MemoryIntergity", 15min);
        });
    }

    result_t OnScheduledEvent(std::uint32_t id) override {
        return Guarded([&] {
            if (id == kCrashOnceSchedule && OneIn(probability_)) CrashOnce();
            if (id == kMemoryIntegritySchedule) CheckMemory();
        });
    }

private:
    void AddSchedule(std::uint32_t id, const char* name, std::chrono::seconds period) {
        const std::chrono::minutes delay(std::clamp(delayInMinutes_.Get(), 0, kLongestDelayInMinutes));
        std::ignore = Get<IScheduler>().Add(
            Schedule(id, name).OnceAfter(delay).ClearSingleRun().RepeatEverySeconds(period));
    }

    bool AllocateBlock() {
        const std::scoped_lock lock(blockLock_);
        if (!block_) block_ = PhysicalMemoryBlock::Allocate(kPattern);
        return block_ != nullptr;
    }

    void CheckMemory() {
        const std::unique_lock lock(blockLock_, std::try_to_lock);
        if (!lock || !block_) return;
        const auto words = block_->Map();
        {
            const tuva::windows::ThreadPriorityScope idle(winapi::THREAD_PRIORITY_IDLE);
            if (std::ranges::any_of(words, [](std::uint32_t word) { return word != kPattern; }))
                RaiseAccessViolation(kFaultyMemoryMark);
        }
        block_->Unmap();
    }

    void CrashOnce() {
        const bool manual =
            tuva::GetEnvironmentValue(context().environment.get(), u"CrashOnceMarkDumpsAsManual") == 1;
        const std::scoped_lock lock(generalLock_);
        tuva::Check(crashThread_.Start([manual] {
            using namespace dump_writer;
            if (manual)
                if (auto* const mark = dump_writer::Find<MarkSubsequentThreadDumpsAsManual>(
                        "MarkSubsequentThreadDumpsAsManual"))
                    mark(1);
            RaiseAccessViolation(kCrashOnceMark);
        }));
    }

    PersistentParam<std::int32_t> delayInMinutes_{*this, {"", "CrashOnceScheduleDelayInMinutes"}, 10};
    PersistentParam<std::uint32_t> probability_{*this, {"", "CrashOnceProbability"}, kHoursInHundredYears};
    std::mutex blockLock_;
    std::unique_ptr<PhysicalMemoryBlock> block_;
    tuva::windows::Thread crashThread_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kCrashControl = LogicRegistryRecord::Of<CrashControl>();

}  // namespace bl::system
