// A user who changes things while the disk is full.
#include "testing/product/product_test.h"
#include "winapi/machine/calls.h"

namespace host {
namespace {

using FullDiskTest = ProductTest;

struct Change {
    std::string command, look;
    std::string said = {}, then = {};
};

TEST_F(FullDiskTest, EachChangeHoldsOverARestartOrSaysThatThereIsNoRoom) {
    Change changes[] = {
        {"locale de", "locale"},
        {"set killSwitchEnabled true", "set"},
        {"wifi protect ask", "set"},
        {"location DE", "location"},
        {"provider Pango", "provider"},
        {"proxy gate.example:8080", "proxy"},
        {"notifications off", "notifications"},
        {"notifications hide 0x40000", "notifications"},
        {"news off", "news"},
        {"newversion off", "newversion"},
        {"task Updater off", "tasks"},
        {"eula revoke", "eula"},
        {"agreements revoke Zeph", "agreements"},
        {"agreements accept Marketing", "agreements"},
        {"portal login ann open-sesame", "portal"},
        {"portal anonymous", "portal"},
        {"password set anna secret", "password check anna secret"},
        {"flag some.flag 1", "flag some.flag"},
        {"traces on", "traces"},
        {"settings reset", "set"},
        {"feedback done 2", "feedback"},
    };
    Start();
    for (const char* function :
         {"WriteFile", "CopyFileW", "CreateDirectoryW", "RegSetValueExW", "RegCreateKeyExW"})
        machine.Fail(function, {.error = 112, .times = 1'000'000'000});
    for (Change& change : changes) {
        change.said = Run(change.command);
        change.then = Run(change.look);
    }
    console().Run("stop");
    Stop();
    winapi::ForgetFaults();
    Start();
    for (const Change& change : changes) {
        if (change.said.find("Out of space") == std::string::npos)
            EXPECT_EQ(Run(change.look), change.then) << change.command << ": " << change.said;
    }
}

}  // namespace
}  // namespace host
