// Upgrades settings with very many keys, applications, or rules. Time must grow linearly with their number.
#include <benchmark/benchmark.h>

#include "bl/migration/hips_settings.h"
#include "bl/migration/version_rule.h"
#include "ostrel/records/profile.h"
#include "tuva/host/application_ids.h"
#include "tuva/testing.h"

namespace bl::upgrade {
namespace {

// Returns settings with `keys` list elements, which are copied, and `keys` profiles, which the filter
// deletes.
ost::Blob OldSettings(std::size_t keys) {
    // Only the number of list elements matters here; they keep their default content.
    ost::cProfileEx product;
    product.name = u"Product";
    product.cfg.notes.notes.resize(keys);
    ost::RegistryKey registry = MakeSettingsRegistry(product, u"21.25", u"vesp");
    ost::RegistryKey& profiles = registry.Create(u"Product\\profiles");
    // Names the profiles "0", "1", and so on, so no two are equal.
    for (std::size_t i = 0; i < keys; ++i) profiles.keys.emplace_back().name = ost::String(std::to_string(i));
    ost::Blob bytes;
    tuva::Check(Succeeded(SaveRegistry(registry, bytes)));
    return bytes;
}

// Measures the preparation alone, which the next benchmark leaves out of its time.
void StoreOldSettings(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(OldSettings(state.range()));
}
BENCHMARK(StoreOldSettings)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void LoadFilterAndCopyOldSettings(benchmark::State& state) {
    const std::size_t keys = state.range();
    // Stored once, before the timed loop; each iteration loads the same bytes again.
    const ost::Blob bytes = OldSettings(keys);
    const auto locator = tuva::Make<tuva::testing::Locator>();
    for (auto _ : state) {
        // The upgrade writes into this profile, so each iteration needs a new one. Otherwise the
        // size check below could pass thanks to an earlier copy.
        ost::cProfileEx product;
        product.name = u"Product";
        product.children.emplace_back().name = u"Protection";
        std::shared_ptr<UpgradeContext> old, current;
        // The order matters: both contexts must exist before the rule gets them, and the size is
        // compared only after Apply has copied the list. A failure at any step ends the chain.
        tuva::Check(Succeeded(CreateRegContext(*locator, bytes, old)) &&
                    Succeeded(CreateProfileContext(*locator, current, &product)) &&
                    Succeeded(VersionToVersionRule(21025, 21026, old, current, nullptr).Apply()) &&
                    product.cfg.notes.notes.size() == keys);
    }
}
BENCHMARK(LoadFilterAndCopyOldSettings)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

struct Calculator : tuva::Implements<tuva::IApplicationIdCalculator> {
    // Equal names get equal IDs, as two applications with the same path need to be recognized as
    // duplicates. The added flag marks the ID as calculated.
    tuva::result_t CalculateId(std::u16string_view name, std::uint64_t& id) override {
        id = std::hash<std::u16string_view>()(name) | ost::HipsApplication::kCalculated;
        return tuva::sOk;
    }
    // The ID depends on the name alone, so there is no state to reset.
    tuva::result_t Reset() override { return tuva::sOk; }
};

// Returns `count` protected applications in one group, each with a rule. The user's entries replace all
// shipped ones. Every fourth has the name of the previous one, and the repair deletes both.
ost::HipsSettings Hips(std::uint32_t count) {
    ost::HipsSettings hips;
    // The reference is used until the end of the function, so nothing more may be added to this
    // list of children meanwhile.
    ost::HipsResource& group = hips.resources.children.emplace_back();
    group.id = ost::HipsResource::kProtectedApplications, group.parentId = hips.resources.id;
    group.name = u"VXProtected applications";
    for (std::uint32_t i = 0; i < count; ++i) {
        ost::HipsApplication& application = hips.applications.children.emplace_back();
        // IDs follow the index, so they stay unique even where names repeat.
        application.id = 100 + i, application.parentId = hips.applications.id;
        application.flags = ost::HipsApplication::kUserEntry;
        // With the index 3, the remainder is 3 and the name is that of 2. The names run 0, 1, 2,
        // 2, 4, 5, 6, 6.
        application.name =
            ost::String("C:\\Program Files\\" + std::to_string(i % 4 == 3 ? i - 1 : i) + ".exe");
        ost::HipsPathDetails details;
        details.path = application.name;
        ost::HipsResource& entry = group.children.emplace_back();
        // The details are a local variable, so the entry gets a clone that outlives this pass of
        // the loop.
        entry.id = group.id + 1 + i, entry.parentId = group.id, entry.details = details.Clone();
        ost::HipsRule& rule = hips.rules.emplace_back();
        // Connects application i with entry i, so each rule depends on exactly one application and
        // one resource.
        rule.id = i, rule.applicationId = application.id, rule.resourceId = entry.id;
    }
    return hips;
}

void MergeAndRepairHips(benchmark::State& state) {
    const ost::HipsSettings current = Hips(state.range());
    const auto locator = tuva::Make<tuva::testing::Locator>();
    // The repair gets the locator and finds the calculator through it.
    locator->Add<tuva::IApplicationIdCalculator>(tuva::Make<Calculator>());
    for (auto _ : state) {
        // Merging and repairing change the target, so each iteration starts from a new copy, whose
        // cost is included.
        ost::HipsSettings target = current;
        ApplicationIdMap idMap;
        tuva::Check(UpdateHipsSettings({}, current, target));
        tuva::Check(settings_helpers::RepairHipsSettings(*locator, target, idMap));
        // Two of every four applications share a name and lose their rules, so 1,000 rules become
        // 500. This needs a count divisible by four: with 6, four rules would stay instead of
        // three.
        tuva::Check(target.rules.size() == current.rules.size() / 2);
    }
}
BENCHMARK(MergeAndRepairHips)->Arg(1'000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::upgrade
