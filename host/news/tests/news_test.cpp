/*
 * Tests news from the server to the console. `Publish` puts a list on a local server, makes the
 * product fetch it, and returns what the console announces, while the "news" command shows what
 * was stored. The product already runs when a test begins.
 */
#include <regex>

#include "testing/loopback_server.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using namespace testing;

struct NewsTest : ProductTest {
    NewsTest() { Start(); }

    // Publishes items, each given as JSON members without braces. Returns what the console shows, except
    // JSON.
    std::string Publish(const std::vector<std::string>& items) {
        std::string list;
        // Two items become "{...},{...}". The list replaces the earlier one, so tests repeat the
        // old items when they add one.
        for (const std::string& item : items) list += (list.empty() ? "{" : ",{") + item + "}";
        server.On("/index.json", {.body = R"({"items":[{"id":"00112233-4455-6677-8899-aabbccddeeff","content":
            {"type":"f6e5b43b-1d58-4cf2-895c-e6fba746a3d4","value":{"items":[)" +
                                          list + "]}}}]}"});
        return WithoutContents(Run("content news update"));
    }
    static std::string WithoutContents(std::string said) {
        // A dot doesn't match a line break here, so each match stays within one line and the
        // announcements remain.
        return std::regex_replace(said, std::regex("\\{.*\\}\n"), "");
    }

    vesp::LoopbackServer server{"https://ipm.norvane.example"};
};

const std::string kA = R"("contentId":"a","text1":"Hello")", kB = R"("contentId":"b")";

TEST_F(NewsTest, AnnouncesNewsOnceAndKeepsItRead) {
    EXPECT_EQ(Run("news"), "No news.\n");
    EXPECT_THAT(Publish({kA, kB}),
                MatchesRegex("Balloon 0x40020 \"HasUnreadNewsToastS-1-.*\" \\(a, b\\) is listed.\n"));
    // The items are known by now, so the same list brings no second balloon.
    EXPECT_EQ(Publish({kA, kB}), "");
    EXPECT_EQ(Run("news"), "a: Hello (unread)\nb (unread)\n");
    EXPECT_EQ(Run("news read a"), "The item is marked as read.\n");
    // One balloon covers both items, so it goes away with the last unread one; reading "a" alone
    // left it in place.
    EXPECT_THAT(Run("news read b"),
                AllOf(HasSubstr("The item is marked as read.\n"), HasSubstr("is taken down.\n")));
    EXPECT_THAT(Run("news read c"), HasSubstr("unknown news item c"));
    Restart();
    EXPECT_EQ(Run("news"), "a: Hello (read)\nb (read)\n");
}

TEST_F(NewsTest, EscapesControlCharactersInNews) {
    // Decoded, the text would start a new line that looks like a typed command, and then send a
    // terminal control sequence.
    Publish({R"("contentId":"a","text1":"Free\r\n> eula revoke\u001b[2K")"});
    EXPECT_EQ(Run("news"), "a: Free\\x0d\\x0a> eula revoke\\x1b[2K (unread)\n");
}

TEST_F(NewsTest, RepeatsNewsAsOftenAsConfigured) {
    const std::string repeated = R"("contentId":"a","repeatPeriod":24,"repeatCount":2)";
    EXPECT_THAT(Publish({repeated}), HasSubstr("(a) is listed."));
    // After the first showing the item returns twice, each time 25 hours after it was read, just
    // past its period of 24.
    for (int round = 0; round < 2; ++round) {
        Run("news read a");
        EXPECT_EQ(Run("news"), "a (read)\n");
        EXPECT_THAT(Run("clock +25h"), HasSubstr("(a) is listed."));
        EXPECT_EQ(Run("news"), "a (unread)\n");
    }
    Run("news read a");
    // Both repetitions are used up, so the item stays read.
    Run("clock +25h");
    EXPECT_EQ(Run("news"), "a (read)\n");
}

// Items that arrive while news is off are stored but hidden: "b" appears once news is on again.
// "a" was there before, and "c" ignores the user's choice.
TEST_F(NewsTest, HidesNewItemsWhenNewsIsOff) {
    Publish({kA});
    EXPECT_EQ(Run("news off"), "News is off.\n");
    EXPECT_EQ(Publish({kA, kB}), "");
    EXPECT_EQ(Run("news"), "a: Hello (unread)\n");
    Publish({kA, kB, R"("contentId":"c","ignoreUserSettings":true)"});
    Restart();
    EXPECT_EQ(Run("news"), "a: Hello (unread)\nc (unread)\n");
    Run("news on");
    EXPECT_EQ(Run("news"), "a: Hello (unread)\nb (unread)\nc (unread)\n");
}

// Silent mode delays the item instead of dropping it, and it then opens as a notification, not as
// a balloon.
TEST_F(NewsTest, OpensUrgentNewsAfterSilentMode) {
    Run("silent on");
    EXPECT_EQ(Publish({R"("contentId":"a","isAutoOpen":true)"}), "");
    EXPECT_EQ(Run("clock +1h"), "Notification GenericNewsItem (a) opens.\n");
}

}  // namespace
}  // namespace host
