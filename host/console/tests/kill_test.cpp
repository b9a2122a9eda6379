// Copies the disk after each write of the program, because a kill would leave this state.
#include <sys/ptrace.h>
#include <sys/syscall.h>

#include <fstream>
#include <map>
#include <optional>
#include <set>

#include "program.h"

namespace host {
namespace {

namespace fs = std::filesystem;

using Disk = std::map<fs::path, std::optional<std::string>>;  // folders have no content

Disk ReadDisk(const fs::path& root) {
    Disk disk;
    for (const auto& entry : fs::recursive_directory_iterator(root)) {
        // Paths are relative, so copies from different folders can be compared. The entry is made
        // before the test for a folder, which leaves folders without content and gives an empty
        // file "".
        auto& content = disk[entry.path().lexically_relative(root)];
        if (entry.is_directory()) continue;
        content.emplace(entry.file_size(), '\0');
        std::ifstream(entry.path(), std::ios::binary).read(content->data(), std::ssize(*content));
    }
    return disk;
}

void WriteDisk(const fs::path& root, const Disk& disk) {
    fs::remove_all(root);
    fs::create_directories(root);
    // The map sorts a folder before what it contains, so each parent exists in time.
    for (const auto& [path, content] : disk) {
        if (content) {
            std::ofstream(root / path, std::ios::binary) << *content;
        } else {
            fs::create_directory(root / path);
        }
    }
}

bool BeginsToWrite(pid_t thread) {
    __ptrace_syscall_info call{};
    ptrace(PTRACE_GET_SYSCALL_INFO, thread, sizeof(call), &call);
    if (call.op != PTRACE_SYSCALL_INFO_ENTRY) return false;
    // Some architectures lack the older calls and have only the "at" forms, hence the condition.
    static const std::set<std::uint64_t> writing = {
        SYS_write,     SYS_writev,    SYS_pwrite64, SYS_sendfile,
        SYS_ftruncate, SYS_renameat2, SYS_unlinkat, SYS_mkdirat,
#ifdef SYS_rename
        SYS_rename,    SYS_unlink,    SYS_mkdir,    SYS_rmdir,
#endif
    };
    // Opening counts only if it may create a file, since that alone changes the disk. The flags
    // are the third argument of openat.
    return writing.contains(call.entry.nr) || (call.entry.nr == SYS_openat && (call.entry.args[2] & O_CREAT));
}

// Returns all states of the disk while the program runs, or nothing if processes can't be watched.
std::vector<Disk> Watch(const fs::path& machine, std::vector<std::string> commands) {
    fs::create_directories(machine);
    // Built before the fork, because the child of a process with threads shouldn't allocate memory
    // before it calls execve.
    const CommandLine line(machine, std::move(commands));
    const pid_t program = fork();
    if (program == 0) {
        const char* const variables[] = {"ASAN_OPTIONS=detect_leaks=0", nullptr};  // leak checks use ptrace
        dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);
        // After TRACEME, a successful execve stops the child, and the loop below takes over. If
        // tracing is forbidden, the child exits without a stop and no disks are collected.
        if (ptrace(PTRACE_TRACEME, 0, 0, 0) == 0)
            execve(line.pointers[0], line.pointers.data(), const_cast<char**>(variables));
        _exit(1);
    }
    std::vector<Disk> disks;
    int status;
    // Waits for any traced thread. When no child is left, waitpid returns -1, which max turns into
    // 0 to end the loop.
    while (const pid_t thread = std::max(waitpid(-1, &status, __WALL), 0)) {
        if (!WIFSTOPPED(status)) continue;
        // New threads are traced as well, or their writes would be missed.
        ptrace(PTRACE_SETOPTIONS, thread, 0, PTRACE_O_TRACECLONE | PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
        if (BeginsToWrite(thread)) {
            ptrace(PTRACE_SYSCALL, thread, 0, 0);  // completes this write first
            waitpid(thread, &status, __WALL);
            Disk disk = ReadDisk(machine);
            // Many writes, such as those to the output, leave the disk as it was and add no copy.
            if (disks.empty() || disk != disks.back()) disks.push_back(std::move(disk));
            if (disks.size() % 20 == 0) std::cout << '.' << std::flush;  // shows progress
        }
        // The final 0 also discards the signal that stopped the thread.
        ptrace(PTRACE_SYSCALL, thread, 0, 0);
    }
    return disks;
}

struct KillTest : ProgramTest {
    // Starting the program repairs what it can, and the output of these commands then serves as a
    // fingerprint of the state.
    static std::string Look(const fs::path& machine) {
        Program program(machine, {"ui", "eula", "locale", "shortcuts"});
        EXPECT_EQ(program.End(), 0) << program.output;
        return program.output;
    }

    static void ExpectNoneEmpty(const Disk& disk, const std::set<fs::path>& extensions) {
        // A folder has no content, which doesn't equal "", so only files can fail.
        for (const auto& [path, content] : disk)
            EXPECT_FALSE(content == "" && extensions.contains(path.extension())) << path << " is empty";
    }

    // Checks that the next start shows the same as after a complete run, or one of `good`. VESP_THOROUGH=1
    // checks every copy, which takes minutes.
    void ExpectWholeAfterKills(const std::string& command, std::vector<std::string> good = {}) {
        const std::vector<Disk> disks = Watch(machine, {command});
        if (disks.empty()) GTEST_SKIP() << "processes can't be watched here";
        // Watch has let the command finish, so this is the result of a complete run.
        good.push_back(Look(machine));
        // With 100 copies the step is 26 and the first index 13, so 13, 39, 65 and 91 are tried,
        // one for each thread.
        const std::size_t step = std::getenv("VESP_THOROUGH") ? 1 : disks.size() / 4 + 1;
        std::atomic<std::size_t> next = step / 2;
        const auto startFromEach = [&](const fs::path& own) {
            // fetch_add gives each index to just one thread.
            for (std::size_t write; (write = next.fetch_add(step)) < disks.size();) {
                SCOPED_TRACE("after write " + std::to_string(write) + " of " + std::to_string(disks.size()));
                WriteDisk(own, disks[write]);
                EXPECT_THAT(good, testing::Contains(Look(own)));
                ExpectNoneEmpty(ReadDisk(own), {".url", ".dat"});
                std::cout << '.' << std::flush;  // shows progress
            }
        };
        std::vector<std::future<void>> starts;
        for (const char* own : {"1", "2", "3", "4"})
            starts.push_back(std::async(std::launch::async, startFromEach, machine / own));
        // These must be whole in every copy, even before a restart could repair them.
        for (const Disk& disk : disks) ExpectNoneEmpty(disk, {".exe", ".lnk"});
        for (std::future<void>& start : starts) start.get();
    }
};

TEST_F(KillTest, StartsCompletelyAfterAKilledFirstStart) {
    ExpectWholeAfterKills("stop");
}

TEST_F(KillTest, StartsCompletelyAfterAKilledLanguageChange) {
    // Look makes the first start and records the old language, which is also a good outcome if the
    // kill came early.
    ExpectWholeAfterKills("locale fr", {Look(machine)});
}

}  // namespace
}  // namespace host
