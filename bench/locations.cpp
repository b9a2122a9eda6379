// Measures how long a new list of locations takes from the client's answer to the subscribers.
#include <benchmark/benchmark.h>

#include "bl/vpn/facade.h"
#include "bl/vpn/locations_provider.h"
#include "testing/fake_product_features.h"
#include "testing/logic_test.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kLocationsProvider;

namespace {

using vpn_client_facade::IRegionsRequesterEvents;
using vpn_client_facade::Regions;

// Returns 100 unsorted cities per region, each in two profiles.
Regions MakeRegions(int count) {
    // Joins a prefix and a number, such as "R" and 7 to "R7".
    const auto text = [](const char* start, int number) {
        return tuva::string8_t(start + std::to_string(number));
    };
    // The count must be at least 100, since with no regions the remainder below would divide by
    // zero. 1,000 locations make 10 regions.
    Regions regions(count / 100);
    for (int i = 0; i < count; ++i) {
        // Deals the locations out in turn: with 10 regions, the first gets 0, 10, 20, and so on.
        auto& region = regions[i % regions.size()];
        region.code = text("R", i % regions.size());
        // The multiplier shares no factor with the counts used, so the city numbers are all
        // different but out of order: with 1,000 locations, 1 becomes 919 and 2 becomes 838. The
        // product fits an int up to about 271,000 locations.
        region.locations.push_back({text("server-", i),
                                    text("Saint-City of ", i * 7919 % count),
                                    i % 10 == 0,
                                    {"DefaultProfile", text("Streaming.", i % 50)}});
    }
    return regions;
}

class Product final : public vesp::LogicTest {
public:
    Product() {
        Put<tuva::ITracer>(tuva::Make<tuva::testing::RecordingTracer>(0));
        PutEvents<IRegionsRequesterEvents>();
        PutEvents<product_platform::IProductFeatureProviderEvents>();
        Put<product_platform::IProductFeatureProvider>(tuva::Make<vesp::FakeProductFeatures>());
        Register(kLocationsProvider);
        // Requested last, after everything the provider may need has been put in place.
        lists_ = Get<vesp::ILocationsCacheInvalidator>();
    }
    void Forget() { tuva::Check(lists_->InvalidateLocations()); }
    void TakeIn(const Regions& regions) {
        // The event only starts the work; Settle belongs to the measured time, so that what is
        // done there counts as well.
        Fire(&IRegionsRequesterEvents::OnRegionsReceived, regions);
        Settle();
    }

private:
    void TestBody() override {}
    tuva::InterfacePtr<vesp::ILocationsCacheInvalidator> lists_;
};

void TakeInLocations(benchmark::State& state) {
    Product product;
    const Regions regions = MakeRegions(state.range(0));
    for (auto _ : state) {
        // Each iteration sends the same regions, so the list from the previous one is invalidated
        // first.
        product.Forget();
        product.TakeIn(regions);
    }
}
// Real time also covers work that other threads do, which the CPU time of the calling thread would
// miss.
BENCHMARK(TakeInLocations)
    ->Arg(1'000)
    ->Arg(10'000)
    ->Arg(100'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::vpn
