// Tracks what blocks an update, and since when.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "tuva/datetime.h"
#include "tuva/string.h"

namespace bl::product_update {

class BlockingConditionSet;

// Thread-safe. A condition enters the set when `IsBlocking` finds it, not when it begins.
class BlockingCondition {
public:
    // `name` must be a literal.
    BlockingCondition(std::string_view name, BlockingConditionSet& listener, bool isBlocking = false);

    void Set(bool isBlocking);
    bool IsBlocking();

private:
    const std::string_view name_;
    BlockingConditionSet& listener_;
    std::atomic<tuva::DateTime> since_;  // invalid: not blocking
};

// The blocking conditions, in the order in which they were found.
class BlockingConditionSet {
public:
    explicit BlockingConditionSet(tuva::ITracer* tracer) : tracer_(tracer) {}

    // For conditions without a `BlockingCondition`.
    void Report(std::string_view name, bool isBlocking);
    void Update(std::string_view name, tuva::DateTime since);
    void Clear();

    tuva::string8_t FirstName() const;  // empty if the set is empty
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

// Prevents a task and an installation from running at the same time: the first one blocks the other.
class ConflictTaskLock {
public:
    // `condition` is reported as blocking the installation while the task runs.
    ConflictTaskLock(tuva::ITracer* tracer, std::string_view name, std::string_view condition)
        : condition(condition), tracer_(tracer), name_(name) {}

    bool TryLock();  // for the installation; also true if it already holds the lock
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
