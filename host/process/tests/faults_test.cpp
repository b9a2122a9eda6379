// The whole product while Windows fails it.
#include <semaphore>

#include "host/framework/store.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "ostrel/records/updater.h"
#include "ostrel/registry.h"
#include "testing/product/launches.h"
#include "testing/product/product_test.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/files.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using testing::ContainsRegex;
using testing::Not;

constexpr winapi::DWORD kDenied = 5, kInUse = 32, kDiskFull = 112;

using FaultsTest = ProductTest;

// One life of the service as the program leads it; answers all that was said.
std::string Live(std::initializer_list<const char*> commands = {}) {
    std::string said;
    try {
        World world;
        Host host(Module::LoadBesideProgram(), AllPackages(), world, {{}, 0});
        Console console(host, [&](std::string_view line) { said.append(line).append("\n"); });
        console.Start();
        for (const char* command : commands) {
            host.Settle(std::chrono::seconds(30));
            console.Run(command);
        }
        host.Settle(std::chrono::seconds(30));
        console.Stop();
    } catch (const std::exception& error) {
        said += PlainWords(error) + "\n";
    }
    return said;
}

struct Call {
    std::string function;
    int number;
};

// Those of one life. To fail them all takes minutes: VESP_THOROUGH=1 asks for that, and VESP_THOROUGH=NAME
// for all of one function.
std::vector<Call> CallsToFail(const std::set<std::string>& usually) {
    auto before = winapi::CountCalls();
    Live();
    const char* const wish = std::getenv("VESP_THOROUGH");
    std::vector<Call> calls;
    for (const auto& [function, all] : winapi::CountCalls()) {
        // A thread that can't get its identity back ends the process, rather than go on as somebody else.
        if (function == "ImpersonateLoggedOnUser") continue;
        for (int number = 1, count = all - before[function]; number <= count; ++number)
            if (wish ? wish == function || wish == std::string("1")
                     : usually.contains(function) && number == count)
                calls.push_back({function, number});
    }
    // A file that stays open can't be written any more, which would hide what the others destroy.
    std::ranges::stable_partition(calls, [](const Call& call) { return call.function != "CloseHandle"; });
    return calls;
}

void LiveWithFailing(const Call& call) {
    winapi::Machine::Current().Fail(call.function, {.error = kDenied, .call = call.number});
    std::cout << call.function << " " << call.number << ": " << std::flush;  // names the one that hangs
    const std::string said = Live();
    std::cout << said << std::endl;
    EXPECT_THAT(said, Not(ContainsRegex("\\.cpp|\\.h\\b|Call stack|are left|damaged")));
    winapi::ForgetFaults();
}

TEST_F(FaultsTest, WithOneCallFailingStartAndStopEndInPlainWordsAndLoseNothing) {
    const auto look = [] { return Live({"locale", "shortcuts", "tasks", "eula", "machine"}); };
    Live({"locale de", "task Updater off", "eula revoke"});
    const std::string stored = look();
    ASSERT_THAT(stored, ContainsRegex("speaks de.*Updater +is switched off.*not accepted"));
    for (const Call& call : CallsToFail({"ReadFile", "SetEvent", "WaitForSingleObjectEx"})) {
        LiveWithFailing(call);
        ASSERT_EQ(look(), stored);
    }
}

TEST(FirstStartTest, WithOneCallFailingTheNextOneIsWhole) {
    const auto look = [] { return Live({"ui", "locale", "shortcuts", "eula"}); };
    std::optional<winapi::Machine> machine(std::in_place);
    const std::vector<Call> calls = CallsToFail({"MoveFileExW"});
    const std::string whole = look();
    for (const Call& call : calls) {
        machine.emplace();
        LiveWithFailing(call);
        // Only the end of the process would close that file.
        if (call.function != "CloseHandle") EXPECT_EQ(look(), whole);
    }
}

TEST_F(FaultsTest, AUserInterfaceThatTheProductIsJustStartingEndsWithIt) {
    Start();
    std::binary_semaphore connects{0};
    machine.Before("QueryFullProcessImageNameW", [&] { connects.release(); });
    machine.processes().End(LastLaunchForUser(machine).id, 1);
    connects.acquire();
    EXPECT_NO_THROW(console().Stop());
    EXPECT_FALSE(console().ui.IsRunning());
}

