// Measures listing a full folder of report files, and packing traces.
#include <benchmark/benchmark.h>

#include "bl/error_reports/error_reports.h"
#include "testing/logic_test.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"

namespace bl::error_reports {

extern const product_platform::LogicRegistryRecord kErrorReportingLogic;

namespace {

using namespace error_reporting;

// Adds up the files of all calls and never starts again from zero.
struct Counter final : tuva::Implements<IReportFilesCallback> {
    tuva::result_t OnReportFiles(ReportFilesKind, const tuva::vector_t<ReportFileInfo>& files) override {
        return count += static_cast<std::int64_t>(files.size()), tuva::sOk;
    }
    std::int64_t count = 0;
};

class Installation final : public vesp::LogicTest {
public:
    // Writes the traces and sets the folder before the logic is first requested and initialized.
    // The names start with the prefix given in the settings and differ only in the number before
    // ".SRV.log".
    Installation(std::int64_t traces, std::string_view content) {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        Register(kErrorReportingLogic);
        environment->Set(u"TraceRoot", u"C:\\Logs");
        machine.files().MakeFolder(u"C:\\Logs");
        for (std::int64_t id = 0; id < traces; ++id)
            machine.files().Write(u"C:\\Logs\\VESP.1.2.3.4_01.05_09.00_" + tuva::ToString16(id) + u".SRV.log",
                                  content);
        const ErrorReportingSettings settings{.naming = {{u"VESP", u"VESP", {u"qmx.exe"}}},
                                              .locations = {{u"C:\\Logs"}}};
        tuva::Check(Get<IErrorReporting>()->Initialize(&settings));
    }

    void List(Counter& counter) {
        tuva::Check(Get<IErrorReports>()->GetReportFiles(&counter));
        // Belongs to the measured time, so that files reported only after the call returns are
        // still counted in this iteration.
        Settle();
    }
    void Pack() {
        tuva::string16_t path;
        tuva::Check(Get<IErrorReports>()->CreateSupportTracesArchive({}, {}, path));
        // Deletes the archive so that repeated packing doesn't fill the disk. The deletion is part
        // of the measured time.
        std::filesystem::remove(machine.files().NativePath(path));
    }

private:
    void TestBody() override {}
};

void ListReportFiles(benchmark::State& state) {
    Installation installation(state.range(0), "x");
    // One counter serves all iterations, so its final count is already the total.
    const auto counter = tuva::Make<Counter>();
    for (auto _ : state) installation.List(*counter);
    // Not multiplied by the iterations, unlike in other benchmarks, because the counter has summed
    // them up.
    state.SetItemsProcessed(counter->count);
}
BENCHMARK(ListReportFiles)->Arg(10'000)->UseRealTime()->Unit(benchmark::kMillisecond);

void PackTraces(benchmark::State& state) {
    std::string trace;
    for (std::uint32_t line = 0; trace.size() < 64 << 20; ++line)
        trace += std::to_string(line) +
                 "\tbl\tConnection state changed, rc = " + std::to_string(line * 2654435761u) + "\n";
    Installation installation(1, trace);
    for (auto _ : state) installation.Pack();
    // Uses the real length of the text, not the nominal 64 MB.
    state.SetBytesProcessed(state.iterations() * std::ssize(trace));
}
BENCHMARK(PackTraces)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::error_reports
