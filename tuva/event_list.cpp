#include "tuva/event_list.h"

#include <algorithm>

namespace tuva::detail {

result_t SinkList::Subscribe(IObject* sink) noexcept {
    if (!sink) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        InterfacePtr<ISinkGate> gate;
        std::ignore = sink->QueryInterface(ISinkGate::kIid, gate.PutVoid());
        auto entry = std::make_shared<Entry>(sink, gate.get(), InterfacePtr(gate ? gate.get() : sink));
        std::scoped_lock lock(mutex_);
        auto entries = std::make_shared<Entries>(*entries_);
        entries->push_back(std::move(entry));
        entries_ = std::move(entries);
    });
}

// Removes and returns the sink's first entry, which events that are being fired still share. Null for an
// unknown sink.
std::shared_ptr<SinkList::Entry> SinkList::Take(const IObject* sink) {
    const auto found = std::ranges::find(*entries_, sink, [](const auto& entry) { return entry->sink; });
    if (found == entries_->end()) return nullptr;
    auto entry = *found;
    auto rest = std::make_shared<Entries>(entries_->begin(), found);
    rest->insert(rest->end(), found + 1, entries_->end());
    entries_ = std::move(rest);
    return entry;
}

result_t SinkList::Unsubscribe(IObject* sink) noexcept {
    if (!sink) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        std::shared_ptr<Entry> entry;  // releases the sink after unlocking
        std::scoped_lock lock(mutex_);
        entry = Take(sink);
        return entry ? sOk : eNotFound;
    });
}

bool SinkList::IsCalled(const IObject* sink, std::optional<std::thread::id> by) const {
    for (const Walk* walk = walks_; walk; walk = walk->next_)
        if (walk->called_ && walk->called_->sink == sink && walk->thread_ == by.value_or(walk->thread_))
            return true;
    return false;
}

bool SinkList::IsCalled(const Entry& entry, const Walk* except) const {
    for (const Walk* walk = walks_; walk; walk = walk->next_)
        if (walk != except && walk->called_ == &entry) return true;
    return false;
}

result_t SinkList::Remove(IObject* sink, bool wait) noexcept {
    if (!sink) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        InterfacePtr<IObject> released;
        std::unique_lock lock(mutex_);
        const std::shared_ptr<Entry> entry = Take(sink);
        if (entry) {
            entry->removed = true;
            if (!IsCalled(*entry)) released = std::move(entry->held);
        }
        // A removed sink is still known while a call of it runs.
        if (!IsCalled(sink)) return entry ? sOk : eNotFound;
        if (!wait || IsCalled(sink, std::this_thread::get_id())) return sFalse;
        ++waiting_;
        returned_.wait(lock, [&] { return !IsCalled(sink); });
        --waiting_;
        return sOk;
    });
}

SinkList::PlainWalk::PlainWalk(SinkList& list) {
    std::scoped_lock lock(list.mutex_);
    entries_ = list.entries_;
}

SinkList::Walk::Walk(SinkList& list) : list_(list) {
    std::scoped_lock lock(list.mutex_);
    entries_ = list.entries_;
    next_ = std::exchange(list.walks_, this);
}

SinkList::Walk::~Walk() {
    std::unique_lock lock(list_.mutex_);
    Return(lock);
    Walk** link = &list_.walks_;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

// Ends the current call, and releases the sink if it was removed meanwhile.
void SinkList::Walk::Return(std::unique_lock<std::mutex>& lock) {
    if (called_ && called_->removed && !list_.IsCalled(*called_, this)) {
        InterfacePtr<IObject> released = std::move(called_->held);
        lock.unlock();
        released.reset();
        lock.lock();
    }
    called_ = nullptr;
    if (list_.waiting_ > 0) list_.returned_.notify_all();
}

IObject* SinkList::Walk::Next() {
    std::unique_lock lock(list_.mutex_);
    Return(lock);
    while (done_ < entries_->size()) {
        Entry& entry = *(*entries_)[done_++];
        if (entry.gate && entry.held) {
            // Waiting at the gate isn't a call, so Remove doesn't have to wait for it.
            InterfacePtr<IObject> gate = entry.held;
            lock.unlock();
            const bool passed = entry.Pass();
            gate.reset();
            lock.lock();
            if (!passed) continue;
        }
        if (entry.removed) continue;
        called_ = &entry;
        return entry.sink;
    }
    return nullptr;
}

}  // namespace tuva::detail
