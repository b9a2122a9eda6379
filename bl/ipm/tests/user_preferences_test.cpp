#include "news_fixture.h"
#include "stored_news.h"
#include "tuva/windows/token.h"

namespace bl::ipm {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using tuva::DateTime;

DateTime In(std::chrono::seconds time) {
    return DateTime(DateTime::Now().ticks() + time.count() * DateTime::kPerSecond);
}

struct UserPreferencesTest : NewsFixture {
    struct Sink final : tuva::Implements<IIpmUserPreferencesEvents>, Log {
        result_t OnIpmPreferencesChanged() override {
            EXPECT_FALSE(tuva::windows::RevertToSelfScope().caller());
            return Add("changed"), sOk;
        }
        result_t OnIpmContentReadExpirationChanged(DateTime next) override {
            return Add(next.IsValid()
                           ? std::to_string((next.ticks() - DateTime::Now().ticks()) / DateTime::kPerSecond)
                           : "never"),
                   sOk;
        }
    };

    UserPreferencesTest() { Subscribe<IIpmUserPreferencesEvents>(sink.get()); }

    bool IsRead(std::string_view id, std::string_view user = kAnna) {
        bool read = false;
        EXPECT_EQ(Preferences(user)->IsMarkedAsRead(id, read), sOk);
        return read;
    }
    std::uint32_t TimesRead(std::string_view id) {
        std::uint32_t count = 99;
        EXPECT_EQ(Preferences()->GetReadRepeatCount(id, count), sOk);
        return count;
    }
    std::size_t Marks(std::size_t kind) {
        const auto data = Stored<IpmNewsAllMarksData>("IpmUserPreferencesPersistentStorage", "MarkedIpmNews");
        return data->usersData.at(0).markLists.at(kind).contentList.size();
    }
    std::string Flags(std::string_view user = kAnna) {
        IpmNewsFlags flags;
        EXPECT_EQ(Preferences(user)->GetUserSettings(flags), sOk);
        return std::string(flags.enableNews ? "N" : "-") + (flags.enableSimpleNews ? "S" : "-");
    }

