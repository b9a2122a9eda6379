/*
 * Tests the controller that decides when to ask the user for feedback, and the locale pattern
 * matching behind its feature flag. Tests count hits on a trigger until it becomes active, then
 * mark the request as cancelled or completed and move the fake clock through the waiting time. The
 * results are read from the controller, from the events it sends and from its stored section.
 * State has to survive a restart, so several tests restart in the middle.
 */
#include "bl/vpn_features/feedback.h"

#include "bl/features/feature_flags.h"
#include "bl/product/product_locale.h"
#include "feedback_usage.h"
#include "locale_patterns.h"
#include "testing/schedule_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kVpnFeedbackController;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using Trigger = VpnFeedbackTrigger;

// The numbers are also positions in the stored list, so Counts() gives split, Wi-Fi and favourite
// in this order.
constexpr Trigger kSplit{0}, kWiFi{1}, kFavourite{2}, kNone = Trigger::Undefined;
constexpr char kSection[] = "VpnFeedbackTrigger";
constexpr std::chrono::days kWait{30};

// Plays the feature flags, the locale manager and the event listener in one object. An empty
// `patterns` optional stands for a flag that doesn't exist, which differs from a flag with an
// empty text.
struct Surroundings final
    : tuva::Implements<IFeatureFlags, IProductLocaleManager, IVpnFeedbackControllerEvents> {
    result_t GetFeatureValue(std::string_view name, tuva::string8_t& value) override {
        EXPECT_EQ(name, "vesp.bl.VpnFeedbackEnabledLocaleRegexList");
        return patterns ? (value = *patterns, sOk) : tuva::eNotFound;
    }
    result_t GetLocale(tuva::string8_t& locale) override { return locale = "en-US", sOk; }
    result_t OnActiveTriggerChanged(Trigger trigger) override { return heard.push_back(trigger), sOk; }

    result_t IsFeatureEnabled(std::string_view) override { return sFalse; }
    result_t GetLocalizationList(tuva::vector_t<tuva::string8_t>&) override { return tuva::eNotImplemented; }
    bool IsAutoLocalizationDisabled() override { return false; }

    std::optional<tuva::string8_t> patterns = "en-.*";
    std::vector<Trigger> heard;
};

// Registers the controller without asking for it, so a test can still prepare stored values or the
// flag before the first use.
struct FeedbackTest : ScheduleTest {
    FeedbackTest() {
        Put<IFeatureFlags>(around);
        Put<IProductLocaleManager>(around);
        PutEvents<IFeatureFlagsEvents>();
        Register(kVpnFeedbackController);
    }
    tuva::InterfacePtr<IVpnFeedbackController> Feedback() { return Get<IVpnFeedbackController>(); }
    // Returns the result of the last hit; the earlier ones are just checked for failure. With
    // `times` 3, the loop makes two hits and the return statement the third.
    result_t Hit(Trigger trigger, int times = 1) {
        while (--times > 0) tuva::Check(Feedback()->IncrementTrigger(trigger));
        return Feedback()->IncrementTrigger(trigger);
    }
    Trigger Active() {
        Trigger trigger{};
        // Lets pending work finish first, so that the answer reflects it.
        Settle();
        tuva::Check(Feedback()->GetActiveTrigger(trigger));
        return trigger;
    }
    void SetFlag(std::optional<tuva::string8_t> patterns) {
        // The new value has to be in place before the event, because the controller reads the flag
        // in response.
        around->patterns = std::move(patterns);
        Fire(&IFeatureFlagsEvents::OnFeatureFlagsChanged);
        Settle();
    }
    // "hits/shown" for each trigger
    std::string Counts() {
        const auto usage = Stored<VpnFeedbackTriggerInfoList>(kSection, "TriggersUsageInfo").value();
        std::string text;
        for (const auto& info : usage.items)
            text += std::to_string(info.hitsCount) + "/" + std::to_string(info.shownCount) + " ";
        return text;
    }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
};

TEST_F(FeedbackTest, ActivatesOneTriggerAndKeepsCountingTheOthers) {
    Store(kSection, "TriggersUsageInfo", VpnFeedbackTriggerInfoList{{{1, 0}}});
    Subscribe<IVpnFeedbackControllerEvents>(around.get());
    // The stored list had one entry; it is filled up to three, and the existing count is kept.
    EXPECT_EQ(Counts(), "1/0 0/0 0/0 ");
    // The second call finds the count at 0 and leaves it there, still with sOk.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(Feedback()->DecrementTrigger(kSplit), sOk);
    // Wi-Fi needs 15 hits: 14 are not enough, and the next one activates it.
    EXPECT_EQ(Hit(kWiFi, 14), sFalse);
    EXPECT_EQ(Hit(kWiFi), sOk);
    EXPECT_EQ(Hit(kWiFi), sOk);
    // sOk means that some trigger is active, not necessarily this one: Wi-Fi stays active here.
    EXPECT_EQ(Hit(kFavourite, 3), sOk);
    Settle();
    EXPECT_THAT(around->heard, ElementsAre(kWiFi));
    Restart();
    EXPECT_EQ(Active(), kWiFi);
    // Wi-Fi got 16 hits but stays at 15, since an active trigger isn't counted further. Favourite
    // goes on to 3.
    EXPECT_EQ(Counts(), "0/0 15/0 3/0 ");
    EXPECT_EQ(Stored<Trigger>(kSection, "ActiveTrigger"), kWiFi);
}

