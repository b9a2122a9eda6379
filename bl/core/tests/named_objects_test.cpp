/*
 * Checks named events against a simulated machine: how they are created and shared, who may open
 * them and how their names are built. Each test has its own machine, so events and injected
 * failures don't carry over to the next.
 */
#include "bl/core/named_objects.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/security.h"
#include "winapi/machine/system.h"

namespace product_platform {
namespace {

using tuva::windows::Event;

class NamedObjectsTest : public testing::Test {
protected:
    winapi::Machine machine;
};

TEST_F(NamedObjectsTest, SharesAnEventByName) {
    Event mine, theirs;
    EXPECT_EQ(CreateNamedEvent(mine, u"Sync"), tuva::sOk);
    EXPECT_EQ(CreateNamedEvent(theirs, u"Sync"), tuva::sFalse);
    EXPECT_EQ(theirs.Set(), tuva::sOk);
    // Waiting uses up the signal, so the second wait, through the other handle, finds the event
    // unset.
    EXPECT_EQ(mine.Wait(0), tuva::sOk);
    EXPECT_EQ(theirs.Wait(0), tuva::sFalse);
    EXPECT_EQ(CreateNamedEvent(mine, {}), tuva::eInvalidArgument);
}

TEST_F(NamedObjectsTest, GrantsEveryUserAccessToTheEvent) {
    Event event;
    // Ends the test on failure, since front() below needs at least one open handle.
    ASSERT_EQ(CreateNamedEvent(event, u"Sync"), tuva::sOk);
    const std::string handle = machine.OpenHandles().front();  // "Event NAME, opened by CreateEventW"
    // Skips the six characters of "Event " and stops before the comma.
    const std::u16string name(handle.begin() + 6, handle.begin() + handle.find(','));
    const auto security = machine.SecurityOf(name);
    EXPECT_EQ(security.entries,
              (std::vector<winapi::AccessEntry>{{.mask = 0x1F0003, .sid = winapi::kEveryone}}));
    EXPECT_EQ(security.label, "S-1-16-4096");
}

TEST_F(NamedObjectsTest, OpensAnEventOnlyForWaitingWhenAccessIsLimited) {
    const tuva::string16_t name = BuildObjectName(u"Sync", u"salt");
    const tuva::windows::Handle theirs(
        winapi::CreateEventW(nullptr, winapi::TRUE, winapi::TRUE, name.c_str()));
    Event event;
    machine.Fail("CreateEventW", {.error = winapi::ERROR_ACCESS_DENIED, .times = 2});
    machine.Fail("OpenEventW", {.error = winapi::ERROR_FILE_NOT_FOUND});
    // Two denied creations and one failed open mean that both ways are tried twice: denied, not
    // found, denied, opened. sFalse tells that the event already existed.
    EXPECT_EQ(CreateOrOpenEvent(nullptr, true, u"Sync", u"salt", event), tuva::sFalse);
    // The event was created set and with manual reset, so the wait succeeds at once. The handle
    // was opened only for waiting, so Reset is refused.
    EXPECT_EQ(event.Wait(0), tuva::sOk);
    EXPECT_EQ(event.Reset(), tuva::eAccessDenied);
}

TEST_F(NamedObjectsTest, BuildsDifferentNamesOnEachComputer) {
    const auto name = BuildObjectName(u"Sync", u"salt");
    EXPECT_EQ(name, BuildObjectName(u"Sync", u"salt"));
    machine.facts()->computerName = u"OTHER";
    EXPECT_NE(name, BuildObjectName(u"Sync", u"salt"));
    EXPECT_EQ(GetObjectNamePrefix(NameScope::GlobalPerSession, 2), u"Global\\2-");
}

TEST_F(NamedObjectsTest, DetectsAPendingRebootByTheInstallersEvent) {
    EXPECT_FALSE(IsInstallRebootPending());
    const tuva::windows::Handle event(
        winapi::CreateEventW(nullptr, winapi::TRUE, winapi::FALSE, u"Global\\NorvaneInstallRebootEvent"));
    // The event was created unset, so its existence alone counts, not its state.
    EXPECT_TRUE(IsInstallRebootPending());
    machine.modules().RemoveExport(u"ntdll.dll", "NtOpenEvent");
    // Without the system function the question can't be answered, which gives an exception and not
    // false.
    EXPECT_THROW(IsInstallRebootPending(), tuva::CheckResultFailedException);
}

}  // namespace
}  // namespace product_platform
