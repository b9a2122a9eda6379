// Gets a user's news with traces off. The first request accepts all items, which is stored in one step; later
// requests store nothing.
#include <benchmark/benchmark.h>

#include "news_fixture.h"

namespace bl::ipm {
namespace {

struct Product final : NewsFixture {
    Product() {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        Publish(Numbered(200));
        StartDelayed();
        engine->Tell();  // after this event, requests also date the items
        Settle();
    }
    void Ask(const std::string& user) {
        tuva::vector_t<GenericNewsItem> news;
        tuva::Check(Provider(user)->GetNews(news));
        tuva::Check(news.size() == 200);
    }
    void TestBody() override {}
};

void GetNewsFirst(benchmark::State& state) {
    int user = 0;
    std::optional<Product> product;
    for (auto _ : state) {
        if (user % 10 == 0) {  // more users would make the stored record longer
            state.PauseTiming();
            product.reset();
            product.emplace();
            state.ResumeTiming();
        }
        product->Ask(std::to_string(user++));
    }
}
BENCHMARK(GetNewsFirst)->Unit(benchmark::kMicrosecond);

void GetNewsAgain(benchmark::State& state) {
    Product product;
    product.Ask("user");
    for (auto _ : state) product.Ask("user");
}
BENCHMARK(GetNewsAgain)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace bl::ipm
