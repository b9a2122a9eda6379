// The whole product while Windows fails it.
#include "host/framework/store.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "ostrel/records/updater.h"
#include "ostrel/registry.h"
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
            host.Settle(std::chrono::seconds(30));
            console.Stop();
        } catch (const std::exception& error) {
            said += PlainWords(error) + "\n";
        }
        return said;
    }
    std::string Stored() { return Live({"locale", "shortcuts", "tasks", "eula", "machine"}); }
};

// To fail every call takes minutes: VESP_THOROUGH=1 asks for that, and VESP_THOROUGH=NAME for one function.
std::set<int> CallsToFail(const std::string& function, int count) {
    // A thread that can't get its identity back ends the process, rather than go on as somebody else.
    if (count == 0 || function == "ImpersonateLoggedOnUser") return {};
    std::set<int> calls;
    if (const char* const wish = std::getenv("VESP_THOROUGH")) {
        for (int call = 1; call <= count && (wish == function || wish == std::string("1")); ++call)
            calls.insert(call);
    } else if (function == "ReadFile" || function == "SetEvent" || function == "WaitForSingleObjectEx") {
        calls = {1, count};
    }
    return calls;
}

TEST_F(FaultsTest, WithOneCallFailingStartAndStopEndInPlainWordsAndLoseNothing) {
    Live({"locale de", "task Updater off", "eula revoke"});
    const std::string stored = Stored();
    ASSERT_THAT(stored, ContainsRegex("speaks de.*Updater +is switched off.*not accepted"));
    auto before = winapi::CountCalls();
    Live();

    for (const auto& [function, all] : winapi::CountCalls()) {
        const std::set<int> calls = CallsToFail(function, all - before[function]);
        for (const int call : calls) {
            machine.Fail(function, {.error = kDenied, .call = call});
            std::cout << function << " " << call << ": " << std::flush;  // names the one that hangs
            const std::string said = Live();
            std::cout << said << std::endl;
            EXPECT_THAT(said, Not(ContainsRegex("\\.cpp|\\.h\\b|Call stack|are left|damaged")));
            winapi::ForgetFaults();
        }
        if (!calls.empty()) ASSERT_EQ(Stored(), stored);
    }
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
