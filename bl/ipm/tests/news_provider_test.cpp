#include <regex>

#include "content.h"
#include "news_fixture.h"
#include "stored_news.h"

namespace bl::ipm {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr std::uint32_t kTryRepeat = 0xFD651DAD;

struct NewsProviderTest : NewsFixture {
    struct Sink final : tuva::Implements<IIpmNewsProviderEvents> {
        result_t OnNewsChanged() override { return ++changes, sOk; }
        std::atomic<int> changes = 0;
    };

    int Changes() {
        Settle();
        return sink->changes.exchange(0);
    }
    std::string TagOf(const GenericNewsItem& item) {
        tuva::string8_t tag;
        EXPECT_EQ(Provider()->GetNewsItemTag(item, tag), sOk);
        return std::string(tag);
    }
    std::string Dates(std::string_view user = kAnna) {
        tuva::vector_t<GenericNewsItem> news;
        EXPECT_EQ(Provider(user)->GetNews(news), sOk);
        std::string dates;
        for (const GenericNewsItem& item : news) dates += std::string(item.creationDate) + " ";
        return dates;
    }

    const InterfacePtr<Sink> sink = tuva::Make<Sink>();
};

TEST_F(NewsProviderTest, ListsNewsAccordingToTheSettings) {
    constexpr IpmNewsFlags kOn, kNoSimple{.enableSimpleNews = false}, kOff{.enableNews = false};
    const tuva::vector_t<NewsItem> kItems = {{.contentId = "plain"},
                                             {.contentId = "auto", .isAutoOpen = true},
                                             {.contentId = "forced", .ignoreUserSettings = true}};
    const struct {
        IpmNewsFlags system, user;
        bool hadAll;
        const char* listed;
        std::vector<std::string> told;
    } cases[] = {
        {kOn, kOn, false, "plain auto forced ", {}},    {kOn, kNoSimple, false, "forced ", {}},
        {kNoSimple, kOn, true, "plain forced ", {}},    {kOn, kOff, false, "forced ", {"3 plain", "3 auto"}},
        {kOff, kOn, true, "plain forced ", {"3 auto"}},
    };
    int number = 0;
    for (const auto& [system, user, hadAll, listed, told] : cases) {
        const std::string sid = "S-1-" + std::to_string(++number);
        SCOPED_TRACE(sid);
        const auto settings = Get<IIpmUserPreferencesPersistentStorage>();
        Publish(kItems);
        EXPECT_EQ(settings->SetSystemGlobalSettings({}), sOk);
        if (hadAll) Listed(sid);
        EXPECT_EQ(settings->SetSystemGlobalSettings(system), sOk);
        EXPECT_EQ(Preferences(sid)->SetUserSettings(user), sOk);
        EXPECT_EQ(Listed(sid), listed);
        EXPECT_EQ(this->told->Take(), told);
    }
}

TEST_F(NewsProviderTest, ShowsReadNewsAgainAfterItsRepeatPeriod) {
    const NewsItem once{.contentId = "once"},
        twice{.contentId = "twice", .repeatPeriod = 24, .repeatCount = 2};
    Publish({once, twice});
    StartDelayed();
    Subscribe<IIpmNewsProviderEvents>(sink.get());
    tuva::vector_t<GenericNewsItem> news;
    ASSERT_EQ(Provider()->GetNews(news), sOk);
    EXPECT_EQ(TagOf(news[0]), "once#S-1-5-21-1");
    EXPECT_EQ(TagOf(news[1]), "twice#S-1-5-21-1#0");

    for (const GenericNewsItem& item : news) Read(item);
    EXPECT_EQ(Changes(), 2);
    EXPECT_THAT(told->Take(), ElementsAre("5 once", "read once", "read twice"));
    EXPECT_EQ(Listed(), "(once) (twice) ");
    EXPECT_EQ(Listed(kBert), "once twice ");
    EXPECT_EQ(DueIn(kTryRepeat), 24h);

    Advance(24h);  // exactly when the mark expires
    EXPECT_GT(Changes(), 0);
    EXPECT_EQ(Listed(), "(once) twice ");
    EXPECT_EQ(TagOf(news[1]), "twice#S-1-5-21-1#1");
    Advance(1s);
    EXPECT_EQ(DueIn(kTryRepeat), std::nullopt);

    Read(news[1]);
    Restart();
    Advance(24h);
    EXPECT_EQ(Listed(), "(once) twice ");
    told->Take();
    Read(news[1]);
    EXPECT_THAT(told->Take(), ElementsAre("5 twice", "read twice"));
    EXPECT_EQ(DueIn(kTryRepeat), std::nullopt);
}

TEST_F(NewsProviderTest, LimitsExtremeRepeatPeriods) {
    const std::pair<std::int32_t, const char*> cases[] = {
        {INT32_MAX, "(a) "}, {1'000'000, "(a) "}, {-1, "a "}, {INT32_MIN, "a "}};
    Publish({{.contentId = "a"}});
    for (const auto& [period, listed] : cases) {
        const std::string sid = "S-1-" + std::to_string(period);
        Read({.contentId = "a", .repeatPeriod = period, .repeatCount = 1}, sid);
        EXPECT_EQ(Listed(sid), listed) << period;
    }
}

TEST_F(NewsProviderTest, DatesNewsByWhenTheUserFirstReceivedIt) {
    Publish({{.contentId = "a", .creationDate = "long ago"}});
    EXPECT_EQ(Dates(), "long ago ");
    StartDelayed();
    Subscribe<IIpmNewsProviderEvents>(sink.get());
    engine->Tell();
    EXPECT_EQ(Changes(), 1);
    const std::string first = Dates();
    EXPECT_TRUE(std::regex_match(first, std::regex(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z )"))) << first;

    Advance(1h);
    EXPECT_EQ(Dates(), first);
    EXPECT_NE(Dates(kBert), first);
    Publish({});
    EXPECT_EQ(Dates(kBert), "");
    Publish({{.contentId = "a"}});
    EXPECT_EQ(Dates(), first);

    stopping = true;  // no content is available then
    EXPECT_EQ(Dates(), "");
    stopping = false;
    Restart();
    EXPECT_EQ(Dates(), first);
}

TEST_F(NewsProviderTest, StoresNothingWhenAQueryChangesNothing) {
    Publish(Numbered(3));
    StartDelayed();
    engine->Tell();
    Settle();
    Listed();
    const std::size_t before = Traces().size();
    Listed();
    EXPECT_EQ(Traces().find("Set persistent value", before), std::string::npos);
}

TEST_F(NewsProviderTest, ReturnsErrorsOfTheEngineAndTheStorage) {
    engine->contentResult = tuva::eNetworkError;
    tuva::vector_t<GenericNewsItem> news;
    ContentArrayPtr contents;
    EXPECT_EQ(Provider()->GetNews(news), tuva::eNetworkError);
    EXPECT_EQ(Provider()->GetNewsContents(contents), tuva::eNetworkError);
    machine.Fail("RegSetValueExW", {.error = 5});
    EXPECT_EQ(Provider()->MarkNewsItemAsRead({.contentId = "a"}), tuva::eAccessDenied);
    EXPECT_THAT(told->Take(), ElementsAre());
}

TEST_F(NewsProviderTest, ListsNewsWhenTheDiskIsFull) {
    Publish({{.contentId = "a"}});
    Listed(kBert);  // creates the logics
    machine.Fail("RegSetValueExW", {.error = 112});
    EXPECT_EQ(Listed(), "a ");
}

TEST_F(NewsProviderTest, CopiesAllFieldsToNewsContents) {
    Publish({{.contentId = "a", .attribute = 7, .severity = 3, .text1 = u"1", .text2 = u"2", .text3 = u"3"}});
    ContentArrayPtr contents;
    ASSERT_EQ(Provider()->GetNewsContents(contents), sOk);
    ContentPtr item;
    ASSERT_EQ(contents->GetItem(0, item), sOk);
    tuva::any_struct_t content;
    EXPECT_EQ(item->GetContent(content), sOk);
    const GenericNewsItem expected{
        .contentId = "a", .attribute = 7, .severity = 3, .text1 = u"1", .text2 = u"2", .text3 = u"3"};
    EXPECT_TRUE(tuva::Equal(content.view(), tuva::any_struct_t(expected).view()));
    EXPECT_EQ(item->IsNotDefaultContent(), 1u);
}

}  // namespace
}  // namespace bl::ipm
