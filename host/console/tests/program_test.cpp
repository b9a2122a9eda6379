/*
 * Runs the console program as a process of its own on a machine kept in a folder, and judges it by
 * exit code, output and the files it leaves. Type sends input and then waits for a given text,
 * which keeps program and test in step. End waits for the exit, after sending a signal if it gets
 * one, and returns the code. Programs that a test starts on the same folder find what the earlier
 * ones saved, so their order matters.
 */
#include "program.h"

#include <fstream>
#include <thread>

namespace host {
namespace {

using testing::HasSubstr;

constexpr char kStopped[] = "The product has stopped and left nothing behind.\n";

TEST_F(ProgramTest, RunsItsArgumentsAndReturnsWhetherTheySucceeded) {
    Program first(machine, {"--trace", "700", "status", "stop"});
    EXPECT_EQ(first.End(), 0) << first.output;
    EXPECT_THAT(first.output, HasSubstr("State:    started\n"));
    EXPECT_THAT(first.output, testing::EndsWith(kStopped));
    std::string line;
    std::getline(std::ifstream(machine / "trace.txt"), line);
    EXPECT_THAT(line, testing::ContainsRegex("^20..-..-.. ..:..:..\\.... [357]00 "));

    // A failure isn't forgotten when a later command succeeds: "dance" is unknown and "status"
    // works, yet the result is 1.
    EXPECT_EQ(Program(machine, {"dance", "status"}).End(), 1);
    EXPECT_EQ(Program(machine, {"--trace", "all"}).End(), 1);
}

TEST_F(ProgramTest, WritesNoPasswordToTheMachinesFiles) {
    Program program(machine, {"--trace", "800", "password set anna secret", "password check anna secret",
                              "user eve secret admin", "password admin eve secret"});
    EXPECT_EQ(program.End(), 0);
    std::string all;
    for (const auto& file : std::filesystem::recursive_directory_iterator(machine)) {
        if (!file.is_regular_file()) continue;
        std::ifstream in(file.path(), std::ios::binary);
        all.append(std::istreambuf_iterator<char>(in), {});
    }
    std::erase(all, '\0');  // finds UTF-16 text, too
    // Shows that the files do hold text from these commands; otherwise the search for the password
    // would pass on empty files, too.
    for (const char* there : {"passwordSalt", "HasPermission", ":eve"}) EXPECT_NE(all.find(there), all.npos);
    EXPECT_EQ(all.find("secret"), all.npos);
}

TEST_F(ProgramTest, ReturnsTheFinalResultOfACommandThatPrompts) {
    // The password stays in the machine, so the two programs below are asked for it on "exit" as
    // well. Here nobody answers, which fails just like "refuse".
    EXPECT_EQ(Program(machine, {"password set anna secret", "exit"}).End(), 1);
    EXPECT_EQ(Program(machine, {"exit", "refuse"}).End(), 1);
    Program program(machine, {"exit", "answer anna secret"});
    EXPECT_EQ(program.End(), 0);
    EXPECT_THAT(program.output, HasSubstr("The product has stopped"));
}

TEST_F(ProgramTest, KeepsShowingEventsAfterARestart) {
    Program program(machine, {"events", "restart", "connect"});
    EXPECT_EQ(program.End(), 0);
    EXPECT_THAT(program.output, testing::ContainsRegex("starts again.*VPN: Connecting"));
}

TEST_F(ProgramTest, PrintsHelpWithoutCreatingAMachine) {
    Program program(machine, {"--help"});
    EXPECT_EQ(program.End(), 0);
    EXPECT_THAT(program.output,
                testing::ContainsRegex("^Usage: vesp_host .*\n  connect .*\n  RunMode=NUMBER "));
    EXPECT_FALSE(std::filesystem::exists(machine));
}

TEST_F(ProgramTest, StoresTheMachineInHomeWhenXdgStateHomeIsEmpty) {
    std::map<std::string, std::string> before;
    for (const auto& [name, value] : {std::pair("HOME", machine.c_str()), std::pair("XDG_STATE_HOME", "")}) {
        if (const char* const old = std::getenv(name)) before[name] = old;
        setenv(name, value, 1);
    }
    // Without a path the program picks the folder itself: an empty XDG_STATE_HOME counts as unset,
    // which leads to .local/state below HOME.
    EXPECT_EQ(Program({}, {"stop"}).End(), 0);
    for (const char* name : {"HOME", "XDG_STATE_HOME"})
        before.contains(name) ? setenv(name, before[name].c_str(), 1) : unsetenv(name);
    EXPECT_TRUE(std::filesystem::exists(machine / ".local/state/vesp/C"));
}

TEST_F(ProgramTest, StopsNormallyOnASignal) {
    for (const int signal : {SIGINT, SIGTERM}) {
        Program program(machine);
        // Leaves "sto" without a line end, so the signal arrives while a line is half typed. The
        // fragment must neither run nor turn the result into a failure.
        program.Type("status\nsto", "Logics");
        EXPECT_EQ(program.End(signal), 0) << program.output;
        EXPECT_THAT(program.output, testing::EndsWith(kStopped));
    }
}

TEST_F(ProgramTest, FailsWhenASignalInterruptsItsArguments) {
    Program program(machine, std::vector<std::string>(5000, "help"));  // more output than the pipe can hold
    program.Type("", "Console\n");
    // The program can't get rid of its output when the signal comes, so commands are left. The
    // first of them is named, and the result is 1 because requested work wasn't done.
    EXPECT_EQ(program.End(SIGINT), 1);
    EXPECT_THAT(program.output,
                testing::EndsWith(kStopped + std::string("vesp_host: interrupted before \"help\"\n")));
}

TEST_F(ProgramTest, EndsWhenStandardInputIsClosed) {
    EXPECT_EQ(Program(machine, {}, Program::Streams::NoInput).End(), 0);
}

TEST_F(ProgramTest, ReportsOnceThatTracesCantBeWritten) {
    std::filesystem::create_directories(machine / "trace.txt");
    Program program(machine, {"--trace", "700", "stop"});
    EXPECT_EQ(program.End(), 0);
    // Compares the whole output, so a second warning for a later trace would fail the test.
    EXPECT_EQ(program.output, "Traces can't be written to " + (machine / "trace.txt").string() +
                                  ".\nBalloon 0x30964 \"TracesWarning\" pops up.\n" + kStopped);
}

TEST_F(ProgramTest, RefusesChangesOnlyWhileTheDiskIsFull) {
    Program first(machine);
    first.Type("locale de\nui\n", "running.\n");
    first.FillDisk(true);
    first.Type("locale en-US\ntask Protection off\n", "task: Out of space\n");
    EXPECT_THAT(first.output, HasSubstr("locale: this change can't be saved: Out of space\n"));
    first.FillDisk(false);
    first.Type("locale fr\ntask Updater off\nstop\n", kStopped);
    EXPECT_EQ(first.End(), 1);

    // A new process knows only what reached the disk: "fr" and the switched-off Updater are there,
    // and the refused change to Protection isn't.
    Program second(machine, {"locale", "tasks"});
    EXPECT_EQ(second.End(), 0) << second.output;
    EXPECT_THAT(second.output, testing::ContainsRegex("^The product's language is fr.*Updater +turned off"));
    EXPECT_THAT(second.output, testing::Not(testing::ContainsRegex("Protection +turned off")));
}

TEST_F(ProgramTest, ReportsCommandsThatFollowExit) {
    const std::string notRun = "vesp_host: the product stopped before \"status\"\n";
    for (const auto& [commands, left] : {std::pair(std::vector<std::string>{"exit"}, std::string()),
                                         {{"exit", "status", "dance"}, notRun}}) {
        Program program(machine, commands);
        // A line waiting in standard input isn't reported as left over when the commands come from
        // arguments.
        program.Type("this is for whoever reads on\n", kStopped);
        EXPECT_EQ(program.End(), left.empty() ? 0 : 1);
        EXPECT_EQ(program.output, kStopped + left);
    }
    // Blank lines and comments after "exit" aren't work left undone, so the first case ends with
    // 0. In the second, the blank line is skipped and only "status" is named, not "dance".
    for (const auto& [lines, left] :
         {std::pair("# bye\nexit\n\n# over\n", std::string()), {"exit\n\nstatus\ndance\n", notRun}}) {
        Program program(machine);
        program.Type(lines, kStopped);
        EXPECT_EQ(program.End(), left.empty() ? 0 : 1);
        EXPECT_EQ(program.output, kStopped + left);
    }
}

TEST_F(ProgramTest, KeepsInputLinesWholeWhenTheProductStops) {
    Program program(machine);
    // Once the input is read, "sta" sits inside the program and no longer in the pipe. The stop
    // has to keep it there, so that "tus" completes it and the message names "status".
    program.Type("theme\nsta", "light.\n");
    while (!program.HasReadAll()) std::this_thread::yield();
    program.Signal(SIGUSR1);  // as if the product requested its stop
    program.Type("tus\n", kStopped);
    EXPECT_EQ(program.End(), 1);
    EXPECT_THAT(program.output, testing::EndsWith("the product stopped before \"status\"\n"));
}

TEST_F(ProgramTest, KeepsErrorsOutOfStandardOutput) {
    std::filesystem::create_directories(machine / "trace.txt");  // a folder, so traces can't be written
    Program program(machine, {"--trace", "300", "dance", "locale", "clock", "clock soon", "upgrade"},
                    Program::Streams::NoErrors);
    EXPECT_EQ(program.End(), 1);
    // Matches the whole output. "dance", "clock" and "clock soon" leave no line between the
    // language and the stop, and the notice about the traces is missing ahead of the balloon.
    EXPECT_THAT(program.output, testing::MatchesRegex("Balloon [^\n]*\n"
                                                      "The product's language is [^\n]*\n"
                                                      "The product has stopped[^\n]*\n"
                                                      "The service starts again.\n"
                                                      "(Upgrade of [^\n]*: done.\n"
                                                      ")+.*"));
}

TEST_F(ProgramTest, FailsWhenOutputCantBeWritten) {
    for (const char* words : {"status", "--help"}) {
        Program program(machine, {words}, Program::Streams::FullDisk);
        EXPECT_EQ(program.End(), 1);
        // Only standard output is affected, so this message still arrives by standard error.
        EXPECT_EQ(program.output, "vesp_host: the output can't be written\n");
    }
}

TEST_F(ProgramTest, CompletesWordsAndHandlesCtrlCAtATerminal) {
    setenv("LC_ALL", "C", 1);  // no character set, but terminals send UTF-8
    Program program(machine, {}, Program::Streams::Terminal);
    unsetenv("LC_ALL");
    program.Type("", "> ");
    // Tab turns "cloc" into "clock" and a space, which is why "soon" arrives as its argument.
    program.Type("cloc\tsoon\n", "clock: expected a duration, such as +2h, +30m, or +1d\r\n");
    program.Type("", "> ");
    program.Type("wifi protect conn\t\n", "Protection is running.\r\n");
    program.Type("", "> ");
    program.Type("half a line", "line");  // wait, because Ctrl-C drops unread input
    program.Type("\x03", "^C\r\n");
    program.Type("", "> ");
    program.Type("gr\u00f6\u00dfe\n", "Unknown command \"gr\u00f6\u00dfe\".");
    program.Type("", "> ");
    program.Type("vpn connectMs 50000\n", "= 50000.\r\n");
    program.Type("", "> ");
    program.Type("events\nconnect\n", "VPN: Connecting");
    program.Type("\x03", "The VPN continues in the background: Connecting");  // Ctrl-C ends only the wait
    program.Type("", "> ");
    // At an empty prompt Ctrl-C ends the program, whereas above it dropped a half-typed line or
    // ended a wait.
    program.Type("\x03", "left nothing behind.\r\n");
    EXPECT_EQ(program.End(), 0) << program.output;
}

TEST_F(ProgramTest, LocksItsMachineAndKeepsDataWhenKilled) {
    Program first(machine);
    // SIGKILL leaves no time to save, so a change has to be on disk by the time the program
    // confirms it. The wait makes the kill come after that.
    first.Type("task Updater off\nlocale fr\n", "language is fr");
    Program intruder(machine, {"status"});
    EXPECT_EQ(intruder.End(), 1);
    EXPECT_THAT(intruder.output, HasSubstr("already"));
    EXPECT_EQ(first.End(SIGKILL), -1);

    // The lock must end with the killed process, or this program would be turned away like the
    // intruder.
    Program second(machine, {"locale", "tasks"});
    EXPECT_EQ(second.End(), 0) << second.output;
    EXPECT_THAT(second.output, testing::ContainsRegex("language is fr.*Updater +turned off"));
}

TEST_F(ProgramTest, ReadsSettingsFromHostIni) {
    std::filesystem::create_directories(machine);
    // The temporary stream closes the file at the end of the statement, before the program reads
    // it.
    std::ofstream(machine / "host.ini") << "# mine\nDiagnosticMode=0x1\n%Localization%=de\n";
    Program good(machine, {"status"});
    EXPECT_EQ(good.End(), 0);
    EXPECT_THAT(good.output, HasSubstr("Language: de"));

    std::ofstream(machine / "host.ini") << "RunMode=fast\n";
    Program bad(machine, {"status"});
    EXPECT_EQ(bad.End(), 1);
    EXPECT_THAT(bad.output, HasSubstr("\"RunMode=fast\": expected a number"));
}

}  // namespace
}  // namespace host
