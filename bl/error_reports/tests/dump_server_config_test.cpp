/*
 * Checks how a server configuration in XML decides where a report is sent. Most of the tests build
 * a document from fragments and pass it to Choose, which parses it and asks for the URL for one
 * fixed version. They cover the choice between overlapping version ranges, the weighted choice
 * between servers, and the treatment of malformed, deeply nested or wrongly encoded documents. The
 * last test covers the step before this, in which the installed version and hotfix become the
 * product's description.
 */
#include "dump_server_config.h"

#include <map>

#include "testing/machine_fixture.h"
#include "tuva/text.h"
#include "winapi/machine/clock.h"

namespace bl::error_reports {
namespace {

using namespace std::chrono_literals;
using Type = DumpServerReportType;

// Returns the URL for reports from version 21.0.1.5 with its third hotfix: empty if they aren't wanted.
std::string Choose(const std::string& products, Type type = Type::Product) {
    tuva::string16_t url;
    // The comment before the root holds something that looks like a start tag, so each call also
    // shows that it isn't taken for an element.
    const DumpServerConfig config("<?xml version=\"1.0\"?><!-- <a> --><c>" + products + "</c>");
    const tuva::result_t result =
        config.CheckDumpServerConfig({.name = "VESP", .version = {21, 0, 1, 5, 2}}, type, url);
    // An empty URL must come with eNotFound, and a URL with success.
    EXPECT_EQ(result, url.empty() ? tuva::eNotFound : tuva::sOk);
    return std::string(tuva::text::Utf16ToUtf8(url));
}

// The only server has chance 1, so the URL is certain once this product entry is selected.
std::string Offer(const std::string& range, const std::string& url, const std::string& more = "") {
    return "<Product name='VESP' version='" + range + "' " + more + "><Report type='product'><s url='" + url +
           "' chance='1'/></Report></Product>";
}

struct DumpServerConfigTest : MachineFixture {};

TEST_F(DumpServerConfigTest, PrefersTheVersionRangeWithTheHighestStart) {
    EXPECT_EQ(Choose(Offer("21.0-21.0", "wide") + Offer("21.0.1.0-21.0.9.0", "narrow")), "narrow");
    EXPECT_EQ(Choose(Offer("21.0.1.5", "first") + Offer("21.0.1.5", "second")), "first");
    // Both 20.1 ranges start later than 20, and the one listed first wins. Its end, 21.0.1.5.2,
    // equals the version asked for, so the end belongs to the range.
    EXPECT_EQ(Choose(Offer("20", "wide") + Offer("20.1-21.0.1.5.2", "near") + Offer("20.1-22", "far")),
              "near");
    // The fifth part is the hotfix: a range from 3 starts just after the requested 2, and one up
    // to 1 ends just before it.
    EXPECT_EQ(Choose(Offer("21.0.1.5.3-22", "later")), "");
    EXPECT_EQ(Choose(Offer("20-21.0.1.5.1", "earlier") + Offer("", "empty")), "");
    EXPECT_EQ(Choose(Offer("21", "other", "customization='x'") + Offer("21", "own", "customization=''")),
              "own");
    EXPECT_EQ(Choose("<Product name='vesp'/><Product/>"), "");
    // Without a version attribute the entry applies to this version, unlike the empty attribute
    // above.
    EXPECT_EQ(Choose("<Product name='VESP'><Report type='setup'><s chance='1' url='all'/></Report></Product>",
                     Type::Setup),
              "all");
    // Only the best match counts.
    EXPECT_EQ(
        Choose(Offer("21.0.1.5", "x") + "<Product name='VESP'><Report type='bsod'/></Product>", Type::Bsod),
        "");
}

TEST_F(DumpServerConfigTest, ChoosesAServerByItsChanceOnceASecond) {
    const auto choose = [](const std::string& servers) {
        return Choose("<Product name='VESP'><Report type='product'>" + servers + "</Report></Product>");
    };
    // A missing or negative chance or a missing URL gives no server. In the last case one bad
    // server also rules out the good one beside it.
    for (const char* none : {"", "<s url='a'/>", "<s url='a' chance='-1'/>", "<s chance='1'/>",
                             "<s url='a' chance='1'/><s url='b' chance='-1'/>"})
        EXPECT_EQ(choose(none), "") << none;
    // The chances add up to 4,294,967,294, which is more than a signed 32-bit sum can hold. The
    // server with chance 0 isn't chosen.
    EXPECT_EQ(
        choose("<s url='a' chance='0'/><s url='b' chance='2147483647'/><s url='c' chance='2147483647'/>"),
        "b");

    std::map<std::string, int> counts;
    // Each round takes exactly one second, and the choice must hold for its first 999 ms. With
    // chances 1 and 3, about 100 and 300 of the 400 rounds are expected. The tolerance of 30 is
    // about three and a half standard deviations.
    for (int i = 0; i < 400; ++i) {
        const std::string servers = "<s url='a' chance='1'/><s url='b' chance='3'/>";
        const std::string chosen = choose(servers);
        machine.clock().Advance(999ms);
        EXPECT_EQ(choose(servers), chosen);
        machine.clock().Advance(1ms);
        ++counts[chosen];
    }
    EXPECT_NEAR(counts["a"], 100, 30);
    EXPECT_NEAR(counts["b"], 300, 30);
}

TEST_F(DumpServerConfigTest, RejectsDamagedAndDeeplyNestedDocuments) {
    const auto nested = [](int depth, const std::string& begin) {
        std::string text;
        for (int i = 0; i < depth; ++i) text += begin;
        for (int i = 0; i < depth; ++i) text += "</a>";
        return text;
    };
    // A depth of 100 is accepted and 101 is not. The empty element inside the innermost level
    // doesn't count as a further level.
    EXPECT_NO_THROW(DumpServerConfig{nested(100, "<a b='>'><!-- > --><c/>")});
    // These documents contain text that resembles end tags, comments or references. A depth count
    // misled by it would take a document with 200,000 levels for a shallow one.
    for (const std::string& hidden :
         {nested(101, "<a>"), nested(200'000, "<a b=c><![CDATA[</a>]]>"),
          nested(200'000, "<a><?x </a>?><!x </a>"), nested(200'000, "<a b='</a>'>"),
          std::string("<?xml version='><!--'?>") + nested(200'000, "<a>"), nested(200'000, "<\x7F>"),
          nested(200'000, "<a>&#</a>#1;"), nested(200'000, "<a b='&#'/>#1;'>")})
        EXPECT_THROW(DumpServerConfig{hidden}, tuva::Exception) << hidden.substr(0, 50);
    // The HTML page has balanced tags, and still it must not pass for a configuration.
    for (const char* damaged :
         {"", "text", "<c>", "<c></d>", "<!-- -->", "<!DOCTYPE html><HTML><body>Maintenance</body></HTML>"})
        EXPECT_THROW(DumpServerConfig{damaged}, tuva::Exception) << damaged;
}

TEST_F(DumpServerConfigTest, ReadsDocumentsThatAreNotUtf8) {
    // The byte C3 starts a two-byte UTF-8 sequence, but a quote or a tag follows. Neither may be
    // swallowed as its second byte, or the offer after it would be lost.
    EXPECT_EQ(Choose("<x a='\xC3'>\xC3</x>" + Offer("21", "own")), "own");
    EXPECT_NO_THROW(DumpServerConfig{"\xEF\xBB\xBF<c>\xE4</c>"});
}

TEST_F(DumpServerConfigTest, DescribesTheInstalledVersionAndHotfix) {
    // A letter of either case counts from a = 0, so "C" gives 2 and "z" gives 25. A digit gives
    // its value, and an empty or unknown hotfix gives 0.
    for (const auto& [hotfix, number] : {std::pair{u"", 0}, {u"C", 2}, {u"z", 25}, {u"7", 7}, {u"-", 0}}) {
        const auto product = DescribeProduct(u"21.3.10.391", hotfix);
        EXPECT_EQ(product.name, "VESP");
        EXPECT_EQ(product.version, (DumpServerVersion{21, 3, 10, 391, std::uint16_t(number)}));
    }
    EXPECT_THROW(DescribeProduct(u"21.3.10", u""), tuva::CheckFailedException);
}

}  // namespace
}  // namespace bl::error_reports
