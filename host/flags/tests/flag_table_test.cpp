/*
 * Tests the flag table in a running host through its interface, through the console and across
 * restarts. Reading a flag after Restart() shows that it was stored and not just held in memory.
 * The tests also check that a snapshot keeps its values and that a failed save leaves no trace.
 */
#include "host/flags/flag_table.h"

#include "testing/product/product_test.h"

namespace host {
namespace {

struct FlagTableTest : ProductTest {
    std::string Ask(std::string_view name) {
        // Both start as true, so "off" and "missing" appear only if GetSwitch() writes its
        // outputs.
        bool value = true, present = true;
        EXPECT_EQ(Get<tuva::IHostFeatureFlags>()->GetSwitch(name, value, present), tuva::sOk);
        return value ? "on" : present ? "off" : "missing";
    }
};

TEST_F(FlagTableTest, KeepsFlagsAcrossRestarts) {
    Start();
    EXPECT_EQ(Ask("a"), "missing");
    // The second value of "a" has to win. "1280" is present but not on, and "A" stays missing
    // because names are case-sensitive.
    for (const auto& [name, value] : {std::pair("a", "0"), {"a", "1"}, {"b", "true"}, {"c", "1280"}})
        host().Get<FlagTable>().Set(name, value);
    Restart();
    EXPECT_EQ(Ask("a") + Ask("b") + Ask("c") + Ask("A"), "ononoffmissing");
}

TEST_F(FlagTableTest, ReturnsConsistentValuesThroughEveryFunction) {
    Start();
    const auto flags = Get<tuva::IHostFeatureFlags>();
    tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot> before;
    // An empty value still exists, so the snapshot later returns "" for it and not nullopt.
    host().Get<FlagTable>().Set("a", "");
    ASSERT_EQ(flags->GetSnapshot(before), tuva::sOk);
    host().Get<FlagTable>().Set("a", "true");

    std::optional<tuva::string8_t> value;
    EXPECT_EQ(flags->IsEnabled("a"), tuva::sOk);
    EXPECT_EQ(flags->GetStringSwitch("a", value), tuva::sOk);
    EXPECT_EQ(value, "true");
    EXPECT_EQ(flags->IsEnabled("b"), tuva::sFalse);
    EXPECT_EQ(flags->GetStringSwitch("b", value), tuva::sOk);
    EXPECT_EQ(value, std::nullopt);
    EXPECT_EQ(before->IsEnabled("a"), tuva::sFalse);
    EXPECT_EQ(before->GetValue("a"), "");
}

TEST_F(FlagTableTest, PassesChangesToTheModule) {
    Start();
    EXPECT_EQ(Run("flag"), "No flags are set.\n");
    EXPECT_EQ(Run("flag vesp.bl.WgMtuSize"), "vesp.bl.WgMtuSize is off and has no value.\n");
    Run("events on");
    const std::string answer = "vesp.bl.WgMtuSize has the value \"1280\".\n";
    const std::string said = Run("flag vesp.bl.WgMtuSize 1280");
    EXPECT_THAT(said, HasSubstr(answer));
    EXPECT_THAT(said, HasSubstr("Flags: changed."));
    // One line is the answer and one is the event, so the change is announced just once.
    EXPECT_EQ(std::ranges::count(said, '\n'), 2);
    // The value is the same as before, so no event line joins the answer.
    EXPECT_EQ(Run("flag vesp.bl.WgMtuSize 1280"), answer);
    Run("flag a 1");
    Restart();
    Run("upgrade");
    Restart();
    EXPECT_EQ(Run("flag vesp.bl.WgMtuSize"), answer);
    EXPECT_EQ(Run("flag"), "a is on, with the value \"1\".\n" + answer);
}

TEST_F(FlagTableTest, KeepsTheOldValueWhenSavingFails) {
    Start();
    machine.Fail("MoveFileExW", {.error = 112, .times = 2, .about = "00000001"});
    EXPECT_ANY_THROW(host().Get<FlagTable>().Set("a", "1"));
    // Checks the map in memory first. After the restart, the same question checks what was stored.
    EXPECT_EQ(Ask("a"), "missing");
    Restart();
    EXPECT_EQ(Ask("a"), "missing");
}

}  // namespace
}  // namespace host
