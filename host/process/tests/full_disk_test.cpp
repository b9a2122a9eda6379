/*
 * Runs settings commands while the Windows calls that write files and registry values fail, and
 * checks that a change is either refused aloud or kept. Each test prepares the product while
 * writes still work, then hands a table of changes to one shared helper. The helper makes all
 * changes of the table in a single session, restarts once and compares what the console shows.
 * Changes in a table therefore build on each other, and their order matters.
 */
#include "testing/product/product_test.h"
#include "winapi/machine/calls.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

// The commands run in order and count as one change; the look is a command whose output shows the
// state that they alter.
struct Change {
    std::vector<std::string> commands;
    std::string look;
    // Filled in by ExpectHeldOrRefused: the output of the commands, and that of the look right
    // after them.
    std::string said = {}, then = {};
};

// Checks that each change survives a restart, or that the console reports the full disk.
struct FullDiskTest : ProductTest {
    void ExpectHeldOrRefused(std::vector<Change> changes) {
        // Error 112 is ERROR_DISK_FULL. The huge count keeps the fault active until ForgetFaults.
        for (const char* function :
             {"WriteFile", "CopyFileW", "CreateDirectoryW", "RegSetValueExW", "RegCreateKeyExW"})
            machine.Fail(function, {.error = 112, .times = 1'000'000'000});
        for (Change& change : changes) {
            // Taken anew for each change, so that the effect of an earlier change isn't credited
            // to this one.
            const std::string before = Run(change.look);
            for (const std::string& command : change.commands) change.said += command + ": " + Run(command);
            change.then = Run(change.look);
            // Without this check, a command that silently did nothing would pass, because the
            // looks before and after the restart would agree.
            if (!IsRefused(change)) EXPECT_NE(change.then, before) << change.said;  // has an effect
        }
        console().Run("stop");
        Stop();
        // Cleared only after the stop, since a late save during the stop would otherwise hide a
        // change that was held in memory only.
        winapi::ForgetFaults();
        Start();
        for (const Change& change : changes)
            if (!IsRefused(change)) EXPECT_EQ(Run(change.look), change.then) << change.said;
    }
    static bool IsRefused(const Change& change) {
        // The output of all commands is joined, so one refusal excuses the whole change from both
        // checks.
        return change.said.find("Out of space") != std::string::npos;
    }
};

TEST_F(FullDiskTest, StoresOrRefusesChangedSettings) {
    Start();
    ExpectHeldOrRefused({
        {{"locale de"}, "locale"},
        {{"set killSwitchEnabled true"}, "set"},
        {{"wifi protect ask"}, "set"},
        {{"location DE"}, "location"},
        {{"provider Pango"}, "provider"},
        {{"proxy gate.example:8080"}, "proxy"},
        {{"notifications off"}, "notifications"},
        {{"notifications hide 0x40000"}, "notifications"},
        {{"silent on"}, "silent"},
        {{"news off"}, "news"},
        {{"newversion off"}, "newversion"},
        {{"task Updater off"}, "tasks"},
        {{"eula revoke"}, "eula"},
        {{"agreements revoke Zeph"}, "agreements"},
        {{"agreements accept Marketing"}, "agreements"},
        {{"portal login ann open-sesame"}, "portal"},
        {{"portal anonymous"}, "portal"},
        {{"password set anna secret"}, "password check anna secret"},
        {{"flag some.flag 1"}, "flag some.flag"},
        {{"traces on"}, "traces"},
        {{"settings reset"}, "set"},
        {{"settings export C:\\Users\\User\\Desktop\\my.cfg"}, "set"},
        {{"upgrade"}, "set"},
        {{"feedback done 2"}, "feedback"},
    });
}

TEST_F(FullDiskTest, StoresOrRefusesRevertedSettings) {
    // Written before the start, so that "hosts cure" has an entry to work on.
    machine.files().Write(u"C:\\Windows\\System32\\drivers\\etc\\hosts", "127.0.0.1 norvane.example\r\n");
    Start();
    // These run while writes still work, and give the changes below something to revert: without
    // "traces on", "traces off" would alter nothing and fail. The export precedes the kill switch,
    // so the imported file differs from the current settings.
    for (const char* command :
         {"portal login ann open-sesame", "notifications hide 0x40000", "news off", "newversion off",
          "traces on", "agreements accept Zeph", "settings export C:\\Users\\User\\Desktop\\my.cfg",
          "set killSwitchEnabled true", "wifi protect ask", "wifi join Cafe open"})
        Run(command);
    ExpectHeldOrRefused({
        {{"answer start remember"}, "set"},
        {{"portal logout"}, "portal"},
        {{"notifications reset"}, "notifications"},
        {{"news on"}, "news"},
        {{"newversion on"}, "newversion"},
        {{"traces off"}, "traces"},
        {{"hosts cure"}, "hosts"},
        {{"journal clear"}, "journal"},
        {{"agreements revoke Zeph"}, "agreements"},
        {{"settings import C:\\Users\\User\\Desktop\\my.cfg"}, "set"},
    });
}

TEST_F(FullDiskTest, StoresOrRefusesPasswordAndProxyLogin) {
    Start();
    for (const char* command : {"proxy gate.example:8080", "password set anna secret"}) Run(command);
    // Where a change has two commands, the second answers what the first asks.
    ExpectHeldOrRefused({
        {{"password off", "answer anna secret"}, "password check anna secret"},
        {{"proxy login bob pw", "answer bob pw save"}, "proxy"},
        {{"proxy off"}, "proxy"},
    });
}

}  // namespace
}  // namespace host