TEST_F(FeedbackTest, WaitsThirtyDaysBetweenFeedbackRequests) {
    Advance(300ms);  // schedules count whole seconds
    EXPECT_EQ(Hit(kFavourite, 2), sOk);
    EXPECT_EQ(Feedback()->MarkFeedbackCanceled(kFavourite), sOk);
    EXPECT_EQ(Stored<tuva::DateTime>(kSection, "LastFeedbackCompletedTime"), tuva::DateTime::Now());
    // Two hits were enough before, but now the waiting time holds them back. They are still
    // counted and take effect after it.
    EXPECT_EQ(Hit(kFavourite, 2), sFalse);
    EXPECT_EQ(Hit(kSplit, 2), sFalse);
    Restart();
    EXPECT_TRUE(DueIn(0xDFEDDC8F));
    // Stops 100 ms before the end of the wait; the next second goes 900 ms past it.
    Advance(kWait - 100ms);
    EXPECT_EQ(Active(), kNone);
    Advance(1s);
    EXPECT_EQ(Active(), kSplit);

    EXPECT_EQ(Feedback()->MarkFeedbackCompleted(kSplit), sOk);
    EXPECT_EQ(Hit(kSplit, 2), sFalse);
    Advance(kWait + 1s);
    EXPECT_EQ(Active(), kFavourite);
    EXPECT_EQ(Feedback()->MarkFeedbackCanceled(kFavourite), sOk);
    Advance(kWait + 1s);
    EXPECT_EQ(Hit(kFavourite, 2), sFalse);
    // A cancel adds one to the shown count, while a completion brings split to 2 at once. At 2 a
    // trigger isn't activated again. Favourite's six hits end as 2, because a cancel restarts the
    // count.
    EXPECT_EQ(Counts(), "2/2 0/0 2/2 ");

    // Sets the clock back 60 days, so the last request lies about 30 days in the future. Such a
    // time must not block new requests.
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(2 * kWait).count());
    EXPECT_EQ(Hit(kWiFi, 15), sOk);
}

TEST_F(FeedbackTest, FollowsTheFeatureFlag) {
    around->patterns.reset();
    Subscribe<IVpnFeedbackControllerEvents>(around.get());
    // Hits count even without the flag, so the trigger can become active as soon as a pattern
    // fits.
    EXPECT_EQ(Hit(kFavourite, 2), sFalse);
    SetFlag("de-DE");
    EXPECT_THAT(around->heard, IsEmpty());
    SetFlag("de-DE;en-US");
    SetFlag("en-.*");
    SetFlag(std::nullopt);
    SetFlag("en-.*");
    // Changing from one matching list to another sends no event; just the three real changes are
    // heard.
    EXPECT_THAT(around->heard, ElementsAre(kFavourite, kNone, kFavourite));

    // A pattern that can't be compiled matches nothing, so the stored trigger stays inactive.
    around->patterns = "(";
    Restart();
    EXPECT_EQ(Active(), kNone);
}

// Trigger 3 is one past the last valid number. The checks after the loop prove that rejected calls
// change neither the counts, the active trigger nor the time of the last request.
TEST_F(FeedbackTest, RejectsInvalidTriggers) {
    EXPECT_EQ(Hit(kFavourite, 2), sOk);
    using I = IVpnFeedbackController;
    for (const auto operation :
         {&I::IncrementTrigger, &I::DecrementTrigger, &I::MarkFeedbackCanceled, &I::MarkFeedbackCompleted})
        for (const Trigger trigger : {Trigger{3}, kNone})
            EXPECT_EQ((*Feedback().*operation)(trigger), tuva::eInvalidArgument);
    EXPECT_EQ(Active(), kFavourite);
    EXPECT_EQ(Counts(), "0/0 0/0 2/0 ");
    EXPECT_FALSE(Stored<tuva::DateTime>(kSection, "LastFeedbackCompletedTime"));
    EXPECT_THAT(Traces(), HasSubstr("IncrementTrigger INVALID_TRIGGER (3)"));
}

TEST_F(FeedbackTest, MatchesWholeLocalesAndSkipsBadPatterns) {
    const auto match = [&](const std::string& patterns, std::string_view locale) {
        return std::string(FindMatchingPattern(patterns, locale, tracer.get()).value_or("none"));
    };
    EXPECT_EQ(match(";en-.*;;de-DE;", "en-US"), "en-.*");
    EXPECT_EQ(match(";en-.*;;de-DE;", "de-DE"), "de-DE");
    // "de" fits just the start of "de-AT", which is not enough.
    EXPECT_EQ(match("en-.*;de-DE;de", "de-AT"), "none");
    // An empty entry is skipped, although as an expression it would match an empty locale.
    EXPECT_EQ(match("", ""), "none");

    const auto repeated = [](std::string_view text, int times) {
        std::string all;
        while (times-- > 0) all += text;
        return all;
    };
    // Covers a syntax error, 500 nested groups, nested repetitions that invite endless
    // backtracking, and a pattern of 400,000 characters. Each has to be given up without losing
    // the good pattern behind it.
    for (const std::string& bad :
         {std::string("en-["), repeated("(", 500) + repeated(")", 500),
          repeated("(", 40) + ".*" + repeated(")*", 40) + "x", repeated("a?", 200'000)}) {
        // Remembers the length of the trace, so that a message about an earlier pattern can't
        // satisfy the check.
        const std::size_t before = Traces().size();
        EXPECT_EQ(match(bad + ";en-US", "en-US"), "en-US");
        EXPECT_THAT(Traces().substr(before), HasSubstr("Skip locale pattern")) << bad.substr(0, 50);
    }
}

}  // namespace
}  // namespace bl::vpn_features
