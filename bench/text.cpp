/*
 * Measures converting a short path between UTF-8 and UTF-16, once in each direction.
 */
#include "tuva/text.h"

#include <benchmark/benchmark.h>

namespace tuva {
namespace {

// Mixes ASCII with two-byte sequences, so neither direction can simply widen or narrow bytes.
constexpr std::string_view kText =
    "C:\\ProgramData\\Product\\\xD0\x94\xD0\xB0\xD0\xBD\xD0\xBD\xD1\x8B\xD0\xB5\\updates.xml";

void Utf8ToUtf16(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(text::Cast<string16_t>(kText));
}
BENCHMARK(Utf8ToUtf16);

void Utf16ToUtf8(benchmark::State& state) {
    const auto wide = text::Cast<string16_t>(kText);
    for (auto _ : state) benchmark::DoNotOptimize(text::Utf16ToUtf8(wide));
}
BENCHMARK(Utf16ToUtf8);

}  // namespace
}  // namespace tuva
