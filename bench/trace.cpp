/*
 * Measures one trace statement with a tracer that hands out a fixed buffer and throws the record
 * away, so formatting is the main cost.
 */
#include "tuva/trace.h"

#include <benchmark/benchmark.h>

namespace tuva {
namespace {

class BufferTracer final : public Implements<ITracer> {
    result_t AcquireRecordBuffer(std::uint32_t level, trace::TraceRecord* record, std::uint32_t) override {
        // Refuses level 700 and accepts level 300, the two cases measured below.
        if (level > 500) return eTraceLevelProhibited;
        record->buffer = buffer_;
        return sOk;
    }
    result_t CommitRecord(char*, std::uint32_t) override { return sOk; }

    // Shared by all records, so one must be finished before the next begins.
    char buffer_[trace::kFirstSize];
};

void TraceStatement(benchmark::State& state) {
    const auto tracer = Make<BufferTracer>();
    int number = 0;
    for (auto _ : state) {
        TUVA_TRACE(tracer.get(), static_cast<std::uint32_t>(state.range(0)))
            << "Connected to " << u"server" << ", attempt " << ++number;
    }
}
BENCHMARK(TraceStatement)->ArgName("level")->Arg(700)->Arg(300);  // disabled, enabled

}  // namespace
}  // namespace tuva
