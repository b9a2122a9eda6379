// Checks and cures a hosts file. Time must grow linearly with its size.
#include "bl/network/hosts_file.h"

#include <benchmark/benchmark.h>

#include "host/framework/documents.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace bl::network {

extern const product_platform::LogicRegistryRecord kHostFileController;

namespace {

class Installation final : public vesp::LogicTest {
public:
    // Prepares the configuration and the text of the hosts file, but doesn't write the hosts file;
    // Infect does that. The controller is first requested in Controller, when the environment and
    // the configuration are in place.
    explicit Installation(std::int64_t lines) {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        Put<tuva::IXmlStorageFactory>(tuva::Make<host::XmlStorageFactory>());
        Register(kHostFileController);
        environment->Set(u"DataFolder", u"C:\\Data");
        environment->Set(u"UpdateConfig", u"config.xml");
        std::string sites;
        // Protects 20 sites, s0 to s19, so the s7 used below is one of them.
        for (int site = 0; site < 20; ++site)
            sites += "<site url='https://s" + std::to_string(site) + ".norvane.example'/>";
        machine.files().Write(u"C:\\Data\\config.xml",
                              "<c><secure_sites_list>" + sites + "</secure_sites_list></c>");
        for (std::int64_t line = 0; line < lines; ++line)
            hosts_ += line % 10 ? "0.0.0.0 ad" + std::to_string(line) + ".example\r\n"
                                : "0.0.0.0 s7.norvane.example\r\n";
    }

    // Overwrites the whole file, so it also undoes an earlier cure.
    void Infect() { machine.files().Write(u"C:\\Windows\\System32\\drivers\\etc\\hosts", hosts_); }
    auto Controller() { return Get<IHostFileController>(); }

private:
    void TestBody() override {}
    std::string hosts_;
};

void CheckAndCureHostsFile(benchmark::State& state) {
    Installation installation(state.range(0));
    tuva::vector_t<tuva::string16_t> bad;
    for (auto _ : state) {
        // The cure changes the file, so it's written anew for each iteration, outside the measured
        // time. Otherwise later iterations would work on a cured file.
        state.PauseTiming();
        installation.Infect();
        state.ResumeTiming();
        tuva::Check(installation.Controller()->CheckHostsFile(bad));
        tuva::Check(installation.Controller()->CureHostsFile());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(CheckAndCureHostsFile)->Arg(20'000)->Arg(200'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::network