    const InterfacePtr<Sink> sink = tuva::Make<Sink>();
};

TEST_F(UserPreferencesTest, KeepsReadMarksUntilTheyExpire) {
    DateTime next;
    EXPECT_EQ(Get<IIpmUserPreferencesPersistentStorage>()->GetNextMarkExpirationTime(next), tuva::sFalse);
    EXPECT_FALSE(next.IsValid());

    EXPECT_EQ(Preferences()->MarkIpmContentAsReadUntil("a", In(1h)), sOk);
    EXPECT_EQ(Preferences()->MarkIpmContentAsReadUntil("a", In(2h)), sOk);
    EXPECT_EQ(Preferences(kBert)->MarkAsRead("b"), sOk);
    EXPECT_THAT(sink->Take(), ElementsAre("changed", "3600", "changed", "3600"));
    EXPECT_TRUE(IsRead("a") && IsRead("b", kBert));
    EXPECT_FALSE(IsRead("b") || IsRead("A"));

    Restart();
    Subscribe<IIpmUserPreferencesEvents>(sink.get());
    EXPECT_TRUE(IsRead("a"));
    Advance(1h);
    EXPECT_FALSE(IsRead("a"));
    EXPECT_EQ(TimesRead("a"), 1);
    EXPECT_EQ(Preferences()->MarkAsRead("a"), sOk);
    EXPECT_EQ(TimesRead("a"), 2);
    EXPECT_EQ(Preferences()->GetReadExpiration("a", next), sOk);
    EXPECT_FALSE(next.IsValid());
    EXPECT_THAT(sink->Take(), ElementsAre("changed", "never"));

    EXPECT_EQ(Preferences()->MarkAsAccepted("a"), sOk);
    EXPECT_EQ(Preferences()->MarkAsNeverShowAgain("a"), sOk);
    EXPECT_THAT(sink->Take(), ElementsAre());
}

TEST_F(UserPreferencesTest, StoresChangesAsTheServiceNotAsTheCaller) {
    Preferences();
    tuva::windows::AccessToken caller;
    tuva::Check(tuva::windows::OpenEffectiveToken(caller));
    const tuva::windows::ImpersonationScope asCaller(caller);
    EXPECT_EQ(Preferences()->MarkAsRead("a"), sOk);
    EXPECT_EQ(Preferences()->SetUserSettings({.enableNews = false}), sOk);
    EXPECT_THAT(sink->Take(), ElementsAre("changed", "never", "changed"));
    EXPECT_TRUE(tuva::windows::RevertToSelfScope().caller());

    machine.Fail("RegSetValueExW", {.error = 5});
    EXPECT_TRUE(Failed(Preferences()->MarkAsRead("b")));
    EXPECT_FALSE(IsRead("b"));
    EXPECT_EQ(Preferences()->MarkAsRead("b"), sOk);
    Restart();
    EXPECT_TRUE(IsRead("a") && IsRead("b"));
}

TEST_F(UserPreferencesTest, RemovesMarksOfWithdrawnNewsWhenThereAreTooMany) {
    enum : std::size_t { kRead = 0, kAccepted = 1 };
    const auto mark = [&](int count) {
        for (int id = 0; id < count; ++id) EXPECT_EQ(Preferences()->MarkAsRead(std::to_string(id)), sOk);
    };
    Publish(Numbered(101));
    mark(101);
    EXPECT_EQ(Marks(kRead), 101);

    // Without content, the logic can't tell which items were withdrawn.
    engine->contentResult = tuva::eNetworkError;
    mark(102);
    engine->contentResult = sOk;
    engine->contents.clear();
    mark(103);
    EXPECT_EQ(Marks(kRead), 103);

    Publish(Numbered(5));
    mark(104);
    EXPECT_EQ(Marks(kRead), 5);

    std::vector<tuva::string8_t> ids;
    for (const NewsItem& item : Numbered(101)) ids.push_back(item.contentId);
    EXPECT_EQ(Preferences()->MarkAllAsAccepted(ids), sOk);
    EXPECT_EQ(Marks(kAccepted), 5);
}

TEST_F(UserPreferencesTest, KeepsOtherUsersMarksWhenOneUsersMarksAreDamaged) {
    const tuva::vector_t<MarkedIpmContentList> read(5, {{{"a", In(1h), 1}}});
    Store("IpmUserPreferencesPersistentStorage", "MarkedIpmNews",
          IpmNewsAllMarksData{{{kAnna, {}}, {kBert, read}}});
    Restart();
    bool marked = false;
    EXPECT_TRUE(Failed(Preferences()->IsMarkedAsRead("a", marked)));
    EXPECT_TRUE(Failed(Preferences()->MarkAsRead("a")));
    EXPECT_TRUE(IsRead("a", kBert));
    DateTime next;
    EXPECT_EQ(Get<IIpmUserPreferencesPersistentStorage>()->GetNextMarkExpirationTime(next), sOk);
}

TEST_F(UserPreferencesTest, StoresSettingsThroughTheHost) {
    EXPECT_EQ(Flags(), "NS");
    EXPECT_EQ(Preferences()->SetUserSettings({.enableSimpleNews = false}), sOk);
    EXPECT_EQ(Preferences()->SetUserSettings({.enableNews = false}), sOk);
    EXPECT_EQ(
        Get<IIpmUserPreferencesPersistentStorage>()->SetSystemGlobalSettings({.enableSimpleNews = false}),
        sOk);
    EXPECT_THAT(sink->Take(), ElementsAre("changed", "changed", "changed"));
    EXPECT_EQ(Flags(), "-S");
    EXPECT_EQ(Flags(kBert), "NS");
    IpmNewsFlags system;
    EXPECT_EQ(Get<IIpmUserPreferencesPersistentStorage>()->GetSystemGlobalSettings(system), sOk);
    EXPECT_FALSE(system.enableSimpleNews);
    EXPECT_EQ(Preferences()->ResetUserSettings(), sOk);
    EXPECT_EQ(Flags(), "NS");

    machine.Fail("WriteFile", {.error = 112});
    EXPECT_TRUE(Failed(Preferences()->SetUserSettings({.enableNews = false})));
    EXPECT_EQ(Flags(), "NS");
}

}  // namespace
}  // namespace bl::ipm
