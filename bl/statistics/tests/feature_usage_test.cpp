/*
 * Runs the feature usage controls against fake services. Events added through a control, or put
 * into storage by Leave, wait there until StartDelayed, Finish, the daily timer or an update check
 * turns them into packets for the fake transport. Events reads what is still stored, while Sent
 * and TakePackets take what has left, so a test sees on which side an event is. Restart imitates a
 * new run over the same storage, and Finish answers eNotReady until StartDelayed has been called.
 */
#include <nlohmann/json.hpp>

#include "bl/product/system_user_id.h"
#include "bl/updater/update_check.h"
#include "statistics_fixture.h"
#include "tuva/text.h"
#include "tuva/variant.h"
#include "winapi/machine/accounts.h"

namespace bl::statistics {
namespace {

using namespace std::chrono_literals;
using Json = nlohmann::ordered_json;
using testing::UnorderedElementsAre;
using tuva::any_struct_t;

constexpr std::uint32_t kDaily = 0xB906E4CD;

// Can carry a view in three places, which the view counting must search: `view`, an element of
// `more`, or `held`.
struct Details {
    tuva::string16_t text;
    tuva::vector_t<std::uint32_t> numbers = {};
    tuva::vector_t<any_struct_t> more = {};
    std::optional<UiViewIdentity> view = {};
    tuva::variant_t held = {};
    TUVA_RECORD(Details, 0x1, text, numbers, more, view, held)
};

// Gives id 7 for any SID and keeps the SID, so a test can check whose it was.
struct FakeUsers final : tuva::Implements<ISystemUserIdProvider> {
    result_t GetSystemUserId(std::string_view sid, std::uint16_t& id) override {
        return asked = sid, id = 7, sOk;
    }
    std::string asked;
};

struct FeatureUsageTest : FeatureUsageFixture {
    // Stores events of `bytes` bytes, as an earlier run would.
    void Leave(std::string_view feature, int count = 1, std::size_t bytes = 8) {
        std::uint32_t size = 0;
        // The frame {"a":""} takes 8 bytes, so `bytes` must be at least 8: 10 gives {"a":"xx"},
        // while 7 would wrap the unsigned subtraction.
        while (count-- > 0)
            tuva::Check(
                Storage()->AppendAction(feature, "{\"a\":\"" + std::string(bytes - 8, 'x') + "\"}", size));
    }
    void Set(std::string_view feature, const char* name, const char* value) {
        tuva::Check(Storage()->SetSetting(feature, {name, value}));
    }
    // Returns "feature:number of events" for each packet since the last call.
    std::vector<std::string> Sent() {
        std::vector<std::string> lines;
        for (const Packet& packet : TakePackets())
            lines.push_back(std::string(packet.feature) + ":" +
                            std::to_string(Parse(packet.eventsJson)["Context"].size()));
        return lines;
    }
    static Json Parse(std::string_view text) { return Json::parse(text); }

