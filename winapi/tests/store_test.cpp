// Tests of what the machine keeps on the real disk.
#include "store.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "text.h"
#include "winapi/base.h"
#include "winapi/crypto.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/notices.h"
#include "winapi/machine/registry.h"

namespace winapi {
namespace {

namespace fs = std::filesystem;

constexpr DWORD kDiskFull = 112;
constexpr char16_t kKey[] = u"HKLM\\SOFTWARE\\Test";

// Runs `action` while no file can grow beyond a few bytes.
void OnAFullDisk(const std::function<void()>& action) {
    // The soft limit falls to 20 bytes and the hard limit stays, because a process without
    // privileges can't raise a lowered hard limit again.
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{20, before.rlim_max};
    // SIGXFSZ ends the process by default. Ignored, it lets the write that crosses the limit fail
    // with an error instead, so it must be ignored before the limit falls and restored only after
    // the limit rises.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    action();
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
}

// Runs a Machine on a real directory whose name holds the process ID, so parallel test processes
// don't share state. The destructor ends the machine before it deletes the directory under it.
struct StoreTest : testing::Test {
    StoreTest() { Restart(); }
    ~StoreTest() override {
        machine.reset();
        fs::remove_all(root);
    }
    // `emplace` destroys the current machine before it builds the next one, so the new one starts
    // from what the old one left on disk.
    void Restart() { machine.emplace(MachineOptions{.root = root}); }

    const fs::path root = testing::TempDir() + "vesp-store-" + std::to_string(getpid());
    const fs::path file = root / "machine.state";
    std::optional<Machine> machine;
};

TEST_F(StoreTest, ChangesNothingWhenTheDiskIsFull) {
    machine->registry().SetNumber(kKey, u"Old", 1);
    machine->registry().Create(u"HKLM\\SOFTWARE\\Test\\Below");
    machine->files().Write(u"C:\\old.txt", "old");
    machine->files().SetAttributes(u"C:\\old.txt", FILE_ATTRIBUTE_HIDDEN);
    HKEY key, made;
    ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, u"SOFTWARE\\Test", 0, KEY_ALL_ACCESS, &key), 0);

    // The limit holds for the whole process, test output to a file included, so most results are
    // collected here and compared after it is lifted.
    std::vector<DWORD> errors;
    OnAFullDisk([&] {
        const DWORD two = 2;
        // One call replaces a value and the other adds one. Neither may leave a trace.
        for (const auto* name : {u"Old", u"New"})
            errors.push_back(RegSetValueExW(key, name, 0, REG_DWORD, &two, sizeof(two)));
        errors.push_back(RegDeleteKeyW(key, u"Below"));
        errors.push_back(RegCreateKeyExW(key, u"A\\B", 0, nullptr, 0, KEY_READ, nullptr, &made, nullptr));
        CreateFileW(u"C:\\new.txt", GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, {});
        errors.push_back(GetLastError());
        for (const auto* path : {u"C:\\old.txt", u"C:\\new.txt"})
            errors.push_back(DiskError([&] { machine->files().Write(path, std::string(100, 'x')); }));
        BYTE text[] = "secret";
        const DATA_BLOB in{sizeof(text), text};
        DATA_BLOB out{};
        EXPECT_FALSE(CryptProtectData(&in, nullptr, nullptr, nullptr, nullptr, 0, &out));
        errors.push_back(GetLastError());
    });
    RegCloseKey(key);
    EXPECT_THAT(errors, testing::Each(kDiskFull));
    EXPECT_EQ(machine->files().Read(u"C:\\old.txt"), "old");

    // These changes must succeed, which shows that the failed writes left the store usable.
    machine->registry().SetNumber(kKey, u"Later", 3);
    machine->files().Write(u"C:\\old.txt", "later");
    // The first pass checks the running machine. `Restart()` then reloads the state, so the second
    // pass checks what reached the disk.
    for (int run = 0; run < 2; ++run, Restart()) {
        EXPECT_THAT(machine->registry().ValueNames(kKey), testing::ElementsAre(u"Later", u"Old"));
        EXPECT_EQ(machine->registry().GetNumber(kKey, u"Old"), 1);
        EXPECT_THAT(machine->registry().Children(kKey), testing::ElementsAre(u"Below"));
        EXPECT_FALSE(machine->files().Exists(u"C:\\new.txt"));
        EXPECT_TRUE(GetFileAttributesW(u"C:\\old.txt") & FILE_ATTRIBUTE_HIDDEN);
    }
}

