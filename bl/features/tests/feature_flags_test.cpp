/*
 * Runs the feature flag logic against a fake host service. The fixture registers the logic,
 * ServeFlags connects the fake and the listener, and Announce swaps the fake's table before firing
 * the host's event. Tests then read flags through IFeatureFlags and judge the result by fetch
 * counts, listener changes and traces.
 */
#include "bl/features/feature_flags.h"

#include "testing/fake_host_flags.h"
#include "testing/logic_test.h"

namespace bl::features {

extern const product_platform::LogicRegistryRecord kFeatureFlags;

namespace {

using namespace product_platform;
using testing::HasSubstr;
using vesp::FakeHostFlags;

struct Listener final : tuva::Implements<IFeatureFlagsEvents> {
    tuva::result_t OnFeatureFlagsChanged() override { return ++changes, tuva::sOk; }
    int changes = 0;
};

struct FeatureFlagsTest : vesp::LogicTest {
    FeatureFlagsTest() { Register(kFeatureFlags); }

    // A test that skips this call runs the logic with no host flags service, as the last one does.
    void ServeFlags() {
        Put<tuva::IHostFeatureFlags>(server);
        PutEvents<tuva::IHostFeatureFlagsEvents>();
        Subscribe<IFeatureFlagsEvents>(listener.get());
    }
    void Announce(FakeHostFlags::Table table) {
        // The table has to change before the event fires, or a fetch made while handling the event
        // would read the old one.
        server->table = std::move(table);
        Fire(&tuva::IHostFeatureFlagsEvents::FeatureFlagsUpdated);
    }
    bool IsOn(std::string_view name) {
        return IsFeatureFlagEnabled(Get<IFeatureFlags>().get(), name, tracer.get());
    }

    const tuva::InterfacePtr<FakeHostFlags> server = tuva::Make<FakeHostFlags>();
    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(FeatureFlagsTest, ReadsOneSnapshotUntilTheHostAnnouncesChanges) {
    ServeFlags();
    server->table = {{"a", "on"}, {"empty", ""}};
    const auto flags = Get<IFeatureFlags>();
    EXPECT_EQ(flags->IsFeatureEnabled("a"), tuva::sOk);
    EXPECT_EQ(flags->IsFeatureEnabled("b"), tuva::sFalse);
    // The preset shows that a missing flag leaves the output alone, while a flag with an empty
    // value succeeds and overwrites it.
    tuva::string8_t value = "untouched";
    EXPECT_EQ(flags->GetFeatureValue("b", value), tuva::eNotFound);
    EXPECT_EQ(value, "untouched");
    EXPECT_EQ(flags->GetFeatureValue("empty", value), tuva::sOk);
    EXPECT_EQ(value, "");
    // The four lookups above share one fetch.
    EXPECT_EQ(server->fetches, 1);
    EXPECT_THAT(Traces(), HasSubstr("Feature a result = 0x00000000\n"));

    Announce({{"b", "on"}});
    EXPECT_EQ(listener->changes, 1);
    EXPECT_FALSE(IsOn("a"));
    EXPECT_TRUE(IsOn("b"));
    // The announcement caused the second fetch; the two IsOn lookups added none.
    EXPECT_EQ(server->fetches, 2);
}

TEST_F(FeatureFlagsTest, KeepsTheOldFlagsAfterAFailedUpdate) {
    ServeFlags();
    Announce({{"a", "on"}});
    server->result = tuva::eOutOfMemory;
    // The fetch fails, so the empty table must not replace the snapshot that holds "a", and the
    // listener's count stays at 1 from the first announcement.
    Announce({});
    EXPECT_TRUE(IsOn("a"));
    EXPECT_EQ(listener->changes, 1);
    EXPECT_THAT(Traces(), HasSubstr("FeatureFlagsUpdated failed"));
}

TEST_F(FeatureFlagsTest, IgnoresOldFlagsFromASlowFetch) {
    ServeFlags();
    server->meanwhile = [&] { Announce({{"a", "on"}}); };
    EXPECT_TRUE(IsOn("a"));
    server->meanwhile = [&] { Announce({{"c", "on"}}); };
    // The outer update is for "b", but the hook announces "c" before that fetch ends. The outer
    // result is then the older one and must not overwrite "c".
    Announce({{"b", "on"}});
    EXPECT_TRUE(IsOn("c"));
}

TEST_F(FeatureFlagsTest, TreatsAllFlagsAsOffWithoutTheHost) {
    EXPECT_FALSE(IsFeatureFlagEnabled(nullptr, "a", tracer.get()));
    EXPECT_THAT(Traces(), HasSubstr("No IFeatureFlags logic, will treat a as disabled"));

    tuva::string8_t value;
    // The logic itself can still be obtained without the host; its queries fail, and
    // IsFeatureFlagEnabled turns that failure into false.
    EXPECT_TRUE(Failed(Get<IFeatureFlags>()->IsFeatureEnabled("a")));
    EXPECT_TRUE(Failed(Get<IFeatureFlags>()->GetFeatureValue("a", value)));
    EXPECT_FALSE(IsOn("a"));
    EXPECT_THAT(Traces(), HasSubstr("Failed to get feature flags"));
}

}  // namespace
}  // namespace bl::features
