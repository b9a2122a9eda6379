// The whole product while Windows fails it.
#include "host/process/installation.h"
#include "host/process/require.h"
#include "testing/product/product_test.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using testing::ContainsRegex;
using testing::Not;

constexpr winapi::DWORD kDenied = 5, kInUse = 32, kDiskFull = 112;

struct FaultsTest : ProductTest {
    // One life of the service as the program leads it; answers all that was said.
    std::string Live(std::initializer_list<const char*> commands = {}) {
        std::string said;
        try {
            Host host(Module::LoadBesideProgram(), packages, world, {{}, 0});
            Console console(host, [&](std::string_view line) { said.append(line).append("\n"); });
            console.Start();
            for (const char* command : commands) {
                host.Settle(std::chrono::seconds(30));
                console.Run(command);
            }
            host.Settle(std::chrono::seconds(1));
            console.Stop();
        } catch (const std::exception& error) {
            said += PlainWords(error) + "\n";
        }
        return said;
    }
    std::string Stored() { return Live({"locale", "shortcuts", "tasks", "eula", "machine"}); }
};

// All calls of a start and a stop take minutes. VESP_EVERY_CALL=1 asks for that, or =NAME for one function.
struct EachFaultTest : FaultsTest, testing::WithParamInterface<int> {
    static constexpr int kShares = 4;

    static std::set<int> CallsToFail(const std::string& function, int count) {
        const char* const wish = std::getenv("VESP_EVERY_CALL");
        if (count == 0) return {};
        if (!wish) return {1, count};
        std::set<int> calls;
        for (int call = 1; call <= count && (wish == function || wish == std::string("1")); ++call)
            calls.insert(call);
        return calls;
    }
};

TEST_P(EachFaultTest, StartAndStopEndInPlainWordsAndLoseNothing) {
    Live({"locale de", "task Updater off", "eula revoke"});
    const std::string stored = Stored();
    ASSERT_THAT(stored, ContainsRegex("speaks de.*Updater +is switched off.*not accepted"));
    auto before = winapi::CountCalls();
    Live();

    int turn = 0;
    for (const auto& [function, calls] : winapi::CountCalls()) {
        if (turn++ % kShares != GetParam()) continue;
        for (const int call : CallsToFail(function, calls - before[function])) {
            std::cout << function << " " << call << std::endl;  // names the one that hangs
            machine.Fail(function, {.error = kDenied, .call = call});
            EXPECT_THAT(Live(), Not(ContainsRegex("\\.cpp|\\.h\\b|Call stack|are left")));
            winapi::ForgetFaults();
            ASSERT_EQ(Stored(), stored);
        }
    }
}
INSTANTIATE_TEST_SUITE_P(, EachFaultTest, testing::Range(0, EachFaultTest::kShares));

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

TEST_F(FaultsTest, ATaskThatCantBeSwitchedStaysAsItWas) {
    Start();
    Run("task Updater off");
    machine.Fail("WriteFile", {.error = kDiskFull, .about = "profiles.dat"});
    EXPECT_EQ(Run("task Updater on"), "task: Out of space\n");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +is switched off"));
    Restart();
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +is switched off"));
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
    EXPECT_THAT(Live(), testing::MatchesRegex("The product did not start: [^\n]*vpn.json can't be read[^\n]*\n"));
}

}  // namespace
}  // namespace host
