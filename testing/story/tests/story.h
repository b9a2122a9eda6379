// The story of one user's days with the product, and a fixture for tests that play it.
#pragma once

#include <fstream>

#include "testing/loopback_server.h"
#include "testing/product/product_test.h"
#include "winapi/machine/accounts.h"

namespace host {

// Both patterns are regular expressions that may match anywhere in the output. A line without
// `look` is checked only when it runs.
struct Line {
    std::string command;
    std::string answer;  // pattern for the console's answer
    // From then on, the command `look` must always show this pattern.
    std::string look = {}, shows = {};
};

inline const std::string kExport = R"(C:\Users\User\Desktop\my.cfg)";
// The process ID keeps test processes that run at the same time from sharing the file.
inline const std::string kSetup = testing::TempDir() + "vesp-setup-" + std::to_string(getpid());

// The order matters, because lines build on the state that earlier ones leave: the import needs
// the exported file, and the answers need their questions. What a line shows through `look` must
// hold after every later line too, since ExpectAllKept may run after any of them. That is why
// userDnsServer has a `look` only at the import, and not where it is first set and then cleared.
// In the patterns, a space and "+" match one or more spaces.
inline const std::vector<Line> kStory = {
    {"agreements accept Zeph", "Zeph is accepted"},
    {"agreements accept Marketing", "is accepted", "agreements", "\nMarketing +2026.1  accepted"},
    {"portal login ann open-sesame", "signed in as ann", "portal", "Client:  connected\nAccount: ann"},

    {"wifi protect ask", "Protection is running", "status", "Wi-Fi: +Protection is running"},
    {"wifi join Cafe open", "Question: Start the VPN in Cafe"},
    {"answer start remember", "", "set", "knownNetworks = .*Cafe"},
    {"clock +1s", "connected to .* in the insecure network Cafe"},
    {"set killSwitchEnabled true", "killSwitchEnabled = true", "set", "killSwitchEnabled = true"},
    {"clock +1s", "connected to"},
    {"vpn drop", "Internet traffic is suspended"},
    {"clock +2s", ""},
    {"clock +2s", "connected to"},
    {"suspend", ""},
    {"clock +3h", ""},
    {"wake", ""},
    {"clock +5s", ""},
    {"status", "VPN: +Connected to"},
    {"upgrade", "Upgrade of the product's settings \\(0xedda2305\\): done"},
    {"clock +1s", "remembered network Cafe|connected to"},

    {"publish patch 1.0.1", "is published"},
    {"task Updater start", "", "updates", "Patch: +1.0.1 is installed"},
    {"content news update", "\"contentId\":\"a\""},
    {"news read a", "The item is marked as read", "news", "a: Hello \\(read\\)"},
    {"reports crash", "A crash has left"},
    {"reports check", "qmx.exe has crashed"},
    {"reports send", "Successful", "reports", "No report files"},

    {"setup make " + kSetup + " 21.27.0.1 wizard=install", "The setup is in"},
    {"newversion offer 21.27.0.1 https://get.norvane.example/setup?key=<token>", ""},
    {"task Updater start", ""},
    {"clock +25h", "the user accepts it"},
    {"disconnect", ""},
    {"clock +1m", "succeeded", "newversion", "The last setup succeeded"},

    {"password set anna secret", "protection is on", "password check anna secret", "Access granted"},
    {"set userDnsServer dns.example", "Prompt"},
    {"answer anna secret", "userDnsServer = \"dns.example\""},
    {"settings export " + kExport, "exported"},
    {"set userDnsServer \"\"", "userDnsServer = \"\""},
    {"settings import " + kExport, "imported", "set", "userDnsServer = \"dns.example\""},
    {"reboot", ""},
};

// The vendor's servers on the Internet.
class Maker {
public:
    Maker() {
        content_.On("/index.json", {.body = R"({"items": [{"id": "00112233-4455-6677-8899-aabbccddeeff",
            "content": {"type": "f6e5b43b-1d58-4cf2-895c-e6fba746a3d4",
                        "value": {"items": [{"contentId": "a", "text1": "Hello"}]}}}]})"});
        reports_.On("/config.xml", {.body = R"(<config><Product name="VESP" version="21.0-21.99">
            <Report type="product"><server url="https://reports.norvane.example/in/" chance="1"/></Report>
            </Product></config>)"});
        // Accepts reports on whatever path the product sends them to, and keeps the requests for
        // the tests.
        reports_.On("*", {.status = 200});
        // Reads the file at each request, because the story creates it long after this constructor
        // has run.
        downloads_.On("/setup", [](auto&) {
            std::ifstream file(kSetup, std::ios::binary);
            return vesp::LoopbackServer::Reply{.body = {std::istreambuf_iterator<char>(file), {}}};
        });
    }
    ~Maker() { std::filesystem::remove(kSetup); }