    InterfacePtr<IProtectionUsageControl> UiControl() {
        InterfacePtr<IProtectionUsageControl> control;
        tuva::Check(Factory()->CreateProtectionUsageControl(u"Vpn", control));
        return control;
    }
    InterfacePtr<IStructuredFeatureUsageControl> StructuredControl(std::u16string_view feature) {
        InterfacePtr<IStructuredFeatureUsageControl> control;
        tuva::Check(Factory()->CreateStructuredFeatureUsageControl(feature, control));
        return control;
    }
    std::pair<std::uint32_t, ViewAge> Views(std::string_view id) {
        InterfacePtr<IUiTechnicalStatisticsControl> control;
        tuva::Check(Factory()->CreateUiTechnicalStatisticsControl(control));
        // 99 shows up if GetViewCounter writes nothing. A count of zero comes with sFalse, but the
        // age with sOk even for a view never seen.
        std::pair<std::uint32_t, ViewAge> views{99, {}};
        const result_t counted = control->GetViewCounter(id, views.first);
        EXPECT_EQ(counted, views.first > 0 ? sOk : sFalse);
        EXPECT_EQ(control->GetViewAge(id, views.second), sOk);
        return views;
    }
};

// --- Recording

TEST_F(FeatureUsageTest, SendsStoredEventsUnchangedInOnePacket) {
    environment->Set(u"ZivaId", u"4711");
    const Details details{u"t", {2, 1}};
    EXPECT_EQ(Control(u"Console")->AddEvent(u"Theme", u"dark"), sOk);
    EXPECT_EQ(
        StructuredControl(u"Console")->AddData(u"Menu", u"Open", {&details, &tuva::DescriptorOf<Details>()}),
        sOk);
    const auto events = Events("Console");
    const std::string now = std::to_string(tuva::DateTime::Now().ToEpochSeconds());
    // The id is generated, so its shape is checked and its value reused below. Two controls of
    // different kinds share it, and their sequence numbers run on from 0 to 1.
    const std::string id = Parse(events.at(0))["id"];
    EXPECT_THAT(id, testing::MatchesRegex("[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"));
    EXPECT_EQ(std::string(events[0]),
              R"({"key":"Theme","value":"dark","timestamp":)" + now + R"(,"sequence":0,"id":")" + id + "\"}");
    // The empty `view` is left out of the JSON, whereas the empty `more` and `held` appear as []
    // and {}.
    EXPECT_EQ(
        std::string(events.at(1)),
        R"({"source":"Menu","action":"Open","timestamp":)" + now + R"(,"sequence":1,"id":")" + id +
            R"(","user":"","data":{"type":1,"value":{"text":"t","numbers":[2,1],"more":[],"held":{}}}})");

    EXPECT_EQ(Control(u"Console")->Finish(), tuva::eNotReady);
    Restart();
    StartDelayed();
    ASSERT_EQ(transport->sent.size(), 1);
    EXPECT_EQ(transport->sent[0].stream, u"0x4449545b");
    // Stored texts go in byte for byte under four-digit keys counted from 0000; 4711 comes from
    // ZivaId.
    EXPECT_THAT(
        TakePackets()[0],
        testing::FieldsAre("Console", R"({"Context":{"0000":)" + events[0] + R"(,"0001":)" + events[1] + "}}",
                           4711, tuva::Guid{}, 1234));
    EXPECT_EQ(Control(u"Console")->Finish(), sFalse);
}

TEST_F(FeatureUsageTest, UsesThePermissionAndStreamOfEachKind) {
    StartDelayed();
    // The name picks both permission and stream. It must match exactly: lower-case ipm falls back
    // to the stream that Console uses.
    const struct {
        std::u16string_view feature;
        std::uint32_t kind;
        std::u16string_view stream;
    } cases[] = {{u"Ipm", 0xA40F6B9E, u"FeatureUsageStatisticsIPM"},
                 {u"IPM Technical", 0xE609045D, u"FeatureUsageStatisticsIPMTechnical"},
                 {u"ipm", 0x4449545B, u"0x4449545b"}};
    for (const auto& test : cases) {
        const auto control = StructuredControl(test.feature);
        // The control already exists when the permission changes, so consent is checked at the
        // call, not at creation. Refused events are not stored, hence Finish finds nothing and
        // gives sFalse.
        installation->allowed = FakeInstallation::kNone;
        EXPECT_EQ(control->AddData(u"a", u"b", {}), sFalse);
        EXPECT_EQ(Control(test.feature)->AddEvent(u"a", u"b"), sFalse);
        EXPECT_EQ(control->Finish(), sFalse);
        installation->allowed = test.kind;
        EXPECT_EQ(control->AddData(u"a", u"b", {}), sOk);
        EXPECT_EQ(control->Finish(), sOk);
        EXPECT_EQ(transport->sent.back().stream, test.stream);
    }
}

