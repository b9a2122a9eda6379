#include "tuva/windows/process.h"

#include "testing/machine_fixture.h"
#include "tuva/windows/environment_block.h"
#include "tuva/windows/system.h"
#include "tuva/windows/windows_error.h"
#include "winapi/base.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"
#include "winapi/machine/registry.h"
#include "winapi/sessions.h"

namespace tuva::windows {
namespace {

using namespace std::chrono_literals;

using ProcessTest = MachineFixture;

TEST_F(ProcessTest, FindsProcessesByProgram) {
    const std::u16string program = u"C:\\Tools\\" + std::u16string(600, u'x') + u".exe";
    const std::uint32_t first = machine.processes().Add({.path = program, .session = 1});
    const std::uint32_t second = machine.processes().Add({.path = program});
    const std::u16string spelled = u"\\\\?\\c:/tools/" + std::u16string(600, u'X') + u".EXE";
    EXPECT_EQ(ListProcessesByImagePath(spelled), (std::vector<std::uint32_t>{first, second}));
    Handle process;
    EXPECT_EQ(FindProcessByImagePath(spelled, process), sOk);
    EXPECT_EQ(FindProcessByImagePath(u"C:\\other.exe", process), eNotFound);

    // Processes that can't be opened are skipped.
    machine.Fail("OpenProcess", {.error = winapi::ERROR_ACCESS_DENIED, .about = std::to_string(first)});
    EXPECT_EQ(ListProcessesByImagePath(spelled), std::vector<std::uint32_t>{second});

    std::uint32_t session = 0;
    EXPECT_EQ(GetSessionIdByPid(first, session), sOk);
    EXPECT_EQ(session, 1);
    EXPECT_EQ(GetSessionIdByPid(1, session), eInvalidArgument);
    EXPECT_EQ(session, 0xFFFFFFFF);
    machine.clock().Advance(1h);
    DateTime created;
    EXPECT_EQ(QueryProcessCreationTime(second, created), sOk);
    EXPECT_EQ(created.ticks() + 3600 * DateTime::kPerSecond, machine.clock().Now());
}

TEST_F(ProcessTest, FindsTheProgramOnOlderSystems) {
    machine.modules().RemoveExport(u"kernel32.dll", "QueryFullProcessImageNameW");
    machine.facts().SetVersion(5, 1, 2600);
    const std::u16string program = u"C:\\" + std::u16string(300, u'x');
    string16_t path;
    EXPECT_EQ(GetProcessImagePath(machine.processes().Add({.path = program}), path), sOk);
    EXPECT_EQ(path, string16_t(program));
}

TEST_F(ProcessTest, EnablesPrivileges) {
    EXPECT_EQ(EnableProcessPrivilege(u"SeDebugPrivilege"), sOk);
    machine.accounts().TakeFromService(u"SeDebugPrivilege");
    EXPECT_EQ(EnableProcessPrivilege(u"SeDebugPrivilege"), sOk);
    EXPECT_EQ(EnableProcessPrivilege(u"SeNonsense"), ResultCodeFromSystemError(1313));
}

TEST_F(ProcessTest, ChangesVariablesOfAUsersEnvironment) {
    const std::string user = machine.accounts().Find(u"User")->sid;
    const std::u16string key = u"HKU\\" + std::u16string(user.begin(), user.end());
    machine.registry().SetText(key + u"\\Environment", u"Odd", u"a=b");
    Handle token;
    ASSERT_TRUE(winapi::WTSQueryUserToken(1, token.Put()));
    EnvironmentBlock environment(token.get());
    const string16_t before = environment.Build();
    EXPECT_NE(before.find(u"Odd=a=b\0"), before.npos);
    environment.Set(u"path", u"D:\\");
    environment.Set(u"TEMP", u"");
    environment.Set(u"New", u"1");
    const string16_t after = environment.Build();
    EXPECT_NE(after.find(std::u16string_view(u"\0PATH=D:\\\0", 10)), after.npos);
    EXPECT_EQ(after.find(u"TEMP="), after.npos);
    EXPECT_TRUE(after.ends_with(std::u16string_view(u"\0New=1\0\0", 8)));

    machine.Fail("CreateEnvironmentBlock", {.error = winapi::ERROR_ACCESS_DENIED});
    EXPECT_THROW(EnvironmentBlock(token.get()), windows_helpers::WindowsErrorException);
}

TEST(UptimeTest, WrapsOnlyOnOlderSystems) {
    constexpr std::uint64_t kPerMillisecond = 10'000;
    for (const bool old : {false, true}) {
        winapi::Machine machine;
        if (old) machine.modules().RemoveExport(u"kernel32.dll", "GetTickCount64");
        machine.clock().Advance(24h * 60);
        const std::uint64_t uptime = std::chrono::milliseconds(24h * 60 + 1h).count();
        EXPECT_EQ(GetTickCount64(), (old ? uptime & 0xFFFFFFFF : uptime) * kPerMillisecond);
    }
}

}  // namespace
}  // namespace tuva::windows