    std::vector<vesp::LoopbackServer::Request> reports() const { return reports_.requests(); }
    std::vector<vesp::LoopbackServer::Request> downloads() const { return downloads_.requests(); }

private:
    vesp::LoopbackServer content_{"https://ipm.norvane.example"}, reports_{"https://reports.norvane.example"},
        downloads_{"https://get.norvane.example"};
};

// Ignores exiting threads, which the system still lists for a moment after they were joined.
inline int CountThreads() {
    constexpr unsigned kExiting = 4;
    int threads = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::ifstream file(thread.path() / "stat");
        // The name is in parentheses and may contain spaces, which would upset the count of fields
        // below.
        file.ignore(1000, ')');  // skips the name
        std::string skipped;
        // Six fields lie between the name and the flags.
        for (int field = 0; field < 6; ++field) file >> skipped;
        // A thread may vanish before its file is read. The flags then keep this value, and the
        // thread isn't counted.
        unsigned flags = kExiting;
        file >> flags;
        threads += !(flags & kExiting);
    }
    return threads;
}

class StoryTest : public ProductTest {
protected:
    using ProductTest::ProductTest;
    // A test that creates a fixture itself, without the test runner, must call this if the product
    // is to find its servers.
    void SetUp() override { maker.emplace(); }

    // Runs a command, and then any restart or reboot that the product requests.
    std::string Live(const std::string& command) {
        std::cout << "." << std::flush;  // shows progress
        std::string said = Run(command);
        using AfterStop = ServiceControl::AfterStop;
        // Must be read before Stop, which destroys the host. Afterwards host() would create a new
        // one that knows nothing of the request.
        const AfterStop next = host().serviceControl->afterStop();
        if (next == AfterStop::Nothing) return said;
        Stop();
        if (next == AfterStop::Reboot) {
            machine.Reboot();
            // The reboot has ended the user's session, and the story goes on with the user logged
            // on.
            machine.accounts().LogOn(u"User", 1);
        }
        // Includes the output of the new start, so a line's pattern may match text from either
        // side of the restart.
        return said + Start();
    }

    // Stops at the first wrong answer, as later lines depend on it, and then skips the final
    // check. The caller still continues.
    void LiveAll() {
        Start();
        for (const Line& line : kStory)
            ASSERT_THAT(Live(line.command), testing::ContainsRegex(line.answer)) << line.command;
        ExpectAllKept(kStory.size());
    }
    // Checks that the effects of the first lines have lasted.
    void ExpectAllKept(std::size_t lines) {
        // `lines` must not exceed the length of the story. With 3, it runs "agreements" and
        // "portal" for the second and third line, as the first has no `look`.
        for (const Line& line : std::span(kStory).first(lines))
            if (!line.look.empty())
                EXPECT_THAT(Run(line.look), testing::ContainsRegex(line.shows)) << "after " << line.command;
    }

    // Optional, so that a test can take the servers away in the middle of the story.
    std::optional<Maker> maker;
};

}  // namespace host
