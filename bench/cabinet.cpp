// Extracts small files from a cabinet's folder. Time must grow linearly.
#include "winapi/machine/cabinet.h"

#include <benchmark/benchmark.h>

#include "bl/cabinet/cab_extractor.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace bl::cabinet {
namespace {

// Runs one case: the cabinet is packed once before the timed loop, and each iteration extracts all
// of it again.
void ExtractCabinet(benchmark::State& state, bool toDisk) {
    winapi::Machine machine;
    std::vector<winapi::CabinetFile> packed;
    // The content byte wraps after 256 files, so file 256 holds the same bytes as file 0, but the
    // names stay distinct.
    for (std::int64_t file = 0; file < state.range(0); ++file)
        packed.push_back({"loc\\en\\" + std::to_string(file), std::string(500, static_cast<char>(file))});
    machine.files().Write(u"C:\\ipm.cab", winapi::MakeCabinet(packed));
    const auto extractor = CreateCabExtractor();
    for (auto _ : state) {
        // A new list for each iteration keeps entries of earlier ones from piling up.
        std::vector<CabFileEntry> files;
        const auto result = toDisk ? extractor->ExtractToFolder(u"C:\\ipm.cab", u"C:\\ipm", nullptr)
                                   : extractor->ExtractToMemory(u"C:\\ipm.cab", files, nullptr);
        if (result.hasError) state.SkipWithError("failed");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK_CAPTURE(ExtractCabinet, ToMemory, false)
    ->Arg(500)
    ->Arg(2000)
    ->Arg(8000)
    ->Unit(benchmark::kMillisecond);
// Nothing empties the target folder between iterations, so a single one extracts into a folder
// that no earlier iteration has filled.
BENCHMARK_CAPTURE(ExtractCabinet, ToDisk, true)
    ->Arg(500)
    ->Arg(2000)
    ->Arg(8000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::cabinet
