// Measures the whole product on a machine that has been used for a day: start and stop, an idle service, and
// the way from an open Wi-Fi network to the VPN client.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <fstream>

#include "host/console/console.h"
#include "host/process/require.h"
#include "host/vpn/vpn_client.h"
#include "winapi/machine.h"

namespace host {
namespace {

using namespace std::chrono_literals;

// Runs the service once, as the program does.
class Service {
public:
    explicit Service(World& world)
        : host_(Module::LoadBesideProgram(), AllPackages(), world, {.traceLevel = 0}),
          console_(host_, [](auto) {}, [](auto) {}) {
        Require(console_.Start(), "the product doesn't start");
        Settle();
    }
    ~Service() { console_.Stop(); }

    void Run(std::string_view command) {
        console_.Run(command);
        Settle();
    }
    void Settle() { Require(host_.Settle(1min), "a task doesn't end"); }

    Host& host() { return host_; }
    Console& console() { return console_; }

private:
    Host host_;
    Console console_;
};

struct UsedMachine {
    UsedMachine() {
        for (const auto& day :
             {std::vector{"eula accept", "wifi protect connect", "wifi join Cafe open", "wifi leave"},
              std::vector{"portal login ann open-sesame", "clock +25h", "news"}}) {
            Service service(world);
            for (const char* command : day) service.Run(command);
        }
    }

    winapi::Machine machine{{.clock = winapi::ClockMode::Running}};
    World world;
};

double PeakOfMemory() {  // in MB
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

// Returns how often threads other than the caller's have gone to sleep.
double CountSleeps() {
    double sleeps = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        if (thread.path().filename() == std::to_string(gettid())) continue;
        std::ifstream status(thread.path() / "status");
        for (std::string line; std::getline(status, line);)
            if (line.starts_with("voluntary_ctxt_switches:")) sleeps += std::stod(line.substr(24));
    }
    return sleeps;
}

void StartAndStop(benchmark::State& state) {
    UsedMachine used;
    for (auto _ : state) Service service(used.world);
    state.counters["peak MB"] = PeakOfMemory();
}
BENCHMARK(StartAndStop)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

// Begins an hour after the start, to leave out delayed startup work.
void Idle(benchmark::State& state) {
    UsedMachine used;
    Service service(used.world);
    for (const char* later : {"clock +1h", "clock +90s"}) service.Run(later);
    const double before = CountSleeps();
    for (auto _ : state) std::this_thread::sleep_for(18s);
    state.counters["wake-ups"] = CountSleeps() - before;
}
BENCHMARK(Idle)->Iterations(1)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

void JoinKnownNetwork(benchmark::State& state) {
    UsedMachine used;
    Service service(used.world);
    VpnClient& client = service.host().Get<VpnClient>();
    for (auto _ : state) {
        const std::uint32_t asked = client.orders().connectionsCreated;
        service.console().Run("wifi join Cafe open");
        while (client.orders().connectionsCreated == asked) std::this_thread::yield();
        state.PauseTiming();
        service.Settle();
        service.Run("disconnect");
        service.Run("wifi leave");
        state.ResumeTiming();
    }
}
BENCHMARK(JoinKnownNetwork)->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace host
