// Sends news through the content service and its decorators, with traces off. Time must grow linearly.
#include <benchmark/benchmark.h>

#include "ipm_fixture.h"

namespace bl::ipm {
namespace {

struct Product final : IpmFixture {
    void Measure(benchmark::State& state) {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        neighbours->counts = false;
        const NewsItem item{.contentId = tuva::FormatGuid({}), .text1 = tuva::string16_t(200, u'x')};
        engine->contents = {News(tuva::vector_t<NewsItem>(state.range(0), item))};
        const auto service = Service();
        for (auto _ : state) {
            ContentArrayPtr contents;
            tuva::Check(service->GetCustomizableContent(kNews, nullptr, contents) == sOk);
        }
        state.SetItemsProcessed(state.iterations() * state.range(0));
    }
    void TestBody() override {}
};

void DecorateNews(benchmark::State& state) {
    Product().Measure(state);
}
BENCHMARK(DecorateNews)->Arg(100)->Arg(1000)->Arg(10'000);

}  // namespace
}  // namespace bl::ipm
