// A state machine with a table of rules, each with an event, old state, new state, guard, and action.
//
//   enum class Lamp : std::uint32_t { Off, On, Broken };
//   struct Press { int finger; };
//
//   StateMachine<Lamp> lamp(Lamp::Off, {Lamp::Off, Lamp::On, Lamp::Broken}, tracer);
//   lamp.On<Press>(Lamp::Off, Lamp::On, [](const Press& press) { return press.finger > 0; });
//   lamp.On<Press>(Lamp::On, Lamp::Off, kAlways, [this] { SaveEnergy(); });
//   lamp.On<Knock>(kAnyState, kSameState, kAlways, [this](const Knock& knock) { knocks_ += knock.count; });
//   lamp.Then({Lamp::Off, Lamp::On}, Lamp::Broken, [this] { return knocks_ > 9; });
//   lamp.Post(Press{1});
//
// An event triggers the first rule that matches the state and whose guard returns true. Afterwards, rules of
// Then apply until none matches, so each must change the state or what its guard checks.
//
// Any thread may post events, and so may actions. The thread that finds the machine idle processes the queue;
// others return immediately. An exception from a rule is traced, and ends only the current event.
#pragma once

#include <algorithm>
#include <any>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "tuva/exception.h"

namespace product_platform {

struct AnyState {};
struct SameState {};
struct Always {
    bool operator()() const { return true; }
};
struct Nothing {
    void operator()() const {}
};
inline constexpr AnyState kAnyState;
inline constexpr SameState kSameState;
inline constexpr Always kAlways;

// States must be enumerators from 0 to 31.
template <class State>
class StateSet {
public:
    constexpr StateSet(AnyState) : bits_(~std::uint32_t{0}) {}
    constexpr StateSet(State state) : bits_(Bit(state)) {}
    constexpr StateSet(std::initializer_list<State> states) {
        for (const State state : states) bits_ |= Bit(state);
    }
    constexpr bool Contains(State state) const { return bits_ & Bit(state); }
    constexpr StateSet operator|(StateSet other) const {
        other.bits_ |= bits_;
        return other;
    }

private:
    static constexpr std::uint32_t Bit(State state) {
        const auto number = static_cast<std::uint32_t>(state);
        return number < 32 ? std::uint32_t{1} << number : 0;
    }

    std::uint32_t bits_ = 0;
};

// The name of a type for traces, such as "bl::clock::Press".
template <class T>
constexpr std::string_view TypeName() {
    constexpr std::string_view signature = __PRETTY_FUNCTION__;  // "... [T = bl::clock::Press]"
    constexpr std::size_t begin = signature.rfind("T = ") + 4;
    return signature.substr(begin, signature.size() - 1 - begin);
}

template <class State>
class StateMachine {
public:
    struct Target {
        Target(SameState) {}
        Target(State to) : state(to) {}
        std::optional<State> state;
    };

    // If `initial` is unknown, such as a damaged stored value, the machine starts in state 0.
    StateMachine(State initial, StateSet<State> known, tuva::InterfacePtr<tuva::ITracer> tracer)
        : tracer_(std::move(tracer)), state_(known.Contains(initial) ? initial : State{}) {
        if (state_ != initial) {
            TUVA_TRACE(tracer_.get(), 300) << "Unknown state: " << static_cast<std::uint32_t>(initial);
        }
    }
    StateMachine(const StateMachine&) = delete;
    StateMachine& operator=(const StateMachine&) = delete;

    // --- Rules, to be added before the first event. Guards and actions take the event, or nothing.

    template <class Event, class Guard = Always, class Action = Nothing>
    void On(StateSet<State> from, Target to, Guard guard = {}, Action action = {}) {
        eventRules_.push_back(
            {from, to,
             [guard](const std::any& posted) {
                 const Event* const event = std::any_cast<Event>(&posted);
                 return event && Call(guard, *event);
             },
             [action](const std::any& posted) { Call(action, *std::any_cast<Event>(&posted)); }});
    }
    template <class Guard, class Action = Nothing>
    void Then(StateSet<State> from, Target to, Guard guard, Action action = {}) {
        completionRules_.push_back({from, to, [guard](const std::any&) { return guard(); },
                                    [action](const std::any&) { action(); }});
    }

    // Called only if the state changes: onExit and onEnter before the rule's action, onEntered after it.
    std::map<State, std::function<void()>> onExit, onEnter, onEntered;
    std::function<void(State from, State to)> beforeTransition, afterTransition;

    // Only for guards and actions, and before the first event.
    State state() const { return state_; }

    // --- Events

    template <class Event>
    void Post(Event event) {
        Enqueue(std::move(event));
        ProcessQueue();
    }

    // If the queue isn't being processed, the event waits for the next Post or ProcessQueue.
    template <class Event>
    void Enqueue(Event event) {
        constexpr std::string_view name = TypeName<Event>();
        TUVA_TRACE(tracer_.get(), 700) << "Enqueue " << name;
        const std::scoped_lock lock(mutex_);
        queue_.push_back({std::move(event), name});
    }

    void ProcessQueue() {
        std::unique_lock lock(mutex_);
        if (processing_) return;
        processing_ = true;
        while (!queue_.empty()) {
            {
                const Posted event = std::move(queue_.front());
                queue_.pop_front();
                lock.unlock();
                std::ignore = tuva::Guarded(tracer_.get(), [&] {
                    ProcessEvent(event, eventRules_);
                    while (ProcessEvent({}, completionRules_)) {
                    }
                });
            }
            lock.lock();
        }
        processing_ = false;
    }

private:
    struct Rule {
        StateSet<State> from;
        Target to;
        std::function<bool(const std::any& event)> guard;
        std::function<void(const std::any& event)> action;
    };
    struct Posted {
        std::any event;
        std::string_view name = "undefined";
    };

    template <class Function, class Event>
    static auto Call(const Function& function, const Event& event) {
        if constexpr (std::is_invocable_v<const Function&, const Event&>) {
            return function(event);
        } else {
            return function();
        }
    }
    static void Run(const std::map<State, std::function<void()>>& actions, State state) {
        if (const auto found = actions.find(state); found != actions.end()) found->second();
    }

    // Returns false if no rule matches.
    bool ProcessEvent(const Posted& posted, const std::vector<Rule>& rules) {
        TUVA_TRACE(tracer_.get(), 700) << "Begin process event: " << posted.name;
        const auto rule = std::ranges::find_if(rules, [&](const Rule& candidate) {
            return candidate.from.Contains(state_) && candidate.guard(posted.event);
        });
        if (rule == rules.end()) {
            TUVA_TRACE(tracer_.get(), 700) << "End process event: " << posted.name << ", rule not found";
            return false;
        }
        const State from = state_;
        const State to = rule->to.state.value_or(from);
        if (to != from) {
            if (beforeTransition) beforeTransition(from, to);
            Run(onExit, from);
            Run(onEnter, to);
        }
        rule->action(posted.event);
        state_ = to;
        if (to != from) {
            Run(onEntered, to);
            if (afterTransition) afterTransition(from, to);
        }
        TUVA_TRACE(tracer_.get(), 700) << "End process event: " << posted.name;
        return true;
    }

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    std::vector<Rule> eventRules_, completionRules_;
    State state_;  // used only by the thread that processes the queue

    std::mutex mutex_;  // guards the rest
    std::deque<Posted> queue_;
    bool processing_ = false;
};

}  // namespace product_platform
