/*
 * Checks two ways of gathering statistics on in-product messages. IIpmStatisticsSender reads a
 * content id and a place out of a payload and records them through the feature usage factory, from
 * where Recorded fetches them as text. IIpmStatistics turns user actions into JSON and hands them
 * in batches to the engine, which keeps what it is given. The second way accepts entries from
 * OnInitFinished until OnGoingToStop, subject to the permission in `installation`.
 */
#include "bl/statistics/ipm_statistics.h"

#include "bl/ipm/news_items.h"
#include "bl/statistics/ipm_technical_usage.h"
#include "bl/statistics/statistics_sender.h"
#include "fake_product.h"
#include "ipm_transport.h"
#include "ostrel/records/bl_settings.h"
#include "statistics_fixture.h"
#include "testing/fake_feature_usage.h"

namespace bl::statistics {

extern const LogicRegistryRecord kIpmStatisticsLogic;

namespace {

using namespace std::chrono_literals;
using Action = IpmStatisticAction;
using Place = IpmStatisticPlace;
using testing::SizeIs;
using testing::UnorderedElementsAre;

constexpr std::uint32_t kFlushing = 0xEBE67C6A;

// Sample payloads of an engine.
struct Offer {
    // The content id is found although this field name starts with a capital letter.
    tuva::string8_t title = "title", ContentId = "offer";
    TUVA_RECORD(Offer, 0xD7CDDDFF, title, ContentId)
};
struct Promotion {
    tuva::string8_t id = "own", title = "title";
    // Takes precedence over `id` when set: the same action is then recorded for parent instead of
    // own.
    std::optional<tuva::string8_t> parentContentId;
    TUVA_RECORD(Promotion, 0x847351B3, id, title, parentContentId)
};
struct WithoutId {
    // A number does not qualify as a content id, so sending this payload gives eInvalidType.
    std::uint32_t contentId = 1;
    TUVA_RECORD(WithoutId, 0x68CACCE9, contentId)
};

// Plays both the engine and the source of descriptors; GetMetaInfo knows the three record types
// behind the JSON texts.
struct Engine final : tuva::Implements<IpmTransport, tuva::IMetaInfoProvider> {
    result_t SendStatistics(std::span<const std::string_view> items) override {
        return batches.emplace_back(items.begin(), items.end()), sOk;
    }
    result_t GetMetaInfo(tuva::SerId id, const tuva::SerObjDescriptor** descriptor) override {
        for (const auto* known :
             {&tuva::DescriptorOf<ipm_pdk::ApplicationButton>(), &tuva::DescriptorOf<ipm_pdk::ContentRead>(),
              &tuva::DescriptorOf<ipm_pdk::LicenseNotification>()})
            if (known->id == id) return *descriptor = known, sOk;
        return tuva::eNotFound;
    }
    std::vector<std::vector<std::string>> batches;
};

struct IpmStatisticsTest : StatisticsFixture {
    // The logic is registered last, once the services and events are in place. The members used
    // here already exist, as default member initializers run before the constructor body.
    IpmStatisticsTest() {
        locator->AddAll(tuva::Make<FakeProduct>());
        locator->AddAll(installation);
        locator->AddAll(engine);
        Put<IFeatureUsageControlFactory>(usage);
        PutEvents<agreements::IAgreementFactRegisteredEvent>();
        Register(kIpmStatisticsLogic);
    }

    template <class Payload>
    result_t SendFor(Action action, const Payload& payload) {
        return Get<IIpmStatisticsSender>()->SendForContent(action,
                                                           {&payload, &tuva::DescriptorOf<Payload>()});
    }
    std::vector<std::string> Recorded() {
        // Settle comes first so that recordings still under way are not missed.
        Settle();
        std::vector<std::string> lines;
        for (const auto& event : usage->Take()) {
            EXPECT_EQ(event.feature + u"/" + event.second, u"IPM Technical/Action");
            const auto& record = tuva::Cast<IpmStatisticRecord>(event.data);
            lines.emplace_back(record.contentId + " " + tuva::text::Utf16ToUtf8(event.first) + " " +
                               record.action);
        }
        return lines;
    }
    static ost::cBLSettings FlushingEvery(std::uint32_t seconds) {
        ost::cBLSettings settings;
        settings.ipmUiStatFlushing = seconds;
        return settings;
    }

