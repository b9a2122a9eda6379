// Runs vesp_host as a separate process.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <filesystem>

namespace host {

struct CommandLine {  // without `machine`, the program chooses its default
    CommandLine(const std::filesystem::path& machine, std::vector<std::string> arguments)
        : words(std::move(arguments)) {
        // The program is expected in the same folder as the running test.
        const auto path = std::filesystem::canonical("/proc/self/exe").replace_filename("vesp_host");
        // Both inserts go to the front, so the result is the path, "--machine", the folder, then
        // the arguments.
        if (!machine.empty()) words.insert(words.begin(), {"--machine", machine});
        words.insert(words.begin(), path);
        // The pointers refer to the strings in words, so they are taken after the last insert, and
        // words must not change afterwards.
        for (std::string& word : words) pointers.push_back(word.data());
        pointers.push_back(nullptr);
    }
    std::vector<std::string> words;
    std::vector<char*> pointers;
};

// The constructor starts the process, Type talks to it, and End collects the rest of its output
// and its exit code. Without End, the destructor waits for the process.
class Program {
public:
    enum class Streams { Pipes, NoInput, NoErrors, FullDisk, Terminal };

    Program(const std::filesystem::path& machine, std::vector<std::string> arguments = {},
            Streams streams = Streams::Pipes) {
        const CommandLine line(machine, std::move(arguments));
        // O_CLOEXEC keeps the test's ends out of the program. If it inherited the writing end of
        // its own input, it would never see the end of that input.
        EXPECT_EQ(pipe2(in_, O_CLOEXEC) | pipe2(out_, O_CLOEXEC), 0);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_t attributes;
        posix_spawnattr_init(&attributes);
        posix_spawn_file_actions_adddup2(&actions, in_[0], STDIN_FILENO);
        for (const int output : {STDOUT_FILENO, STDERR_FILENO})
            posix_spawn_file_actions_adddup2(&actions, out_[1], output);
        // The actions run in the order they were added, so this undoes the redirection above.
        if (streams == Streams::NoInput) posix_spawn_file_actions_addclose(&actions, STDIN_FILENO);
        if (streams == Streams::NoErrors) posix_spawn_file_actions_addclose(&actions, STDERR_FILENO);
        if (streams == Streams::FullDisk)
            posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/full", O_WRONLY, 0);
        if (streams == Streams::Terminal) {
            const int terminal = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
            EXPECT_EQ(grantpt(terminal) | unlockpt(terminal), 0);
            // The terminal replaces the test's ends of both pipes, so the other methods work
            // unchanged.
            for (const int end : {in_[1], out_[0]}) dup3(terminal, end, O_CLOEXEC);
            // The first terminal that a new session opens controls that session, and sends it Ctrl-C.
            posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
            for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
                posix_spawn_file_actions_addopen(&actions, stream, ptsname(terminal), O_RDWR, 0);
            close(terminal);
        }
        if (posix_spawn(&id_, line.pointers[0], &actions, &attributes, line.pointers.data(), environ))
            throw std::runtime_error("no vesp_host");
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
        // Otherwise reading would never reach the end of the output. in_[0] stays open for
        // HasReadAll.
        close(out_[1]);
    }
    ~Program() {
        // Closing in_[1] ends the program's input, so this must precede the wait.
        for (const int end : {in_[0], in_[1], out_[0]}) close(end);
        if (id_) waitpid(id_, nullptr, 0);
    }

    // Returns when the program has printed the answer or has ended.
    void Type(const std::string& lines, std::string_view answer) {
        EXPECT_EQ(write(in_[1], lines.data(), lines.size()), static_cast<ssize_t>(lines.size()));
        // Reads single bytes to stop right after the answer. If the output already ends with it,
        // nothing is read.
        for (char c; !output.ends_with(answer) && read(out_[0], &c, 1) == 1;) output += c;
    }
    void Signal(int signal) { EXPECT_EQ(kill(id_, signal), 0); }
    bool HasReadAll() const {
        int left = 0;
        return ioctl(in_[0], FIONREAD, &left) == 0 && left == 0;
    }
    // While the disk is full, no file can grow beyond a few bytes.
    void FillDisk(bool full) {
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // Only the soft limit is lowered, so it can be raised again later.
        if (full) limit.rlim_cur = 20;
        EXPECT_EQ(prlimit(id_, RLIMIT_FSIZE, &limit, nullptr), 0);
    }
    // Returns the exit code, or -1 after a signal.
    int End(int signal = 0) {
        // Signal 0 sends nothing, so the program must then end by itself.
        kill(id_, signal);
        // Drain the pipe before waiting, because a program that blocks on a full pipe can't exit.
        for (char c; read(out_[0], &c, 1) == 1;) output += c;
        int status;
        // Clearing id_ keeps the destructor from waiting again.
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
    // The process ID keeps test processes that run side by side out of each other's folder.
    const std::filesystem::path machine = testing::TempDir() + "vesp-machine-" + std::to_string(getpid());
};

}  // namespace host
