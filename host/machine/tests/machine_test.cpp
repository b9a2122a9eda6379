#include "testing/product/product_test.h"
#include "winapi/machine/system.h"

namespace host {
namespace {

using MachineIdTest = ProductTest;

TEST_F(MachineIdTest, ChangesOnlyWithTheHardware) {
    Start();
    const std::string first = Run("machine");
    EXPECT_THAT(first, HasSubstr("{FFFF"));
    Restart();
    EXPECT_EQ(Run("machine"), first);
    Run("machine disk NEW-20481024");
    Restart();
    const std::string second = Run("machine");
    EXPECT_NE(second, first);

    Run("machine disk 0");
    machine.facts()->firmware.clear();
    Restart();
    EXPECT_EQ(Run("machine"), second);
    Run("upgrade");
    Restart();
    EXPECT_EQ(Run("machine"), second);
}

}  // namespace
}  // namespace host