TEST_F(StoreTest, KeepsDelayedMovesBetweenRuns) {
    // Each file holds its own path, so the content of place.txt later tells which file was moved
    // there.
    for (const auto* name : {u"C:\\old.txt", u"C:\\new.txt", u"C:\\place.txt"})
        machine->files().Write(name, ToUtf8(name));
    // Without a target, the delayed move deletes the file at the reboot.
    EXPECT_TRUE(MoveFileExW(u"C:\\old.txt", nullptr, MOVEFILE_DELAY_UNTIL_REBOOT));
    EXPECT_TRUE(MoveFileExW(u"C:\\new.txt", u"C:\\place.txt",
                            MOVEFILE_DELAY_UNTIL_REBOOT | MOVEFILE_REPLACE_EXISTING));
    // A new run isn't a reboot: the moves must survive it and stay undone until `Reboot()`.
    Restart();
    EXPECT_TRUE(machine->files().Exists(u"C:\\old.txt"));
    machine->Reboot();
    EXPECT_FALSE(machine->files().Exists(u"C:\\old.txt"));
    EXPECT_EQ(machine->files().Read(u"C:\\place.txt"), "C:\\new.txt");
    // Reloads the state to prove that the finished moves were also removed on disk and can't run
    // again.
    Restart();
    EXPECT_TRUE(machine->files().DelayedMoves().empty());
}

TEST_F(StoreTest, DetectsFlippedBitsAndTruncation) {
    const fs::path small = root / "small";
    std::vector<std::pair<std::string, NoticeKind>> notices;
    {
        Store store(small, notices);
        // Each key is written twice, so a damaged file that brings back an overwritten value shows
        // up as "outdated".
        for (const char* key : {"a", "b", "c"}) store.Put(key, "outdated"), store.Put(key, "new");
    }
    const std::string sound = ReadWhole(small).value();
    const auto countKept = [&](const std::string& bytes) {
        // The temporary stream closes at the end of this statement, so the bytes are in the file
        // before the store opens it.
        std::ofstream(small, std::ios::binary) << bytes;
        notices.clear();
        int kept = 0;
        Store(small, notices).ForEach("", [&](auto, std::string_view value) {
            EXPECT_EQ(value, "new");
            ++kept;
        });
        EXPECT_EQ(notices.size(), 1);
        EXPECT_EQ(ReadWhole(root / "small.damaged"), bytes);
        // Removes the copy, so the next round can't pass by finding this one.
        fs::remove(root / "small.damaged");
        return kept;
    };
    for (std::size_t at = 0; at < sound.size(); ++at) {
        std::string flipped = sound;
        // Walks through the bit positions: byte 0 loses bit 0, byte 9 bit 1. One flipped bit may
        // cost at most one of the three keys.
        flipped[at] ^= 1 << at % 8;
        EXPECT_GE(countKept(flipped), 2) << at;
        // The number of keys kept isn't checked here, since a short prefix may hold none. The
        // notice, the damaged copy and the absence of old values still are, even for an empty
        // file.
        countKept(sound.substr(0, at));
    }
}

TEST_F(StoreTest, ReportsDamageOnlyOnce) {
    machine.reset();
    std::ofstream(file, std::ios::app) << "x";
    std::vector<std::string> said;
    for (int run = 0; run < 2; ++run) {
        Restart();
        // The listener is created after the restart, so a notice raised while the machine starts
        // must wait for it. Two runs must give one line in total.
        const NoticeListener listener([&](const std::string& line, NoticeKind) { said.push_back(line); });
    }
    EXPECT_THAT(said, testing::ElementsAre(testing::EndsWith("machine.state.damaged.")));
}

TEST_F(StoreTest, ThrowsIfTheStateCannotBeRead) {
    machine.reset();
    fs::remove(file);
    // The link's relative target is its own name, so opening it fails without the file being
    // absent. Such a state must raise an error and stay in place, not be replaced as damaged.
    fs::create_symlink(file.filename(), file);
    EXPECT_THROW(Restart(), std::system_error);
    EXPECT_TRUE(fs::is_symlink(file));
}

}  // namespace
}  // namespace winapi