TEST_F(FeatureUsageTest, SendsValidJsonForAnyText) {
    StartDelayed();
    // Combines characters that JSON must escape with a lone surrogate, which has no UTF-8 form and
    // comes back as U+FFFD.
    const tuva::string16_t odd = tuva::string16_t(u"\"},\\\n\xD800 \u00FC") + u'\0';
    const Details details{odd};
    for (const std::u16string_view feature : {std::u16string_view(odd), std::u16string_view()}) {
        EXPECT_EQ(Control(feature)->AddEvent(odd, odd), sOk);
        EXPECT_EQ(StructuredControl(feature)->AddData(odd, odd, {&details, &tuva::DescriptorOf<Details>()}),
                  sOk);
        transport->filter = [] { return u"other"; };
        EXPECT_EQ(Control(feature)->Finish(), sOk);
        const Json events = Parse(TakePackets().at(0).eventsJson)["Context"];
        const std::string expected = std::string("\"},\\\n\uFFFD \u00FC") + '\0';
        EXPECT_EQ(events["0000"]["value"], expected);
        EXPECT_EQ(events["0001"]["data"]["value"]["text"], expected);
    }
}

TEST_F(FeatureUsageTest, NumbersTrackedEventsSeparatelyAndIncludesTheUser) {
    const auto control = UiControl();
    const auto users = tuva::Make<FakeUsers>();
    EXPECT_EQ(control->AddUiStatistic(0, 0, u"track", {}), sOk);
    Put<ISystemUserIdProvider>(users);
    machine.accounts().RunAs(u"User", [&] { EXPECT_EQ(control->AddUiStatistic(31, 26, u"track", {}), sOk); });
    // 32 and 27 have no names, unlike 31 and 26, and are stored as empty texts. Without a tracking
    // id the event gets another id, a sequence that starts at 0, and no user.
    EXPECT_EQ(control->AddUiStatistic(32, 27, {}, {}), sOk);

    std::vector<std::string> events;
    for (const auto& text : Events("Vpn")) {
        const Json event = Parse(text);
        events.push_back(
            Json{event["source"], event["action"], event["sequence"], event["id"] == "track", event["user"]}
                .dump());
    }
    EXPECT_THAT(events,
                ElementsAre(R"(["Alert","Shown",0,true,"65535"])",
                            R"(["SignUpOptions","Aggregation",1,true,"7"])", R"(["","",0,false,""])"));
    EXPECT_EQ(machine.accounts().FindSid(users->asked).value().name, u"User");
}

TEST_F(FeatureUsageTest, DropsEventsThatCannotBeStored) {
    const auto control = Control(u"a");
    // One round starts with an empty store, the other with one event; a failed write must leave
    // both as they were.
    for (const std::size_t stored : {0, 1}) {
        machine.Fail("MoveFileExW", {.error = 112});
        EXPECT_TRUE(Failed(control->AddEvent(u"k", u"v")));
        EXPECT_EQ(Events("a").size(), stored);
        EXPECT_EQ(control->AddEvent(u"k", u"v"), sOk);
    }
    EXPECT_THAT(Traces(), HasSubstr("Error on AddEvent method"));
}

TEST_F(FeatureUsageTest, CountsViewsAtAnyDepthEvenWithoutConsent) {
    installation->allowed = FakeInstallation::kNone;
    EXPECT_EQ(Views("tour"), std::pair(0u, ViewAge::Never));
    const any_struct_t view(UiViewIdentity{"tour"});
    const any_struct_t member(Details{.text = u"", .view = UiViewIdentity{"tour"}});
    // Four of the six values contain the id tour: as the value itself, as a member, nested in
    // `more` and in `held`. The last two have an empty id or no view and count for nothing. The
    // event is refused with sFalse, yet its view counts.
    for (const any_struct_t& data :
         {view, member, any_struct_t(Details{.text = u"", .more = {any_struct_t(), member}}),
          any_struct_t(Details{.text = u"", .held = view}), any_struct_t(UiViewIdentity()),
          any_struct_t(Details())})
        EXPECT_EQ(UiControl()->AddUiStatistic(1, 0, {}, data), sFalse);
    EXPECT_THAT(Events("Vpn"), IsEmpty());
    EXPECT_EQ(Views(""), std::pair(0u, ViewAge::Never));

    const auto seen = tuva::DateTime::Now().ToEpochSeconds();
    std::uint32_t age = 0;
    // The limits are inclusive: exactly 1 day after the view the age is 0, one second later it is
    // 1, and likewise at 7, 31 and 365 days.
    for (const std::int64_t days : {1, 7, 31, 365}) {
        // Aims at an absolute moment, since earlier rounds moved the clock: for 7 days it adds
        // 604800 - 86401 = 518399 seconds.
        machine.clock().Advance(
            std::chrono::seconds(seen + days * 86400 - tuva::DateTime::Now().ToEpochSeconds()));
        EXPECT_EQ(Views("tour"), std::pair(4u, ViewAge{age}));
        machine.clock().Advance(1s);
        EXPECT_EQ(Views("tour"), std::pair(4u, ViewAge{++age}));
    }
}

