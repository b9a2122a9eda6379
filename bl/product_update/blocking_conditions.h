// What keeps an update from going on, and since when.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace bl::product_update {

class BlockingConditionSet;

// Any thread may change and read it. The set learns of it when it first matters, not when it begins.
class BlockingCondition {
public:
    // The name is a literal.
    BlockingCondition(std::string_view name, BlockingConditionSet& listener, bool isBlocking = false);

    void Set(bool isBlocking);
    bool IsBlocking();

private:
    const std::string_view name_;
    BlockingConditionSet& listener_;
    std::atomic<tuva::DateTime> since_;  // invalid: it doesn't block
};

// Those that were found to block, in the order in which that happened.
class BlockingConditionSet {
public:
    explicit BlockingConditionSet(tuva::ITracer* tracer) : tracer_(tracer) {}

    // Of a condition that nobody keeps.
    void Report(std::string_view name, bool isBlocking);
    void Update(std::string_view name, tuva::DateTime since);
    void Clear();

    tuva::string8_t FirstName() const;  // empty: nothing blocks
    void Trace() const;

private:
    struct Entry {
        std::string_view name;
        tuva::DateTime since;
    };

    tuva::ITracer* const tracer_;
    mutable std::mutex mutex_;
    std::vector<Entry> entries_;
};

// A task and an installation that must not run at once. Whoever comes first keeps the other out.
class ConflictTaskLock {
public:
    // The condition is the one that blocks the installation meanwhile.
    ConflictTaskLock(tuva::ITracer* tracer, std::string_view name, std::string_view condition)
        : condition(condition), tracer_(tracer), name_(name) {}

    bool TryLock();  // for the installation; also true when it holds the lock already
    void Unlock();
    bool TryStart();  // for the task
    void Stop();

    const std::string_view condition;

private:
    enum class Holder : std::uint32_t { Nobody = 0, Task = 1, Installation = 2 };
    bool Take(Holder holder);
    void GiveBack(Holder holder);

    tuva::ITracer* const tracer_;
    const std::string_view name_;
    std::atomic<Holder> holder_ = Holder::Nobody;
};

}  // namespace bl::product_update
