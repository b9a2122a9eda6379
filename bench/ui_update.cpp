// Fetches, checks, and unpacks an update of the user interface. The peak memory must not grow with its size.
#include "testing/ui_update.h"

#include <benchmark/benchmark.h>

#include <fstream>
#include <future>
#include <random>

#include "host/process/host.h"
#include "testing/loopback_server.h"
#include "update_downloader.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"

namespace bl::updatable_ui {
namespace {

constexpr char16_t kArchive[] = u"C:\\data.zip";

// Returns MB, measured since ForgetPeak.
double PeakOfMemory() {
    // The value is in KB. The name with its colon has six characters, and the conversion skips the
    // spaces before the number and ignores the unit after it. Without such a line, the result is
    // 0.
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}
void ForgetPeak() {
    // Writing 5 makes Linux set the peak back to the memory in use now. The temporary stream is
    // closed at the end of the statement, which sends the text to the kernel.
    std::ofstream("/proc/self/clear_refs") << 5;
}

// Writes the archive to the disk, so that the server needs no memory for it, and returns its index.
std::string Prepare(std::size_t size) {
    std::string content(size, '\0');
    // Random bytes hardly compress, so the archive is about as large as its content. The default
    // seed makes them the same in each run.
    std::independent_bits_engine<std::mt19937, 8, unsigned> random;
    std::ranges::generate(content, [&] { return static_cast<char>(random()); });
    const vesp::UiUpdate update{.newFiles = {{"UI\\data.bin", std::move(content)}}};
    // Needs a current machine, so the caller must create one before it calls Prepare.
    winapi::Machine::Current().files().Write(kArchive, update.Archive());
    return update.Index();
}

void FetchUpdate(benchmark::State& state) {
    winapi::Machine machine;
    const std::string index = Prepare(state.range() << 20);
    const auto archive = machine.files().NativePath(kArchive);
    vesp::LoopbackServer site("https://ui.norvane.example");
    site.On("/index.json", {.body = index});
    // The handler refers to the path, which is declared before the server and so outlives it.
    site.On("/data.zip",
            {.length = std::filesystem::file_size(archive), .stream = [&](std::uint64_t offset) {
                 // Opens the file for each piece and reads at most 64 KB from the offset. The last
                 // read comes up short, and the piece is cut to what was read.
                 std::string piece(1 << 16, '\0');
                 std::ifstream file(archive, std::ios::binary);
                 file.seekg(static_cast<std::streamoff>(offset)).read(piece.data(), std::ssize(piece));
                 return piece.resize(file.gcount()), piece;
             }});
    host::World world;
    host::Host host(host::Module::LoadBesideProgram(), host::AllPackages(), world, {.traceLevel = 0});
    host.Start();

    // Carries the hash of the index exactly as the server sends it; a change to one needs the
    // other.
    const UiUpdateOffer offer{u"ID", u"https://ui.norvane.example/index.json",
                              tuva::string8_t(vesp::Sha256(index))};
    // Preparing held the whole content in memory, and without this its peak would hide that of the
    // download.
    ForgetPeak();
    const double before = PeakOfMemory();
    for (auto _ : state) {
        std::promise<tuva::result_t> end;
        // Empty at first, because the handler for the index has to refer to the downloader that
        // it's passed to. Declared after the promise, it's also destroyed before it.
        std::optional<UpdatableUiDownloader> downloader;
        downloader.emplace(*host.locator, host.tracer.get(),
                           UpdatableUiDownloader::Answers{
                               [&](tuva::result_t result, auto&, const UpdateIndex& read) {
                                   // The promise is set once on either path: here if the index
                                   // fails, otherwise by the second handler when the download
                                   // ends.
                                   Failed(result) ? end.set_value(result)
                                                  : downloader->CheckRulesAndDownload(read, {});
                               },
                               [&](tuva::result_t result, auto&, auto&, auto&) { end.set_value(result); }});
        downloader->DownloadIndex(offer);
        // Keeps the iteration's local variables alive until a handler has reported the result.
        tuva::Check(end.get_future().get());
    }
    state.counters["more MB"] = PeakOfMemory() - before;  // includes the server
    state.SetBytesProcessed(state.iterations() * (state.range() << 20));
}
// The two sizes, 1 MB and 100 MB, are there to compare their peaks, which should be close.
BENCHMARK(FetchUpdate)->Arg(1)->Arg(100)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::updatable_ui