    const InterfacePtr<FakeInstallation> installation = tuva::Make<FakeInstallation>();
    const InterfacePtr<Engine> engine = tuva::Make<Engine>();
    const InterfacePtr<vesp::FakeFeatureUsage> usage = tuva::Make<vesp::FakeFeatureUsage>();
};

TEST_F(IpmStatisticsTest, DeterminesContentAndPlaceFromThePayload) {
    const auto news = [](const char* id, bool autoOpen) {
        return ::ipm::GenericNewsItem{.contentId = id, .isAutoOpen = autoOpen};
    };
    // An sOk does not mean that something was recorded: quiet, which does not open by itself, and
    // the record of an unrelated type leave no line below. A balloon list gives one line per
    // auto-opening item, here a and b.
    for (const result_t result : {
             SendFor(Action::Revoked, Offer()),
             SendFor(Action::ContentReady, Offer()),
             SendFor(Action::DisableShowContent, ::ipm::NewsItem{"raw"}),
             SendFor(Action::Upao, ::ipm::NewsItem{"raw"}),
             SendFor(Action::Tfu, Promotion()),
             SendFor(Action::Tfu, Promotion{.parentContentId = "parent"}),
             SendFor(Action::Tfu, news("window", true)),
             SendFor(Action::Tfu, news("quiet", false)),
             SendFor(Action::Tfu, ::ipm::NewsBalloonItem{news("single", true)}),
             SendFor(Action::Tfu,
                     ::ipm::NewsBalloonList{{news("a", true), news("quiet", false), news("b", true)}}),
             SendFor(Action::Tfu, IpmStatisticRecord{"of another", "type"}),
         })
        EXPECT_EQ(result, sOk);
    EXPECT_EQ(SendFor(Action::Tfu, WithoutId()), tuva::eInvalidType);
    // Action 7 and place 4 have no name to record, so they are refused.
    EXPECT_EQ(SendFor(Action{7}, Offer()), tuva::eNotFound);
    EXPECT_EQ(Get<IIpmStatisticsSender>()->Send(Place{4}, Action::Tfu, "a"), tuva::eNotFound);
    EXPECT_THAT(Recorded(),
                UnorderedElementsAre(
                    "offer MessageBox RemovedFromUIQueue.Revoked", "offer Statistics ContentReady",
                    "raw Statistics NotQueuedByBL.DisableShowContent", "raw Balloon NotQueuedByBL.UPAO",
                    "own MessageBox RemovedFromUIQueue.TFU", "parent MessageBox RemovedFromUIQueue.TFU",
                    "window ProductWindow RemovedFromUIQueue.TFU", "single Balloon RemovedFromUIQueue.TFU",
                    "a Balloon RemovedFromUIQueue.TFU", "b Balloon RemovedFromUIQueue.TFU"));
}

TEST_F(IpmStatisticsTest, RemembersFiveHundredContents) {
    const auto send = [&](int content, Place place = Place::Balloon) {
        EXPECT_EQ(Get<IIpmStatisticsSender>()->Send(place, Action::Tfu, std::to_string(content)), sOk);
    };
    for (int content = 0; content < 500; ++content) send(content);
    EXPECT_THAT(Recorded(), SizeIs(500));
    // A content is recorded once per place. The message box is a new place for content 0, the
    // balloon is not, so these two calls give one line.
    send(0, Place::MessageBox);
    send(0);
    EXPECT_THAT(Recorded(), SizeIs(1));
    // Content 500 exceeds the memory and pushes out 0, the oldest, although 0 was sent again just
    // before. The next send of 0 is therefore recorded anew.
    send(500);
    send(0);
    EXPECT_THAT(Recorded(), SizeIs(2));
}

TEST_F(IpmStatisticsTest, ChecksThePermissionOfEachStream) {
    const auto statistics = Get<IIpmStatistics>();
    const auto sendAll = [&] {
        return std::vector{statistics->SendApplicationButtonShown("c", "b"),
                           statistics->SendApplicationButtonClicked("c", "b"),
                           statistics->SendContentRead({"c", "d"}),
                           statistics->SendLicenseNotificationShown(IpmPlacement::Balloon, "c"),
                           statistics->SendLicenseNotificationClicked({}, "c", "b")};
    };
    // Entries refused before OnInitFinished are lost: none of these five turns up in the final
    // batch.
    EXPECT_THAT(sendAll(), testing::Each(sFalse));
    EXPECT_THAT(Traces(), HasSubstr("Statistics gathering isn't ready"));
    Fire(&IInitFinishedEvent::OnInitFinished);
    // Each of the three values unlocks one group of calls: buttons, read contents or licence
    // notifications. The five accepted entries share a batch in that order.
    installation->allowed = 0x7AA59017;
    EXPECT_THAT(sendAll(), ElementsAre(sOk, sOk, sFalse, sFalse, sFalse));
    installation->allowed = 0x46792E81;
    EXPECT_THAT(sendAll(), ElementsAre(sFalse, sFalse, sOk, sFalse, sFalse));
    installation->allowed = 0xFD49709E;
    EXPECT_THAT(sendAll(), ElementsAre(sFalse, sFalse, sFalse, sOk, sOk));

    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_EQ(DueIn(kFlushing), std::nullopt);
    // Two of the five calls are permitted now, so 50 rounds would fill a batch of 100 if entries
    // were still taken after the stop.
    for (int i = 0; i < 50; ++i) sendAll();
    EXPECT_THAT(engine->batches,
                ElementsAre(ElementsAre(
                    R"("ActionButtonId":"b","Action":"Show","ContentId":"c")",
                    R"("ActionButtonId":"b","Action":"Click","ContentId":"c")", R"("Contents":["c","d"])",
                    R"("ActionButtonId":"","Action":"Show","RegionName":"Balloon","ContentId":"c")",
                    R"("ActionButtonId":"b","Action":"Click","RegionName":"","ContentId":"c")")));
}

TEST_F(IpmStatisticsTest, SendsFullBatchesAtOnceAndOthersPeriodically) {
    Fire(&ISetSettingsEvent::OnSetSettings, FlushingEvery(90));
    Fire(&IInitFinishedEvent::OnInitFinished);
    const auto read = [&] { EXPECT_EQ(Get<IIpmStatistics>()->SendContentRead({"c"}), sOk); };
    // The 100th entry sends a full batch at once; the other two wait for the timer, which fires at
    // 90 seconds and not at 89.
    for (int i = 0; i < 102; ++i) read();
    Advance(89s);
    EXPECT_THAT(engine->batches, ElementsAre(SizeIs(100)));
    Advance(1s);
    read();
    Advance(90s);
    EXPECT_THAT(engine->batches, ElementsAre(SizeIs(100), SizeIs(2), SizeIs(1)));

    Advance(10s);
    // The arguments are the old and the new settings. The timer already runs at 90 seconds, so a
    // change from 1 to 90 leaves it alone with 90 - 10 = 80 seconds to go, whereas 600 restarts it
    // in full.
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, FlushingEvery(1), FlushingEvery(90));
    EXPECT_EQ(DueIn(kFlushing), 80s);
    Fire(&IProductSettingsChangedEvent::OnProductSettingsChanged, FlushingEvery(90), FlushingEvery(600));
    EXPECT_EQ(DueIn(kFlushing), 600s);
}

}  // namespace
}  // namespace bl::statistics
