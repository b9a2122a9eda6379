// Streams bodies in both directions. The peak memory must not grow with them.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cstring>
#include <future>

#include "bl/http/http_client.h"
#include "host/process/host.h"
#include "testing/loopback_server.h"
#include "winapi/machine.h"

namespace {

using tuva::result_t;

// A file that provides `size` bytes, and accepts any number.
class Endless final : public tuva::Implements<tuva::IIO> {
public:
    explicit Endless(std::uint64_t size) : size_(size) {}

    // Fills the whole buffer each time and never reports an end, whatever the size given to the
    // constructor. A reader has to stop by GetSize.
    result_t Read(void* buffer, std::uint32_t size, std::uint32_t& read) override {
        return std::memset(buffer, 'x', read = size), tuva::sOk;
    }
    // Claims to have written everything and drops it, so a download takes no memory here.
    result_t Write(const void*, std::uint32_t size, std::uint32_t& written) override {
        return written = size, tuva::sOk;
    }
    // Succeeds without moving anything, which is enough because all positions hold the same byte.
    // The new position isn't reported.
    result_t Seek(tuva::SeekOrigin, std::int64_t, std::uint64_t*) override { return tuva::sOk; }
    result_t Tell(std::uint64_t&) override { return tuva::eNotSupported; }
    result_t GetSize(std::uint64_t& size) override { return size = size_, tuva::sOk; }
    result_t SetSize(std::uint64_t) override { return tuva::eNotSupported; }
    result_t Flush() override { return tuva::sOk; }

private:
    const std::uint64_t size_;
};

void Transfer(benchmark::State& state, bool upload) {
    // The argument is in MB: 1024 becomes 1,073,741,824 bytes.
    const std::uint64_t size = state.range() << 20;
    winapi::Machine machine;
    vesp::LoopbackServer site("https://my.norvane.example");
    site.On("/up", vesp::LoopbackServer::Reply());
    // Each piece has 64 KB whatever the offset, and the length sets the end of the body: 1 MB is
    // 16 pieces.
    site.On("/down", {.length = size, .stream = [](std::uint64_t) { return std::string(1 << 16, 'x'); }});
    host::World world;
    host::Host host(host::Module::LoadBesideProgram(), host::AllPackages(), world, {.traceLevel = 0});
    host.Start();
    // Declared last, so it's destroyed before the host whose locator it uses.
    product_platform::HttpClient client(*host.locator, network_services::kDefaultHttpClient, true);
    for (auto _ : state) {
        // A promise can be fulfilled only once, so each transfer gets its own. Sharing it lets the
        // handler be copied and keeps it alive as long as the handler.
        const auto end = std::make_shared<std::promise<result_t>>();
        const auto file = tuva::Make<Endless>(size);
        const auto done = [end](result_t result, auto&, auto&) { end->set_value(result); };
        if (upload) {
            client.Post(u"https://my.norvane.example/up", file.get(), done, [](auto...) {});
        } else {
            client.Get(u"https://my.norvane.example/down", file.get(), done, [](auto...) {});
        }
        // Blocks until the handler has run, so an iteration covers the whole transfer, and a
        // failed one isn't counted as a fast one.
        tuva::Check(end->get_future().get());
    }
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // Linux gives this in KB. It's the peak since the process started, so a later case never shows
    // less than an earlier one.
    state.counters["peak MB"] = usage.ru_maxrss / 1024.0;  // includes the server, which keeps 4 MB of uploads
    state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK_CAPTURE(Transfer, Download, false)
    ->Arg(1)
    ->Arg(1024)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Transfer, Upload, true)
    ->Arg(1)
    ->Arg(1024)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