TEST_F(FeatureUsageTest, RemovesAllEventsWhenZephIsDeclined) {
    Leave("earlier");
    EXPECT_EQ(Control(u"now")->AddEvent(u"k", u"v"), sOk);
    // Declining Marketing and accepting Zeph leave both events in place; declining Zeph deletes
    // them, including the one of an earlier run.
    Answer("Marketing", false);
    Answer("Zeph", true);
    EXPECT_EQ(Events("earlier").size() + Events("now").size(), 2);
    Answer("Zeph", false);
    Restart();
    StartDelayed();
    EXPECT_THAT(Sent(), IsEmpty());
    EXPECT_THAT(Traces(), testing::Not(HasSubstr("feature is missed")));
}

// --- Sending

TEST_F(FeatureUsageTest, SendsEventsAtTheStartAndDailyAsConfigured) {
    for (const char* feature : {"plain", "skipped", "small", "daily"}) Leave(feature, 3, 10);
    Leave("large", 3, 10);
    Set("skipped", "SkipSendByStartup", "1");
    Set("skipped", "SendByTimeout", "0");
    // Neither this limit, which is not a plain number, nor the 0 of `daily` lets anything leave at
    // the start. Having no SendByTimeout either, `small` stays stored throughout.
    Set("small", "SendByPartial", "9 bytes");
    // The limit is no hard cap: two 10-byte events share the first packet and the third follows
    // alone.
    Set("large", "SendByPartial", "10");
    Set("daily", "SendByPartial", "0");
    Set("daily", "SendByTimeout", "5");
    StartDelayed();
    EXPECT_THAT(Sent(), UnorderedElementsAre("plain:3", "large:2", "large:1"));
    EXPECT_EQ(DueIn(kDaily), 24h);

    Leave("plain");
    Advance(24h);
    // SendByTimeout works by being set: `skipped` leaves with the value 0 just as `daily` does
    // with 5, while the new event of `plain` stays behind without it.
    EXPECT_THAT(Sent(), UnorderedElementsAre("skipped:3", "daily:3"));
    Leave("daily");
    Advance(24h);
    EXPECT_THAT(Sent(), ElementsAre("daily:1"));

    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(DueIn(kDaily), std::nullopt);
    EXPECT_EQ(Control(u"plain")->Finish(), tuva::eNotReady);
}

