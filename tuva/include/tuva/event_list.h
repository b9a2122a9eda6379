// Stores the subscribers of an event source, and calls them.
//
//   class Clock final : public tuva::Implements<IClock, tuva::EventSource<IClockEventsSubscription>> {
//       void OnSecond() { Fire(&IClockEvents::OnTick, time_); }
//   };
//
// Firing an event calls all current subscribers, in the order of subscription. No lock is held meanwhile, so
// sinks may subscribe and unsubscribe. If a sink throws, the others are still called.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "tuva/events.h"
#include "tuva/exception.h"

namespace tuva {

// A sink that is still being constructed returns this interface. Lists then hold the gate instead of the
// sink, and call Pass before each call.
struct ISinkGate : IObject {
    static constexpr InterfaceId kIid{0x6A7E51C4};
    // Waits until the sink is constructed, but not forever, and not on the constructor's own thread. Returns
    // false if its construction failed.
    virtual bool Pass() = 0;
};

namespace detail {

class SinkList {
    struct Entry {
        bool Pass() const { return !gate || gate->Pass(); }

        IObject* sink;
        ISinkGate* gate;
        InterfacePtr<IObject> held;  // the gate if there is one, else the sink; null once released
        bool removed = false;        // the last walk that calls the sink releases it
    };
    using Entries = std::vector<std::shared_ptr<Entry>>;

public:
    SinkList() = default;
    SinkList(const SinkList&) = delete;
    SinkList& operator=(const SinkList&) = delete;

    result_t Subscribe(IObject* sink) noexcept;
    result_t Unsubscribe(IObject* sink) noexcept;
    result_t Remove(IObject* sink, bool wait) noexcept;

    // One event's way from sink to sink, on the stack of the thread that fires it.
    class Walk {
    public:
        explicit Walk(SinkList& list);
        ~Walk();
        IObject* Next();  // returns null after the last sink

    private:
        friend SinkList;

        void Return(std::unique_lock<std::mutex>& lock);

        SinkList& list_;
        const std::thread::id thread_ = std::this_thread::get_id();
        std::shared_ptr<const Entries> entries_;
        std::size_t done_ = 0;
        Entry* called_ = nullptr;  // the current sink; set until a removed sink is released
        Walk* next_ = nullptr;
    };

    // A walk for lists without Remove: entries keep their sinks, and calls aren't tracked.
    class PlainWalk {
    public:
        explicit PlainWalk(SinkList& list);
        IObject* Next() {
            while (done_ < entries_->size())
                if (const Entry& entry = *(*entries_)[done_++]; entry.Pass()) return entry.sink;
            return nullptr;
        }

    private:
        std::shared_ptr<const Entries> entries_;
        std::size_t done_ = 0;
    };

private:
    std::shared_ptr<Entry> Take(const IObject* sink);
    bool IsCalled(const IObject* sink, std::optional<std::thread::id> by = {}) const;
    bool IsCalled(const Entry& entry, const Walk* except = nullptr) const;

    std::mutex mutex_;
    std::condition_variable returned_;
    // Threads that wait for `returned_`.
    int waiting_ = 0;
    std::shared_ptr<const Entries> entries_ = std::make_shared<const Entries>();  // copied on write
    Walk* walks_ = nullptr;
};

}  // namespace detail

template <class Sink, class Walk = detail::SinkList::Walk>
class EventList {
    static constexpr bool kRemoves = std::is_same_v<Walk, detail::SinkList::Walk>;

public:
    // The same sink may subscribe several times.
    result_t Subscribe(Sink* sink) { return sinks_.Subscribe(sink); }
    // Events that are being fired may still call the sink.
    result_t Unsubscribe(Sink* sink) { return sinks_.Unsubscribe(sink); }
    // Also stops events that are being fired from calling the sink. Returns 1 if a call hasn't returned yet.
    result_t Remove(Sink* sink)
        requires kRemoves
    {
        return sinks_.Remove(sink, false);
    }
    // Also waits for such calls. If the caller is inside one, returns 1 instead.
    result_t RemoveAndWait(Sink* sink)
        requires kRemoves
    {
        return sinks_.Remove(sink, true);
    }

    // Passes every sink to `action`. If that throws, the remaining sinks are skipped.
    template <class Action>
    void ForEach(Action action) {
        for (Walk walk(sinks_); IObject* sink = walk.Next();) action(static_cast<Sink&>(*sink));
    }

    // Calls every sink: Fire(&IClockEvents::OnTick, time).
    template <class Event, class... Arguments>
    void Fire(Event event, Arguments&&... arguments) {
        for (Walk walk(sinks_); IObject* sink = walk.Next();) {
            try {
                static_cast<void>(std::invoke(event, static_cast<Sink&>(*sink), arguments...));
            } catch (...) {
                std::ignore = handle_current_exception(ModuleTracer());
            }
        }
    }

    // Returns the first answer that `decides` accepts. If a sink throws, its answer is eUnexpected or false.
    template <class Decides, class Question, class... Arguments>
    auto FirstAnswer(Decides decides, Question question, Arguments&&... arguments) {
        using Answer = std::invoke_result_t<Question, Sink&, Arguments&...>;
        for (Walk walk(sinks_); IObject* sink = walk.Next();) {
            Answer answer{};
            const result_t thrown = Guarded(ModuleTracer(), [&] {
                answer = std::invoke(question, static_cast<Sink&>(*sink), arguments...);
            });
            if constexpr (std::is_enum_v<Answer>) {  // a result code of either framework
                if (Failed(thrown)) answer = static_cast<Answer>(Code(eUnexpected));
            }
            if (decides(answer)) return std::optional(answer);
        }
        return std::optional<Answer>();
    }

private:
    detail::SinkList sinks_;
};

// A list without Remove, which locks only once per event.
template <class Sink>
using PlainEventList = EventList<Sink, detail::SinkList::PlainWalk>;

// Implements the subscription interface of one event. Components with several sources must name one:
// EventSource<IClockEventsSubscription>::Fire(...).
template <class Subscription>
class EventSource : public Subscription {
public:
    using Sink = typename Subscription::SinkInterface;

    result_t Subscribe(Sink* sink) override { return sinks_.Subscribe(sink); }
    result_t Unsubscribe(Sink* sink) override { return sinks_.Unsubscribe(sink); }

protected:
    template <class Event, class... Arguments>
    void Fire(Event event, Arguments&&... arguments) {
        sinks_.Fire(event, arguments...);
    }

private:
    PlainEventList<Sink> sinks_;
};

}  // namespace tuva
