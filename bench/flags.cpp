// Measures what checking a flag costs with traces off. Both counters must be 0.
#include <benchmark/benchmark.h>

#include "bl/features/feature_flags.h"
#include "testing/fake_host_flags.h"
#include "testing/logic_test.h"

namespace {
// Counted per thread, so allocations of other threads don't disturb the measured one.
thread_local std::size_t allocations = 0;
}

// The allocator of glibc under its internal name. The replacement below must call this one, since
// calling malloc would recurse without end.
extern "C" void* __libc_malloc(std::size_t size);
// Takes the place of the library's malloc in the whole program, so allocations made through
// operator new are counted too.
extern "C" void* malloc(std::size_t size) noexcept {
    return ++allocations, __libc_malloc(size);
}

namespace bl::features {

extern const product_platform::LogicRegistryRecord kFeatureFlags;

namespace {

using product_platform::IFeatureFlags;

constexpr std::string_view kName = "vesp.bl.SomeFlagWithALongName";

class Product final : public vesp::LogicTest {
public:
    Product() {
        for (int i = 0; i < 100; ++i) host_->table["vesp.bl.Flag" + std::to_string(i)] = "on";
        // A long value makes a string allocate when it's copied into a new one, so a needless copy
        // shows up in the counter.
        host_->table.emplace(kName, "a value that is too long for a small text");
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        Put<tuva::IHostFeatureFlags>(host_);
        Register(kFeatureFlags);
    }

    void Measure(benchmark::State& state, auto query) {
        const auto flags = Get<IFeatureFlags>();
        benchmark::DoNotOptimize(query(*flags));  // fetches the snapshot
        // Taken after the first query, so what that query allocates is left out.
        const std::size_t before = allocations;
        for (auto _ : state) benchmark::DoNotOptimize(query(*flags));
        const std::size_t allocated = allocations - before;
        state.counters["allocations"] = static_cast<double>(allocated);
        // The first query's fetch is subtracted: one fetch in total gives 0, and a fetch in each
        // iteration would give their number.
        state.counters["host calls"] = host_->fetches - 1;
    }

private:
    void TestBody() override {}
    const tuva::InterfacePtr<vesp::FakeHostFlags> host_ = tuva::Make<vesp::FakeHostFlags>();
};

void AskFlag(benchmark::State& state) {
    Product().Measure(state, [](IFeatureFlags& flags) { return flags.IsFeatureEnabled(kName); });
}
BENCHMARK(AskFlag);

void ReadFlagValue(benchmark::State& state) {
    tuva::string8_t value;
    // The string is captured by reference and used by all queries, so the buffer it got in the
    // first one can be reused.
    Product().Measure(state, [&](IFeatureFlags& flags) { return flags.GetFeatureValue(kName, value); });
}
BENCHMARK(ReadFlagValue);

}  // namespace
}  // namespace bl::features
