#include "host/flags/flag_table.h"

#include "testing/product/product_test.h"

namespace host {
namespace {

struct FlagTableTest : ProductTest {
    std::string Ask(std::string_view name) {
        bool value = true, present = true;
        EXPECT_EQ(Get<tuva::IHostFeatureFlags>()->GetSwitch(name, value, present), tuva::sOk);
        return value ? "on" : present ? "off" : "missing";
    }
};

TEST_F(FlagTableTest, IsKeptOnTheMachine) {
    Start();
    EXPECT_EQ(Ask("a"), "missing");
    for (const auto& [name, value] : {std::pair("a", "0"), {"a", "1"}, {"b", "true"}, {"c", "1280"}})
        host().Get<FlagTable>().Set(name, value);
    Restart();
    EXPECT_EQ(Ask("a") + Ask("b") + Ask("c") + Ask("A"), "ononoffmissing");
}

TEST_F(FlagTableTest, AChangeThatFailedHasNotHappened) {
    Start();
    machine.Fail("MoveFileExW", {.error = 112, .times = 2, .about = "00000001"});
    EXPECT_ANY_THROW(host().Get<FlagTable>().Set("a", "1"));
    EXPECT_EQ(Ask("a"), "missing");
    Restart();
    EXPECT_EQ(Ask("a"), "missing");
}

}  // namespace
}  // namespace host
