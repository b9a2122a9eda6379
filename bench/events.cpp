// Compares event lists with plain virtual calls and Boost.Signals2.
#include <benchmark/benchmark.h>

#include <boost/signals2.hpp>

#include "tuva/event_list.h"

namespace tuva {
namespace {

// The one event that all variants deliver, so that their times differ only in the way the call
// reaches the sinks.
struct ITickEvents : IObject {
    virtual result_t OnTick(int number) = 0;
};
class Counter final : public Implements<ITickEvents> {
    result_t OnTick(int number) override {
        // Keeps the compiler from dropping the addition, which nothing else reads.
        benchmark::DoNotOptimize(sum_ += number);
        return sOk;
    }
    int sum_ = 0;
};

// Makes as many separate counters as the benchmark's argument says.
std::vector<InterfacePtr<ITickEvents>> Sinks(const benchmark::State& state) {
    std::vector<InterfacePtr<ITickEvents>> sinks;
    for (int i = 0; i < state.range(0); ++i) sinks.push_back(Make<Counter>());
    return sinks;
}

// The baseline: a plain loop over the pointers, without any list.
void VirtualCalls(benchmark::State& state) {
    const auto sinks = Sinks(state);
    for (auto _ : state)
        for (const auto& sink : sinks) std::ignore = sink->OnTick(1);
}
BENCHMARK(VirtualCalls)->Arg(1)->Arg(10);

template <class List>
void Fire(benchmark::State& state) {
    List list;
    // Subscribing happens before the timed loop, so only firing is measured.
    for (const auto& sink : Sinks(state)) Check(list.Subscribe(sink.get()));
    for (auto _ : state) list.Fire(&ITickEvents::OnTick, 1);
}
BENCHMARK(Fire<PlainEventList<ITickEvents>>)->Arg(1)->Arg(10);  // used by logics
BENCHMARK(Fire<EventList<ITickEvents>>)->Arg(1)->Arg(10);

void FireSignals2(benchmark::State& state) {
    boost::signals2::signal<void(int)> signal;
    // The lambda holds its own copy of the pointer, which keeps the counter alive after the
    // temporary vector is gone.
    for (const auto& sink : Sinks(state)) signal.connect([sink](int n) { std::ignore = sink->OnTick(n); });
    for (auto _ : state) signal(1);
}
BENCHMARK(FireSignals2)->Arg(1)->Arg(10);

}  // namespace
}  // namespace tuva
