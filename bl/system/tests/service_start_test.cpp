/*
 * Checks that StartService uses the service manager in a normal boot, and in safe mode launches
 * the product's own service as a process instead. Other services still go through the service
 * manager in both cases.
 */
#include "bl/system/service_start.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/services.h"
#include "winapi/machine/system.h"

namespace product_platform {
namespace {

TEST(ServiceStartTest, StartsTheProductAsAProcessInSafeMode) {
    winapi::Machine machine;
    machine.services().Add({.name = u"qmx"});
    machine.services().Add({.name = u"other"});
    EXPECT_TRUE(StartService(nullptr, u"qmx"));
    EXPECT_EQ(machine.services().StateOf(u"qmx"), winapi::SERVICE_RUNNING);

    // Windows reports a nonzero value here in safe mode.
    machine.facts()->metrics[winapi::SM_CLEANBOOT] = 1;
    const tuva::string16_t arguments[] = {u"-x", u"a b"};
    EXPECT_FALSE(StartService(nullptr, u"qmx", arguments));  // the program is missing
    machine.processes().AddProgram(u"C:\\Program Files\\Product\\qmx.exe", [](const auto&) { return 0; });
    EXPECT_TRUE(StartService(nullptr, u"qmx", arguments));
    // The launch adds -bl before the caller's arguments and quotes parts with spaces, so "a b"
    // stays one argument.
    EXPECT_EQ(machine.processes().Launches().back().commandLine,
              u"\"C:\\Program Files\\Product\\qmx.exe\" -bl -x \"a b\"");
    EXPECT_TRUE(StartService(nullptr, u"other"));
    EXPECT_EQ(machine.services().StateOf(u"other"), winapi::SERVICE_RUNNING);
    EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
}

}  // namespace
}  // namespace product_platform
