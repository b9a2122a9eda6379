// The program itself, as a process of its own.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>

namespace {

using testing::HasSubstr;

constexpr char kStopped[] = "The product has stopped, and nothing of it is left.\n";

class Program {
public:
    Program(const std::filesystem::path& machine, std::vector<std::string> arguments = {}) {
        const auto path = std::filesystem::canonical("/proc/self/exe").replace_filename("vesp_host");
        arguments.insert(arguments.begin(), {path, "--machine", machine});
        std::vector<char*> pointers(arguments.size() + 1);
        std::ranges::transform(arguments, pointers.begin(), [](std::string& text) { return text.data(); });

        EXPECT_EQ(pipe2(in_, O_CLOEXEC) | pipe2(out_, O_CLOEXEC), 0);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, in_[0], STDIN_FILENO);
        for (const int output : {STDOUT_FILENO, STDERR_FILENO})
            posix_spawn_file_actions_adddup2(&actions, out_[1], output);
        if (posix_spawn(&id_, path.c_str(), &actions, nullptr, pointers.data(), environ))
            throw std::runtime_error("no vesp_host");
        posix_spawn_file_actions_destroy(&actions);
        close(out_[1]);
    }
    ~Program() {
        for (const int end : {in_[0], in_[1], out_[0]}) close(end);
        if (id_) waitpid(id_, nullptr, 0);
    }

    // Returns when it has said the answer, or has ended.
    void Type(const std::string& lines, std::string_view answer) {
        EXPECT_EQ(write(in_[1], lines.data(), lines.size()), static_cast<ssize_t>(lines.size()));
        for (char c; !output.ends_with(answer) && read(out_[0], &c, 1) == 1;) output += c;
    }
    // Its exit code; -1 when a signal ended it.
    int End(int signal = 0) {
        kill(id_, signal);
        for (char c; read(out_[0], &c, 1) == 1;) output += c;
        int status;
        waitpid(std::exchange(id_, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::string output;

private:
    pid_t id_ = 0;
    int in_[2], out_[2];
};

struct ProgramTest : testing::Test {
    ~ProgramTest() override { std::filesystem::remove_all(machine); }
    const std::filesystem::path machine = testing::TempDir() + "vesp-machine-" + std::to_string(getpid());
};

TEST_F(ProgramTest, RunsItsArgumentsAndSaysWhetherTheyWorked) {
    Program first(machine, {"--trace", "700", "status", "stop"});
    EXPECT_EQ(first.End(), 0) << first.output;
    EXPECT_THAT(first.output, HasSubstr("State:    started\n"));
    EXPECT_THAT(first.output, testing::EndsWith(kStopped));
    std::string line;
    std::getline(std::ifstream(machine / "trace.txt"), line);
    EXPECT_THAT(line, testing::ContainsRegex("^20..-..-.. ..:..:..\\.... [357]00 "));

    EXPECT_EQ(Program(machine, {"dance", "status"}).End(), 1);
    EXPECT_EQ(Program(machine, {"--trace", "all"}).End(), 1);
}

TEST_F(ProgramTest, NoFileOfTheMachineHasAPassword) {
    Program program(machine, {"--trace", "800", "password set anna secret", "password check anna secret",
                              "user eve secret admin", "password admin eve secret",
                              "password admin anna secret", "password check Anna secret"});
    EXPECT_EQ(program.End(), 1);
    EXPECT_THAT(program.output, HasSubstr("Access denied"));
    std::string all;
    for (const auto& file : std::filesystem::recursive_directory_iterator(machine)) {
        if (!file.is_regular_file()) continue;
        std::ifstream in(file.path(), std::ios::binary);
        all.append(std::istreambuf_iterator<char>(in), {});
    }
    std::erase(all, '\0');  // UTF-16 too
    for (const char* there : {"passwordSalt", "HasPermission", ":eve"}) EXPECT_NE(all.find(there), all.npos);
    EXPECT_EQ(all.find("secret"), all.npos);
}

TEST_F(ProgramTest, HelpsWithoutAMachine) {
    Program program(machine, {"--help"});
    EXPECT_EQ(program.End(), 0);
    EXPECT_THAT(program.output,
                testing::ContainsRegex("^Usage: vesp_host .*\n  connect .*\n  RunMode=NUMBER "));
    EXPECT_FALSE(std::filesystem::exists(machine));
}

TEST_F(ProgramTest, StopsInOrderOnASignal) {
    for (const int signal : {SIGINT, SIGTERM}) {
        Program program(machine);
        program.Type("status\nsto", "Logics");
        EXPECT_EQ(program.End(signal), 0) << program.output;
        EXPECT_THAT(program.output, testing::EndsWith(kStopped));
    }
}

TEST_F(ProgramTest, EndsWhenTheUserLeavesTheProduct) {
    Program program(machine, {"exit", "status"});
    EXPECT_EQ(program.End(), 0);
    EXPECT_EQ(program.output, kStopped);
}

TEST_F(ProgramTest, HasItsMachineAloneAndLosesNothingWhenItIsKilled) {
    Program first(machine);
    first.Type("task Updater off\nlocale fr\n", "speaks fr");
    Program intruder(machine, {"status"});
    EXPECT_EQ(intruder.End(), 1);
    EXPECT_THAT(intruder.output, HasSubstr("already"));
    EXPECT_EQ(first.End(SIGKILL), -1);

    Program second(machine, {"locale", "tasks"});
    EXPECT_EQ(second.End(), 0) << second.output;
    EXPECT_THAT(second.output, testing::ContainsRegex("speaks fr.*Updater +is switched off"));
}

TEST_F(ProgramTest, TakesSettingsFromAFile) {
    std::filesystem::create_directories(machine);
    std::ofstream(machine / "host.ini") << "# mine\nDiagnosticMode=0x1\n%Localization%=de\n";
    Program good(machine, {"status"});
    EXPECT_EQ(good.End(), 0);
    EXPECT_THAT(good.output, HasSubstr("Language: de"));

    std::ofstream(machine / "host.ini") << "RunMode=fast\n";
    Program bad(machine, {"status"});
    EXPECT_EQ(bad.End(), 1);
    EXPECT_THAT(bad.output, HasSubstr("\"RunMode=fast\": this needs a number"));
}

}  // namespace
