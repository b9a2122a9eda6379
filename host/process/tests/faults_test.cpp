// Tests the whole product while Windows functions fail.
#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>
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

namespace fs = std::filesystem;

using FaultsTest = ProductTest;

// Starts and stops the service as the program does, and returns all output.
std::string Live(std::initializer_list<const char*> commands = {}) {
    std::string said;
    try {
        World world;
        Host host(Module::LoadBesideProgram(), AllPackages(), world, {{}, 0});
        const auto keep = [&](std::string_view line) { said.append(line).append("\n"); };
        Console console(host, keep, keep);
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

// Makes one call after the other fail, each in its own process and on its own copy of the disk, so that hangs
// and crashes affect only that case.
struct EachFaultTest : testing::Test {
    ~EachFaultTest() override { fs::remove_all(folder); }

    // Returns the last call of each function in `usually`. VESP_THOROUGH=1 selects all calls, which takes
    // long, and VESP_THOROUGH=NAME all calls of one function.
    static std::vector<Call> CallsToFail(const std::set<std::string>& usually) {
        auto before = winapi::CountCalls();
        Live();
        const char* const wish = std::getenv("VESP_THOROUGH");
        std::vector<Call> calls;
        for (const auto& [function, all] : winapi::CountCalls()) {
            // A thread that can't get its identity back ends the process instead of continuing as another
            // user. And an object of the module that Windows doesn't release prevents unloading.
            if (function == "ImpersonateLoggedOnUser" || function == "IConnectionPoint::Unadvise") continue;
            for (int number = 1, count = all - before[function]; number <= count; ++number)
                if (wish ? wish == function || wish == std::string("1")
                         : usually.contains(function) && number == count)
                    calls.push_back({function, number});
        }
        return calls;
    }

    // After each failure, `look` must still return `expected`.
    void FailEach(const std::vector<Call>& calls, const std::function<std::string()>& look,
                  const std::string& expected) {
        std::map<pid_t, Call> running;
        std::vector<std::string> failed;  // reported at the end, because child processes inherit failures
        const auto awaitOne = [&] {
            int status;
            const auto ended = running.extract(wait(&status));
            if (!ended || status == 0) return;
            const bool hangs = WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM;
            failed.push_back(ended.mapped().function + " " + std::to_string(ended.mapped().number) +
                             (hangs ? " hangs" : ""));
        };
        for (const Call& call : calls) {
            if (running.size() == kAtOnce) awaitOne();
            const pid_t child = fork();
            ASSERT_NE(child, -1);
            if (child != 0) {
                running.emplace(child, call);
                continue;
            }
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            alarm(kPatience);
            LiveWithFailing(call, look, expected);
            std::cout << std::flush;
            _exit(HasFailure());
        }
        while (!running.empty()) awaitOne();
        EXPECT_THAT(failed, testing::IsEmpty());
    }

    void LiveWithFailing(const Call& call, const std::function<std::string()>& look,
                         const std::string& expected) {
        const fs::path own = folder / (call.function + std::to_string(call.number));
        fs::copy(disk, own, fs::copy_options::recursive);
        {
            winapi::Machine machine({.root = own});
            machine.Fail(call.function, {.error = kDenied, .call = call.number});
            const std::string said = Live();
            std::cout << call.function << " " << call.number << ": " << said << std::endl;
            EXPECT_THAT(said, Not(ContainsRegex("\\.cpp|\\.h\\b|Call stack|left objects|damaged|missing")));
            winapi::ForgetFaults();
            // After a failed CloseHandle, the file stays open until the process ends.
            if (call.function != "CloseHandle") EXPECT_EQ(look(), expected);
        }
        fs::remove_all(own);
    }

    static constexpr std::size_t kAtOnce = 4;
    static constexpr unsigned kPatience = 240;  // seconds, on a busy computer
    const fs::path folder = testing::TempDir() + "vesp-faults-" + std::to_string(getpid());
    const fs::path disk = folder / "disk";
};

TEST_F(EachFaultTest, ReportsFailuresPlainlyAndKeepsStoredData) {
    const auto look = [] { return Live({"locale", "shortcuts", "tasks", "eula", "machine"}); };
    std::optional<winapi::Machine> machine(winapi::MachineOptions{.root = disk});
    Live({"locale de", "task Updater off", "eula revoke"});
    const std::string stored = look();
    ASSERT_THAT(stored, ContainsRegex("language is de.*Updater +turned off.*isn.t accepted"));
    const std::vector<Call> calls = CallsToFail({"ReadFile", "SetEvent", "WaitForSingleObjectEx"});
    machine.reset();
    FailEach(calls, look, stored);
}

TEST_F(EachFaultTest, StartsCompletelyAfterAFailedFirstStart) {
    const auto look = [] { return Live({"ui", "locale", "shortcuts", "eula"}); };
    std::optional<winapi::Machine> machine(std::in_place);
    const std::vector<Call> calls = CallsToFail({"MoveFileExW"});
    const std::string whole = look();
    machine.reset();
    fs::create_directories(disk);
    FailEach(calls, look, whole);
}

TEST_F(FaultsTest, StopsAUserInterfaceThatIsJustStarting) {
    Start();
    std::binary_semaphore connects{0};
    machine.Before("QueryFullProcessImageNameW", [&] { connects.release(); });
    machine.processes().End(LastLaunchForUser(machine).id, 1);
    connects.acquire();
    EXPECT_NO_THROW(console().Stop());
    EXPECT_FALSE(console().ui.IsRunning());
}

TEST_F(FaultsTest, ReportsAVariableThatCantBeRead) {
    machine.Fail("RegQueryValueExW", {.error = kDenied, .about = "GuiController"});
    EXPECT_EQ(Live(), "the product's variables can't be read: Access denied\n");
}

TEST_F(FaultsTest, KeepsProfilesThatTemporarilyCantBeRead) {
    Live({"task Updater off"});
    machine.Fail("CreateFileW", {.error = kInUse, .about = "profiles.dat"});
    EXPECT_THAT(Live(), testing::EndsWith("\\profiles.dat can't be read: Sharing violation\n"));
    EXPECT_THAT(Live({"tasks"}), ContainsRegex("Updater +turned off"));
}

TEST_F(FaultsTest, KeepsDamagedProfilesAndReportsThemOnce) {
    Live();
    const std::u16string file = PathIn(kDataFolder, u"profiles.dat");
    std::string bytes = machine.files().Read(file);
    bytes[bytes.size() / 2] ^= 1;
    machine.files().Write(file, bytes);
    EXPECT_THAT(Live(), testing::MatchesRegex("Stored data was damaged[^\n]*profiles.dat.damaged.\n"));
    EXPECT_EQ(machine.files().Read(file + u".damaged"), bytes);
    EXPECT_EQ(Live(), "");
}

TEST_F(FaultsTest, LosesOnlyTheSettingsOfAnUnknownRecord) {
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

    EXPECT_THAT(Live({"tasks"}), ContainsRegex("^Stored data was damaged: parts of it are lost.*Updater +"
                                               "turned off.*RollbackUpdate +turned off"));
    EXPECT_TRUE(machine.files().Exists(file + u".damaged"));
    EXPECT_EQ(Live(), "");
}

TEST_F(FaultsTest, KeepsATasksStateWhenStoringFails) {
    Start();
    Run("task Updater off");
    machine.Fail("WriteFile", {.error = kDiskFull, .about = "profiles.dat"});
    EXPECT_EQ(Run("task Updater on"), "task: Out of space\n");
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +turned off"));
    Restart();
    EXPECT_THAT(Run("tasks"), ContainsRegex("Updater +turned off"));
}

TEST_F(FaultsTest, ReportsFailedFlushesThatComponentsOnlyTrace) {
    Start();
    machine.Fail("WriteFile", {.error = kDiskFull, .about = "Storage"});
    EXPECT_THAT(Run("eula revoke"), HasSubstr("A change couldn't be saved: Out of space.\n"));
}

TEST_F(FaultsTest, ReportsChangesThatCantBeStoredDuringTheStop) {
    Start();
    ASSERT_EQ(host().storage->SetValue("Unflushed", 1), tuva::sOk);
    machine.Fail("WriteFile", {.error = kDiskFull, .times = 100});
    EXPECT_FALSE(console().Run("stop"));
    EXPECT_EQ(Settle(), "stop: the last changes can't be saved: Out of space\n");
}

TEST_F(FaultsTest, ReportsCommandFailuresInOneLine) {
    Start();
    machine.Fail("FindFirstFileExW", {.error = kDenied});
    machine.Fail("FindFirstFileW", {.error = kDenied});
    EXPECT_EQ(Run("shortcuts"), "shortcuts: the Start menu can't be read: Access denied\n");
    winapi::ForgetFaults();
    Stop();
    machine.files().Write(PathIn(kDataFolder, u"vpn.json"), "{");
    EXPECT_THAT(Live({"connect", "hosts", "ui on", "tasks", "shell info", "client qmx.com", "eula accept"}),
                testing::MatchesRegex("The product didn't start: [^\n]*vpn.json can't be read[^\n]*\n"
                                      "connect: the product isn't running\n"
                                      "hosts: the product isn't running\n"
                                      "ui: the product isn't running\n"
                                      "tasks: the product isn't running\n"
                                      "shell: the product isn't running\n"
                                      "client: the product isn't running\n"
                                      "The license agreement is accepted.\n"));
}

}  // namespace
}  // namespace host
