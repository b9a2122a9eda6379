/*
 * Tests the console from the matching of words up to whole commands. The plain tests call Fits,
 * Commands and PlainWords directly, while those on ConsoleTest run lines against a product and
 * mostly compare the exact output, so a change of wording there must be made here too.
 */
#include "host/process/require.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using testing::ContainsRegex;
using testing::StartsWith;

TEST(WordsTest, MatchesArgumentsWithDeclaredWords) {
    // Each row has a declaration, lines that fit and lines that don't. A "|" without spaces joins
    // single words: "add|remove ID" needs an ID after either. With spaces it separates whole
    // alternatives, so in "on|off | hide ID | reset" the line "on 1" fails.
    const struct {
        const char* declared;
        std::vector<const char*> good, bad;
    } cases[] = {
        {"", {""}, {"x"}},
        {"NAME on|off", {"a on", "on off", "\"a b\" on"}, {"", "a", "a loud", "a on on"}},
        {"[add|remove ID]", {"", "add 1", "remove 1"}, {"add", "1", "add 1 2"}},
        {"[on|off | hide ID | reset]", {"", "off", "hide 1", "reset"}, {"hide", "on 1", "reset 1"}},
        {"[PLACE] [via [PLACE]]",
         {"", "us", "via", "via nl", "us via", "us via nl"},
         {"us nl", "us via nl de"}},
        {"TEXT...", {"a", "a b c"}, {""}},
        {"N [on|off...]", {"1", "1 off", "1 on off on"}, {"on off maybe"}},
        {"off|HOST:PORT", {"off", "a:1"}, {""}},
    };
    for (const auto& [declared, good, bad] : cases) {
        // Split comes first, so the quoted "a b" counts as one NAME.
        for (const char* line : good) EXPECT_TRUE(Fits(declared, Split(line))) << declared << ": " << line;
        for (const char* line : bad) EXPECT_FALSE(Fits(declared, Split(line))) << declared << ": " << line;
    }
}

TEST(CommandsTest, RejectsTheSameCommandInTwoFolders) {
    constexpr Command kDance[] = {{"dance"}};
    // Both packages share one table, so "dance" is declared twice.
    const Package one{.commands = kDance}, other = one;
    const Package* const both[] = {&one, &other};
    EXPECT_THROW(Commands{both}, std::logic_error);
}

using ConsoleTest = ProductTest;

TEST_F(ConsoleTest, ReportsErrorsInOneLine) {
    Start();
    // An unknown command, an error from within a command and a misfit of words each have their own
    // form. A blank line prints nothing.
    EXPECT_EQ(Run("dance"), "Unknown command \"dance\". Try \"help\".\n");
    EXPECT_EQ(Run("clock soon"), "clock: expected a duration, such as +2h, +30m, or +1d\n");
    EXPECT_EQ(Run("events loud"), "Usage: events [on|off]\n");
    EXPECT_EQ(Run("  "), "");
}

TEST_F(ConsoleTest, TreatsTabsAndCarriageReturnsAsSpaces) {
    Start();
    // Lines from a file with Windows line endings end in "\r", which must not become part of "de".
    EXPECT_EQ(Run("\tlocale\tde\r"), "The product's language is de.\n");
}

TEST_F(ConsoleTest, RejectsCommandsThatWouldBreakTheMachine) {
    Start();
    // A million days are more than 2,700 years.
    EXPECT_EQ(Run("clock +1000000d"), "clock: the clock can't go beyond the year 2099\n");
    EXPECT_EQ(Run("products remove Vesp"), "products: the product can't remove itself\n");
}

TEST(PlainWordsTest, OmitsSourceLocationsAndCallStacks) {
    const winapi::Machine machine;
    EXPECT_EQ(PlainWords(tuva::CheckResultFailedException(tuva::eOutOfSpace)), "Out of space");
    EXPECT_EQ(PlainWords(tuva::ResultCodeException(tuva::eNotFound, u"no key")), "no key: Not found");
    EXPECT_EQ(PlainWords(tuva::CheckFailedException()), "a check failed");
    EXPECT_EQ(PlainWords(std::runtime_error("one\ntwo")), "one");
}

TEST_F(ConsoleTest, ShowsTheUsageForExtraOrMissingWords) {
    Start();
    // "stop" takes no words, so it must be rejected before it runs. The last check confirms that
    // the product is still up.
    EXPECT_FALSE(console().Run("stop now"));
    EXPECT_EQ(Settle(), "Usage: stop\n");
    EXPECT_EQ(Run("machine disk"),
              "Usage: machine\nUsage: machine disk SERIAL\n"
              "Usage: machine windows BUILD\nUsage: machine driver on|off\n"
              "Usage: machine location on|off\n");
    EXPECT_TRUE(host().isRunning());
}

TEST_F(ConsoleTest, ListsCommandsBySubjectAndExplainsOne) {
    // There is no Start here: help must work before the product runs.
    const std::string help = Run("help");
    EXPECT_THAT(help, HasSubstr("\nConsole\n  help [COMMAND]                      List the commands"));
    EXPECT_THAT(help, HasSubstr("\n  disconnect                          Disconnect the VPN\n"));
    EXPECT_THAT(Run("help clock"), StartsWith("clock +TIME: Move the machine's clock forward\n"
                                              "  Examples: "));
    EXPECT_EQ(Run("help dance"), "help: unknown command\n");
}

TEST_F(ConsoleTest, SortsStatusLinesByRank) {
    Start();
    // "Failure" has rank 0 but isn't expected, because an empty text prints no line.
    EXPECT_THAT(Run("status"),
                ContainsRegex("^VPN: .*\nNetwork: .*\nWi-Fi: .*\nProduct: .*\nState: .*\nUI: "));
}

}  // namespace
}  // namespace host