TEST_F(FeatureUsageTest, SendsUserInterfaceEventsOnceEnoughAreStored) {
    StartDelayed();
    const auto control = UiControl();
    const any_struct_t data(Details{tuva::string16_t(10'000, u'x')});
    // The events take a little over 10,000 bytes each. Four leave together during these calls, and
    // the fifth waits for the daily run.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(control->AddUiStatistic(1, 1, {}, data), sOk);
    EXPECT_THAT(Sent(), ElementsAre("Vpn:4"));
    Advance(24h);
    EXPECT_THAT(Sent(), ElementsAre("Vpn:1"));
}

TEST_F(FeatureUsageTest, KeepsOnlyEventsThatCouldNotBeSent) {
    Leave("a", 5, 10);
    Set("a", "SendByPartial", "10");
    // `sent` holds accepted packets, so the first one succeeds and later ones fail until Sent
    // empties it.
    transport->answer = [&] { return transport->sent.empty() ? sOk : tuva::eNetworkError; };
    // Packets take two events here. One leaves now and one after the restart, so 5 - 2 - 2 = 1
    // event remains, which the refusal at the end must keep too.
    StartDelayed();
    EXPECT_EQ(Control(u"a")->Finish(), tuva::eNetworkError);
    EXPECT_THAT(Sent(), ElementsAre("a:2"));

    Restart();
    transport->filter = [&] { return transport->sent.empty() ? u"" : throw std::runtime_error("broken"); };
    StartDelayed();
    EXPECT_THAT(Sent(), ElementsAre("a:2"));

    transport->refused = {u"0x4449545b"};
    EXPECT_EQ(Control(u"a")->Finish(), tuva::eNotInitialized);
    EXPECT_EQ(Events("a").size(), 1);
}

TEST_F(FeatureUsageTest, SendsOtherFeaturesWhenOneIsDamaged) {
    std::uint32_t size = 0;
    Leave("before");
    // Pasted in unchecked, this text would still give valid JSON,
    // {"Context":{"0000":{"a":1},"b":{}}}, so parsing the finished packet would not reveal the
    // damage.
    tuva::Check(Storage()->AppendAction("damaged", "{\"a\":1},\"b\":{}", size));
    Leave("after");
    StartDelayed();
    EXPECT_THAT(Sent(), UnorderedElementsAre("before:1", "after:1"));
    EXPECT_EQ(DueIn(kDaily), 24h);
}

TEST_F(FeatureUsageTest, DropsEventsThatTheServerFiltersOut) {
    StartDelayed();
    // Semicolons separate patterns, * stands for any run of characters and ? for exactly one, and
    // case matters: a* drops a and ab but lets A through, and ?b drops ab but not b.
    const std::pair<const char16_t*, std::string_view> cases[] = {
        {u"a;b", "ab A "}, {u"a*", "b A "}, {u"?b;", "a b A "}};
    for (const auto& [filter, expected] : cases) {
        transport->filter = [filter = filter] { return filter; };
        for (const char* feature : {"a", "b", "ab", "A"}) {
            Leave(feature);
            // Filtering counts as success and removes the event from storage.
            EXPECT_EQ(Control(tuva::text::Cast<tuva::string16_t>(feature))->Finish(), sOk);
            EXPECT_THAT(Events(feature), IsEmpty());
        }
        std::string passed;
        for (const Packet& packet : TakePackets()) passed.append(packet.feature) += ' ';
        EXPECT_EQ(passed, expected);
    }
}

TEST_F(FeatureUsageTest, SendsAllEventsAfterASuccessfulUpdateCheck) {
    // 12abc is not a plain number, so the packets carry 0 for it. The failing app id gives 0 in
    // the last field.
    environment->Set(u"ZivaId", u"12abc");
    installation->appIdResult = tuva::eNotFound;
    StartDelayed();
    Leave("a");
    Set("a", "SendByPartial", "1000");
    const auto check = [&](result_t result, std::uint8_t license) {
        Fire(&updater::IUpdateCheckInfoEvents::OnUpdateCheckInfo, result,
             updater::UpdateCheckInfo{{}, {license}});
    };
    check(sOk, 1);
    Leave("b");
    // A check that ends in sFalse sends nothing, and its licence is ignored: the packet sent
    // afterwards still carries Guid{1}.
    check(sFalse, 2);
    EXPECT_EQ(transport->sent.size(), 1);
    EXPECT_EQ(Control(u"b")->Finish(), sOk);
    EXPECT_THAT(TakePackets(),
                testing::AllOf(testing::SizeIs(2), testing::Each(testing::FieldsAre(testing::_, testing::_, 0,
                                                                                    tuva::Guid{1}, 0))));
}

}  // namespace
}  // namespace bl::statistics
