// Old settings with very many keys under one parent: the time has to grow no faster than their number.
#include <benchmark/benchmark.h>

#include "bl/migration/version_rule.h"
#include "ostrel/records/profile.h"
#include "tuva/testing.h"

namespace bl::upgrade {
namespace {

// So many elements of a list, which are copied, and so many profiles, which the filter deletes.
ost::Blob OldSettings(std::size_t keys) {
    ost::cProfileEx product;
    product.name = u"Product";
    product.cfg.notes.notes.resize(keys);
    ost::RegistryKey registry = MakeSettingsRegistry(product, u"21.25", u"vesp");
    ost::RegistryKey& profiles = registry.Create(u"Product\\profiles");
    for (std::size_t i = 0; i < keys; ++i) profiles.keys.emplace_back().name = ost::String(std::to_string(i));
    ost::Blob bytes;
    tuva::Check(Succeeded(SaveRegistry(registry, bytes)));
    return bytes;
}

void StoreOldSettings(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(OldSettings(state.range()));
}
BENCHMARK(StoreOldSettings)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void LoadFilterAndCopyOldSettings(benchmark::State& state) {
    const std::size_t keys = state.range();
    const ost::Blob bytes = OldSettings(keys);
    const auto locator = tuva::Make<tuva::testing::Locator>();
    for (auto _ : state) {
        ost::cProfileEx product;
        product.name = u"Product";
        product.children.emplace_back().name = u"Protection";
        std::shared_ptr<UpgradeContext> old, current;
        tuva::Check(Succeeded(CreateRegContext(*locator, bytes, old)) &&
                    Succeeded(CreateProfileContext(*locator, current, &product)) &&
                    Succeeded(VersionToVersionRule(21025, 21026, old, current, nullptr).Apply()) &&
                    product.cfg.notes.notes.size() == keys);
    }
}
BENCHMARK(LoadFilterAndCopyOldSettings)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::upgrade