TEST_F(FaultsTest, AVariableThatCantBeReadIsNotMissing) {
    machine.Fail("RegQueryValueExW", {.error = kDenied, .about = "GuiController"});
    EXPECT_EQ(Live(), "the product's variables can't be read: Access denied\n");
}

TEST_F(FaultsTest, ProfilesThatCantBeReadNowStay) {
    Live({"task Updater off"});
    machine.Fail("CreateFileW", {.error = kInUse, .about = "profiles.dat"});
    EXPECT_THAT(Live(), testing::EndsWith("\\profiles.dat can't be read: Sharing violation\n"));
    EXPECT_THAT(Live({"tasks"}), ContainsRegex("Updater +is switched off"));
}

TEST_F(FaultsTest, DamagedProfilesAreKeptAndSaidOnce) {
    Live();
    const std::u16string file = PathIn(kDataFolder, u"profiles.dat");
    std::string bytes = machine.files().Read(file);
    bytes[bytes.size() / 2] ^= 1;
    machine.files().Write(file, bytes);
    EXPECT_THAT(Live(), testing::MatchesRegex("Stored data was damaged[^\n]*profiles.dat.damaged.\n"));
    EXPECT_EQ(machine.files().Read(file + u".damaged"), bytes);
    EXPECT_EQ(Live(), "");
}

TEST_F(FaultsTest, AnUnknownRecordCostsOnlyItsOwnSettings) {
    Live({"task Updater off", "task RollbackUpdate off"});
    const tuva::string16_t file(PathIn(kDataFolder, u"profiles.dat"));
    ost::RegistryKey root;
    Require(LoadStore(file, [&](std::string_view content) {
        return Succeeded(OpenRegistry(ost::Blob(content.begin(), content.end()), root));
    }));
    for (ost::RegistryValue& value : root.Find(u"Product\\profiles\\Updater\\settings")->values)
        if (value.Number() == static_cast<std::uint32_t>(ost::UpdaterTaskSettings::kTypeId))
            value.data[0] ^= 1;
    ost::Blob bytes;
    ASSERT_EQ(SaveRegistry(root, bytes), ost::sOk);
    Require(SaveStore(file, std::string(bytes.begin(), bytes.end())));

    EXPECT_THAT(Live({"tasks"}), ContainsRegex("^Stored data was damaged, and parts of it are lost.*"
                                               "Updater +is switched off.*RollbackUpdate +is switched off"));
    EXPECT_TRUE(machine.files().Exists(file + u".damaged"));
    EXPECT_EQ(Live(), "");
}

TEST_F(FaultsTest, ATaskThatCantBeSwitchedStaysAsItWas) {
    Start();
    Run("task Updater off");
    machine.Fail("WriteFile", {.error = kDiskFull, .about = "profiles.dat"});
    EXPECT_EQ(Run("task Updater on"), "task: Out of space\n");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +is switched off"));
    Restart();
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +is switched off"));
}

TEST_F(FaultsTest, AFailedFlushIsSaidThoughItsComponentOnlyTracesIt) {
    Start();
    machine.Fail("WriteFile", {.error = kDiskFull, .about = "Storage"});
    EXPECT_THAT(Run("eula revoke"), HasSubstr("A change could not be stored: Out of space.\n"));
}

TEST_F(FaultsTest, AStopThatCantStoreSaysSo) {
    Start();
    ASSERT_EQ(host().storage->SetValue("Unflushed", 1), tuva::sOk);
    machine.Fail("WriteFile", {.error = kDiskFull, .times = 100});
    EXPECT_FALSE(console().Run("stop"));
    EXPECT_EQ(Settle(), "stop: the last changes can't be stored: Out of space\n");
}

TEST_F(FaultsTest, FailuresOfCommandsAreOneLine) {
    Start();
    machine.Fail("FindFirstFileExW", {.error = kDenied});
    machine.Fail("FindFirstFileW", {.error = kDenied});
    EXPECT_EQ(Run("shortcuts"), "shortcuts: the Start menu can't be read: Access denied\n");
    winapi::ForgetFaults();
    Stop();
    machine.files().Write(PathIn(kDataFolder, u"vpn.json"), "{");
    EXPECT_THAT(Live(),
                testing::MatchesRegex("The product did not start: [^\n]*vpn.json can't be read[^\n]*\n"));
}

}  // namespace
}  // namespace host
