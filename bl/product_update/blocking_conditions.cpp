#include "blocking_conditions.h"

#include "tuva/trace.h"

namespace bl::product_update {

using tuva::DateTime;

BlockingCondition::BlockingCondition(std::string_view name, BlockingConditionSet& listener, bool isBlocking)
    : name_(name), listener_(listener), since_(isBlocking ? DateTime::Now() : DateTime::Invalid()) {}

void BlockingCondition::Set(bool isBlocking) {
    if (since_.load().IsValid() == isBlocking) return;
    since_ = isBlocking ? DateTime::Now() : DateTime::Invalid();
    if (!isBlocking) listener_.Update(name_, DateTime::Invalid());
}

bool BlockingCondition::IsBlocking() {
    const DateTime since = since_;
    listener_.Update(name_, since);
    return since.IsValid();
}

void BlockingConditionSet::Report(std::string_view name, bool isBlocking) {
    Update(name, isBlocking ? DateTime::Now() : DateTime::Invalid());
}

void BlockingConditionSet::Update(std::string_view name, DateTime since) {
    const std::scoped_lock lock(mutex_);
    const auto known = std::ranges::find(entries_, name, &Entry::name);
    const bool wasBlocking = known != entries_.end();
    TUVA_TRACE(tracer_, 800) << "Blocking condition update, " << name << ", since: " << since
                             << ", wasBlocking: " << wasBlocking;
    if (since.IsValid() == wasBlocking) return;
    if (wasBlocking) {
        entries_.erase(known);
    } else {
        entries_.push_back({name, since});
    }
}

void BlockingConditionSet::Clear() {
    const std::scoped_lock lock(mutex_);
    TUVA_TRACE(tracer_, 700) << "Clearing all conditions, count: " << entries_.size();
    entries_.clear();
}

tuva::string8_t BlockingConditionSet::FirstName() const {
    const std::scoped_lock lock(mutex_);
    return entries_.empty() ? tuva::string8_t() : tuva::string8_t(entries_.front().name);
}

void BlockingConditionSet::Trace() const {
    const std::scoped_lock lock(mutex_);
    TUVA_TRACE(tracer_, 700) << "Blocking conditions:" << (entries_.empty() ? " <none>" : "");
    for (const Entry& entry : entries_) TUVA_TRACE(tracer_, 700) << entry.name << ", since " << entry.since;
}

bool ConflictTaskLock::Take(Holder holder) {
    Holder now = Holder::Nobody;
    return holder_.compare_exchange_strong(now, holder) || now == holder;
}

void ConflictTaskLock::GiveBack(Holder holder) {
    holder_.compare_exchange_strong(holder, Holder::Nobody);
}

bool ConflictTaskLock::TryLock() {
    const bool taken = Take(Holder::Installation);
    TUVA_TRACE(tracer_, 700) << name_ << "\tTryLock: " << taken;
    return taken;
}

void ConflictTaskLock::Unlock() {
    GiveBack(Holder::Installation);
    TUVA_TRACE(tracer_, 700) << name_ << "\tUnlock";
}

bool ConflictTaskLock::TryStart() {
    const bool taken = Take(Holder::Task);
    TUVA_TRACE(tracer_, 700) << name_ << "\tTryStart: " << taken;
    return taken;
}

void ConflictTaskLock::Stop() {
    GiveBack(Holder::Task);
    TUVA_TRACE(tracer_, 700) << name_ << "\tStop";
}

}  // namespace bl::product_update
