// Checks that the story leaks neither the user's secrets nor network packets.
#include <arpa/inet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/wait.h>

#include "bl/network/proxy.h"
#include "host/portal/portal_server.h"
#include "story.h"
#include "tuva/base64.h"
#include "tuva/hex.h"
#include "tuva/text.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

namespace fs = std::filesystem;

std::string Read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Returns the secret as texts and files may contain it: plain, in hexadecimal, in a link, or within longer
// Base64.
std::vector<std::string> FormsOf(const std::string& secret) {
    // The same text in UTF-16, whose bytes are what hexadecimal and Base64 forms of a wide string
    // are made from.
    const auto units = tuva::text::Cast<tuva::string16_t>(secret);
    const std::string wide(reinterpret_cast<const char*>(units.data()), 2 * units.size());
    const std::span wideBytes(reinterpret_cast<const std::uint8_t*>(wide.data()), wide.size());
    // The last form is still blank. The loop below fills it with the secret as a link has it:
    // "Tr0ub4dor&3" becomes "Tr0ub4dor%263".
    std::vector<std::string> forms{secret, std::string(tuva::ToLowerHexString(wideBytes)), ""};
    for (const char c : secret)
        forms.back() += std::isalnum(c) || c == '-'
                            ? std::string(1, c)
                            : (std::ostringstream() << '%' << std::hex << std::uppercase << int{c}).str();
    for (const std::string& bytes : {secret, wide})
        for (std::size_t before = 0; before < 3; ++before) {  // Base64 turns three bytes into four letters
            // What precedes the secret decides how its bytes fall into groups of three, so there
            // are three possible encodings. One or two spaces stand in for the bytes before it.
            const std::string whole = std::string(before, ' ') + bytes;
            // Encodes whole groups only, because the letters of a partial group depend on what
            // follows the secret. The 11 bytes of "open-sesame" give 9 usable bytes, or 12
            // letters. With one space before them all 12 bytes are used and give 16 letters.
            const std::string text(tuva::text::EncodeBase64(
                {reinterpret_cast<const std::uint8_t*>(whole.data()), whole.size() / 3 * 3}));
            // The first four letters also encode the filler, so they would differ in a real text
            // and are cut off.
            forms.push_back(text.substr(before == 0 ? 0 : 4));
        }
    return forms;
}

struct SecretsTest : StoryTest {
    SecretsTest() : StoryTest({.root = folder}) {}
    ~SecretsTest() override { fs::remove_all(folder); }

    // Unpacks an archive that was sent to the vendor or saved on the user's desktop.
    std::string Unpacked(const std::string& archive) {
        const fs::path file = folder / "archive.zip";
        std::ofstream(file, std::ios::binary) << archive;
        // The option -p writes the contents of all files in the archive to the pipe, one after
        // another.
        FILE* const pipe = popen(("unzip -p '" + file.string() + "'").c_str(), "r");
        std::string text;
        char block[4096];
        while (const std::size_t size = std::fread(block, 1, sizeof(block), pipe)) text.append(block, size);
        EXPECT_EQ(pclose(pipe), 0);
        fs::remove(file);
        return text;
    }

    // Static, because the base class's constructor needs it before this object's own members
    // exist.
    static inline const fs::path folder = testing::TempDir() + "vesp-secrets-" + std::to_string(getpid());
};

TEST_F(SecretsTest, KeepsSecretsOutOfTracesReportsAndFiles) {
    std::vector<std::string> secrets{"open-sesame",  "Tr0ub4dor&3", "proxy-secret",
                                     "pa55-of-anna", "pa55-of-eve", "wr0ng=gue55"};
    Start();
    Run("traces on");
    Run("wifi join Office wpa2 Tr0ub4dor&3");
    Run("user eve pa55-of-eve admin");
    Run("password admin eve pa55-of-eve");
    tuva::Check(Get<IProxySettingsControl>()->SetProxyCredentials(u"bob", u"proxy-secret"));
    // Works on a copy of each line, because the password "secret" is too common a word to search
    // for. "password set anna secret" becomes "password set anna pa55-of-anna".
    for (Line line : kStory) {
        if (const auto at = line.command.find("secret"); at != line.command.npos)
            line.command.replace(at, 6, "pa55-of-anna");
        ASSERT_THAT(Live(line.command), testing::ContainsRegex(line.answer)) << line.command;
    }
    RunLong("password check anna wr0ng=gue55");
    for (const char* line : {"portal logout", "portal login ann wr0ng=gue55", "portal anonymous"}) Run(line);
    EXPECT_THAT(Run("portal push ann"), HasSubstr("switched to the account ann"));
    for (const auto& ticket : host().Get<PortalServer>().Read(&PortalSetup::oneTimePasswords))
        secrets.emplace_back(ticket.password);
    // The key in the download link is secret too. It is what follows the "=" in the request.
    for (const auto& request : maker->downloads())
        secrets.push_back(request.target.substr(request.target.find('=') + 1));
    // Six from the list, one one-time password and one download key. With fewer, the search below
    // would pass without looking for them all.
    EXPECT_EQ(secrets.size(), 8);
    Run("reports crash");
    Run("reports traces");
    // The files are read after this, when the product no longer writes to them.
    Stop();

    std::map<std::string, std::string> texts{{"the traces", Traces()}};
    for (const auto& request : maker->reports())
        if (request.path.ends_with(".zip")) texts[request.path] = Unpacked(request.body);
    // The traces and one uploaded archive. Without the archive, the test would say nothing about
    // what is sent.
    EXPECT_EQ(texts.size(), 2);
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        std::string& text = texts[entry.path()] = Read(entry.path());
        // Compression would hide a secret from the search, so the contents replace the raw bytes.
        if (entry.path().extension() == ".zip") text = Unpacked(text);
    }
    for (auto& [where, text] : texts) {
        std::erase(text, '\0');  // also finds UTF-16
        for (const std::string& secret : secrets)
            for (const std::string& form : FormsOf(secret))
                EXPECT_EQ(text.find(form), text.npos) << secret << " as " << form << " in " << where;
    }
}

// --- Packets

// Counts packets to other computers, and all datagrams, because name lookups use them. Works only after
// MoveIntoOwnNetwork, which leaves no route to other computers.
int CountPacketsThatLeave() {
    std::ifstream counters("/proc/self/net/snmp");
    std::map<std::string, int> values;
    // The file has pairs of lines, one with names and one with numbers, and both begin with the
    // protocol. "Ip: Forwarding DefaultTTL" above "Ip: 1 64" gives "Ip:Forwarding" = 1 and
    // "Ip:DefaultTTL" = 64.
    for (std::string names, numbers; std::getline(counters, names) && std::getline(counters, numbers);) {
        std::istringstream name(names), number(numbers);
        std::string protocol, label, value;
        name >> protocol, number >> value;
        while (name >> label && number >> value) values[protocol + label] = std::stoi(value);
    }
    // Throws if a counter is missing, rather than taking it for 0.
    return values.at("Ip:OutNoRoutes") + values.at("Udp:OutDatagrams");
}

// The new network has only the loopback device.
bool MoveIntoOwnNetwork() {
    // The first call needs privileges. The second gets them by also creating a user namespace,
    // which works only in a process with a single thread, such as a forked child.
    if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
    ifreq loopback{};
    std::strcpy(loopback.ifr_name, "lo");
    // The loopback device of a new network is down, and the story's own servers couldn't be
    // reached through it.
    loopback.ifr_flags = IFF_UP | IFF_RUNNING;
    // The socket sends nothing. It only gives ioctl something to work on.
    const int any = socket(AF_INET, SOCK_DGRAM, 0);
    const bool up = ioctl(any, SIOCSIFFLAGS, &loopback) == 0;
    close(any);
    return up;
}

// Tries an address that is reserved for documentation. With no route to it, connect fails at once
// and adds one to the count of packets without a route.
void ConnectElsewhere() {
    sockaddr_in elsewhere{.sin_family = AF_INET, .sin_port = htons(80), .sin_addr = {}, .sin_zero = {}};
    inet_pton(AF_INET, "192.0.2.10", &elsewhere.sin_addr);
    const int any = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_NE(connect(any, reinterpret_cast<sockaddr*>(&elsewhere), sizeof(elsewhere)), 0);
    close(any);
}

struct Life final : StoryTest {
    void TestBody() override {
        SetUp();
        LiveAll();
        // Also covers how the product behaves for a day when its servers are gone.
        maker.reset();
        Run("clock +1d");
        Stop();
        EXPECT_EQ(CountPacketsThatLeave(), 0);
        ConnectElsewhere();
        // Proves that the count notices a packet. Otherwise the 0 above could come from a counter
        // that doesn't work.
        EXPECT_EQ(CountPacketsThatLeave(), 1);
    }
};

TEST(PacketsTest, SendsPacketsOnlyToLoopback) {
    constexpr int kNoNetwork = 77;
    // The child alone moves into the new network, so other tests in this process keep theirs. Its
    // failures reach the parent only through the exit status, where 77 is kept apart from 0 for
    // success and 1 for failure.
    const pid_t story = fork();
    if (story == 0) {
        if (!MoveIntoOwnNetwork()) _exit(kNoNetwork);
        Life().TestBody();
        _exit(testing::Test::HasFailure());
    }
    int status = -1;
    waitpid(story, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == kNoNetwork)
        GTEST_SKIP() << "this computer allows no separate network";
    EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace host
