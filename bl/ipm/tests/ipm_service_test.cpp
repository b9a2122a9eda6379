/*
 * Drives the IPM content service against a fake engine and checks what callers, subscribers, the
 * statistics and the update timer get to see. A test sets the engine's contents or results, fires
 * product events such as an agreement answer or a change of network cost, and reads the logs with
 * Take, which also empties them. Answers may arrive in the background, so tests that wait for them
 * call Settle or Heard first. Updates asked for early are held until the delayed start has run and
 * the network cost is known.
 */
#include "bl/core/init_mode.h"
#include "bl/core/tm_events.h"
#include "bl/network/cost_aware_events.h"
#include "bl/network/cost_aware_networking.h"
#include "bl/product/product_locale.h"
#include "bl/updater/update_check.h"
#include "content.h"
#include "ipm_fixture.h"

namespace bl::ipm {

// Without extern a const object would have internal linkage, and inside the unnamed namespace this
// would declare a different object than the record defined elsewhere.
extern const LogicRegistryRecord kContentVersionConverter;

namespace {

using namespace testing;
using namespace std::chrono_literals;
using tuva::any_struct_t;

constexpr std::uint32_t kSchedule = 0x17E831DD;

struct IpmTest : IpmFixture {
    // Clears the previous answer first, so that an array found in contents afterwards comes from
    // this call.
    result_t Ask(SerId type = kNews, const tuva::LocalePair* locale = nullptr) {
        contents.reset();
        return Service()->GetCustomizableContent(type, locale, contents);
    }
    result_t AskServer(InterfacePtr<ICancellableRequest>* request = nullptr) {
        return Service()->GetUpdatedCustomizableContentAsync(kNews, nullptr, listener.get(), request);
    }
    // Type 0 asks for everything and appears in the engine's log as "all"; another type appears as
    // its number.
    result_t Update(std::uint32_t type) {
        return Get<IIpmServerRequestController>()->UpdateContent(SerId{type});
    }
    void SetCost(PaidStatus cost) { Fire(&ICostAwareNetworkingEvent::OnPaidStatusChanged, cost); }
    // Handlers change the settings in place inside the any_struct_t, so the result is cast out of
    // it only after the event has fired.
    ipm_pdk::IpmSettings Customize(std::u16string_view url, std::u16string_view service = u"IpmService") {
        any_struct_t settings(ipm_pdk::IpmSettings{.indexUrl = tuva::string16_t(url)});
        Fire(&ICustomizeServiceSettingsEvent::OnCustomizeServiceSettings, service, settings);
        return Cast<ipm_pdk::IpmSettings>(settings);
    }
    std::vector<std::string> Heard() { return Settle(), listener->Take(); }

    ContentArrayPtr contents;
    const InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

// --- Content

TEST_F(IpmTest, SplitsContainersAndOmitsDisabledItems) {
    // The three containers hold a and b, nothing, and c. Item b is disabled, so the answer is one
    // flat array of a and c and index 2 is already out of range. The statistics still get two
    // lines for b, "0b" and "2b".
    engine->contents = {News({{.contentId = "a"}, {.contentId = "b", .disableShow = true}}), News({}),
                        News({{.contentId = "c"}})};
    ASSERT_EQ(Ask(), sOk);
    EXPECT_EQ(IdsOf(contents.get()), "a c ");
    EXPECT_THAT(neighbours->sent.Take(), ElementsAre("0a", "0b", "2b", "0c"));
    ContentPtr item;
    EXPECT_EQ(contents->GetItem(2, item), tuva::eOutOfRange);
    ASSERT_EQ(contents->GetItem(1, item), sOk);
    EXPECT_EQ(item->IsNotDefaultContent(), 1u);

    // When no item is left, the caller gets sFalse and no array, not an empty array.
    engine->contents = {News({{.disableShow = true}})};
    EXPECT_EQ(Ask(), tuva::sFalse);
    EXPECT_FALSE(contents);

    engine->contents = {tuva::Make<EngineItem>(UiPageContainer{.items = {{.contentId = "page"}}})};
    ASSERT_EQ(Ask(UiPage::kSerId), sOk);
    EXPECT_EQ(IdsOf(contents.get()), "page ");
}

TEST_F(IpmTest, CopiesIdAndReadStateFromTheEngine) {
    // The two news items lie one structure deeper than the content the engine returns, and the
    // read state must reach them there too.
    engine->contents = {tuva::Make<EngineItem>(
        AppConfigSettings{.settings = {any_struct_t(NewsBalloonList{.items = {{}, {}}})}})};
    ASSERT_EQ(Ask(AppConfigSettings::kSerId), sOk);
    const auto settings = Cast<AppConfigSettings>(StructureOf(*ItemsOf(*contents).at(0)));
    EXPECT_EQ(settings.contentId, "AB010203-0400-0000-0000-000000000000");
    EXPECT_THAT(Cast<NewsBalloonList>(settings.settings[0]).items,
                Each(Field(&GenericNewsItem::isRead, true)));

    // Structures that don't begin with the common content fields are rejected.
    engine->contents = {tuva::Make<EngineItem>(NewsBalloonList())};
    EXPECT_EQ(Ask(NewsBalloonList::kSerId), tuva::sFalse);
}

TEST_F(IpmTest, ReportsContentErrorsToTheStatistics) {
    // Two of the three items have the wrong type, yet the whole query fails and adds a single
    // error record. The text of the second record, 3285416169, is 0xC3D378E9 in decimal, the ID
    // that the converter test expects for its first GUID.
    engine->contents = {News({}), tuva::Make<EngineItem>(UiPage()), tuva::Make<EngineItem>(UiPage())};
    EXPECT_EQ(Ask(), tuva::eNotMatched);
    engine->contentResult = tuva::eLocked;
    EXPECT_EQ(Ask(), tuva::eLocked);
    std::vector<std::tuple<std::uint32_t, std::uint32_t, std::uint32_t, tuva::string16_t>> errors;
    for (const auto& e : neighbours->errors)
        errors.emplace_back(e.error_type, e.error_system, e.error_detail, e.error_info);
    EXPECT_EQ(errors, (decltype(errors){{8, 0x8000004A, 2, u"AB010203-0400-0000-0000-000000000000"},
                                        {8, 0x8000004F, 1, u"3285416169"}}));
}

TEST_F(IpmTest, RemovesTheLocaleVariantForTheEngine) {
    // In these rows the part after the region is cut when it has only lowercase letters or digits,
    // as in "es-419-a". Case matters: "de-DE-Abc" and "EN-US-a" reach the engine unchanged.
    for (const auto& [tag, converted] : {std::pair("de-DE-1996", "de-DE"),
                                         {"zh-Hant-TW-x1", "zh-Hant-TW"},
                                         {"es-419-a", "es-419"},
                                         {"sr-Latn-RS", "sr-Latn-RS"},
                                         {"de-DE-Abc", "de-DE-Abc"},
                                         {"EN-US-a", "EN-US-a"},
                                         {"en", "en"}}) {
        const tuva::LocalePair locale{tag, ""};
        EXPECT_EQ(Ask(kNews, &locale), sOk);
        EXPECT_THAT(engine->locales.Take(), ElementsAre(converted));
    }
    Settle();
    // Without a locale argument the product's language is used, so the same call sends "en-US" now
    // and "de-DE" after the event. The customizer has the last word: its "de-DE!" is passed on as
    // it is.
    std::ignore = Ask();
    Fire(&ILocalizationChangedEvent::OnLocalizationChanged, "en-US", "de-DE");
    std::ignore = Ask();
    struct Customizer final : tuva::Implements<tuva::IIpmLocaleCustomizer> {
        result_t CustomizeLocale(const tuva::LocalePair& locale, tuva::string8_t& tag) override {
            return tag = locale.tag + "!", sOk;
        }
    };
    Put<tuva::IIpmLocaleCustomizer>(tuva::Make<Customizer>());
    std::ignore = Ask();
    EXPECT_THAT(engine->locales.Take(), ElementsAre("en-US", "de-DE", "de-DE!"));
}

TEST_F(IpmTest, ConvertsAllVersionsOfATypeToOneId) {
    Register(kContentVersionConverter);
    // The text need not be a GUID: "abc" also converts with sOk, so the result says nothing about
    // whether the text was well formed.
    for (const auto& [text, id] : {std::pair("a9e644ec-64d9-4a87-9ada-1ecaf495d0a4", 0xC3D378E9u),
                                   {"3477BE55-02DB-4690-9326-76ABBF596B63", 0x68CACCE9u},
                                   {"abc", 0xA3830348u}}) {
        SerId type{};
        EXPECT_EQ(Get<ipm_pdk::IContentVersionConverter>()->ConvertToSerId(text, type), sOk);
        EXPECT_EQ(type, SerId{id});
    }
}

// --- Initializing and releasing the engine

TEST_F(IpmTest, ProvidesContentOnlyWhileTheAgreementIsAccepted) {
    // Subscribing succeeds before the agreement is accepted and is remembered, while a direct
    // query fails with eNotReady even after the delayed start.
    neighbours->accepted = false;
    const auto second = tuva::Make<Listener>();
    EXPECT_EQ(Service()->SubscribeToContentUpdates(kNews, nullptr, nullptr), tuva::eInvalidArgument);
    EXPECT_EQ(Service()->UnsubscribeFromContentUpdates(second.get()), tuva::sFalse);
    for (const auto& sink : {listener, second})
        EXPECT_EQ(Service()->SubscribeToContentUpdates(kNews, nullptr, sink.get()), sOk);
    StartDelayed();
    EXPECT_EQ(Ask(), tuva::eNotReady);
    EXPECT_THAT(Heard(), IsEmpty());

    AnswerEula(true);
    EXPECT_THAT(Heard(), ElementsAre("a "));
    EXPECT_THAT(second->Take(), ElementsAre("a "));
    // Two subscribers with the same type and locale cost the engine one query.
    EXPECT_THAT(engine->locales.Take(), SizeIs(1));
    EXPECT_EQ(Ask(), sOk);
    EXPECT_THAT(neighbours->params.Take(), ElementsAre("subscribe", "invalidate"));

    EXPECT_EQ(Service()->UnsubscribeFromContentUpdates(second.get()), sOk);
    // The news told before the withdrawal is still delivered as "a ", then the withdrawal itself
    // gives "none". The second Tell comes after it and adds nothing.
    engine->Tell();
    AnswerEula(false);
    Settle();
    engine->Tell();
    EXPECT_THAT(Heard(), ElementsAre("a ", "none"));
    EXPECT_THAT(second->Take(), IsEmpty());

    AnswerEula(true);
    EXPECT_THAT(Heard(), ElementsAre("a "));
    Fire(&IGoingToStopEvent::OnGoingToStop);
    engine->Tell();
    EXPECT_THAT(Heard(), IsEmpty());
    EXPECT_THAT(neighbours->params.Take(),
                ElementsAre("unsubscribe", "subscribe", "invalidate", "unsubscribe"));
    // Stopping differs from a missing agreement: the query now ends with sFalse instead of
    // eNotReady.
    EXPECT_EQ(Ask(), tuva::sFalse);
}

TEST_F(IpmTest, KeepsTheLocaleOfASubscriptionWhenTheLanguageChanges) {
    EXPECT_EQ(Service()->SubscribeToContentUpdates(kNews, nullptr, listener.get()), sOk);
    StartDelayed();
    std::ignore = Heard();
    std::ignore = engine->locales.Take();
    // The subscription was made without a locale and stays with "en-US". Accepting the agreement
    // again queries the engine anew, and even then the new language is not picked up.
    Fire(&ILocalizationChangedEvent::OnLocalizationChanged, "en-US", "de-DE");
    EXPECT_THAT(Heard(), IsEmpty());
    AnswerEula(false);
    Settle();
    AnswerEula(true);
    EXPECT_THAT(Heard(), ElementsAre("none", "a "));
    EXPECT_THAT(engine->locales.Take(), ElementsAre("en-US"));
}

TEST_F(IpmTest, StopsWatchingParametersWhenInitializationFails) {
    // The failed attempt has to undo its parameter subscription; otherwise the retry would leave
    // two of them behind.
    neighbours->loadResult = tuva::eAccessDenied;
    EXPECT_EQ(Ask(), tuva::eAccessDenied);
    neighbours->loadResult = sOk;
    EXPECT_EQ(Ask(), sOk);
    EXPECT_THAT(neighbours->params.Take(), ElementsAre("subscribe", "unsubscribe", "subscribe"));
}

TEST_F(IpmTest, CustomizesTheSettingsOfTheEngine) {
    // Settings of another service must pass through untouched, so the folder stays empty here.
    EXPECT_EQ(Customize(u"http://a", u"Other").customFolder, u"");
    const auto settings = Customize(u"https://a/index.json");
    EXPECT_EQ(settings.customFolder, u"C:\\Data\\ipm\\custom");
    EXPECT_TRUE(settings.isPhysicalMachine);
    EXPECT_FALSE(settings.reserved5);
    StartDelayed();
    EXPECT_EQ(Update(0), sOk);
}

// --- Updates from the server

TEST_F(IpmTest, SchedulesTheNextUpdateAsTheServerRequests) {
    StartDelayed();
    // The first update is due after 30 minutes. A failed one moves the next to 3 hours, a
    // completed one to 1 hour.
    EXPECT_EQ(DueIn(kSchedule), 1800s);
    EXPECT_THAT(engine->updates.Take(), IsEmpty());
    Advance(1800s);
    EXPECT_TRUE(engine->Complete(tuva::eNetworkError));
    EXPECT_EQ(DueIn(kSchedule), 10800s);
    Advance(10800s);
    EXPECT_TRUE(engine->Complete());
    EXPECT_EQ(DueIn(kSchedule), 3600s);
    EXPECT_THAT(engine->updates.Take(), ElementsAre("all", "all"));

    const auto check = [&](std::uint32_t outcome) {
        Fire(&::updater::IUpdateCheckInfoEvents::OnUpdateCheckInfo, sOk,
             ::updater::UpdateCheckInfo{.result = {{outcome}}});
        return engine->updates.Take().size();
    };
    EXPECT_EQ(check(1), 0u);
    // Before the migration event an update check with outcome 1 starts nothing. Afterwards outcome
    // 2 is still ignored and the first outcome 1 starts one update. The repeated one adds none;
    // the update before it has not been completed at that point.
    Fire(&IPostMigrateEvent::OnPostMigrate);
    EXPECT_EQ(check(2), 0u);
    EXPECT_EQ(check(1), 1u);
    EXPECT_EQ(check(1), 0u);
}

TEST_F(IpmTest, AnswersRequestsWhenTheLastUpdateHasEnded) {
    StartDelayed();
    EXPECT_EQ(Service()->GetCustomizableContentAsync(kNews, nullptr, listener.get(), nullptr), sOk);
    EXPECT_THAT(listener->Take(), ElementsAre("a "));

    // Two updates start here, the third request fails to start, and the fourth only joins the
    // wait. That makes three accepted requests but two engine updates, so the first Complete
    // answers nobody and the second answers all three, with status 0 even though it reports a
    // network error.
    EXPECT_EQ(AskServer(), sOk);
    EXPECT_EQ(AskServer(), sOk);
    engine->updateResult = tuva::eLocked;  // a failed start leaves the other requests waiting
    EXPECT_EQ(AskServer(), tuva::eLocked);
    SetCost(PaidStatus::Paid);  // the next request waits for the running updates
    EXPECT_EQ(AskServer(), sOk);
    engine->Complete();
    EXPECT_THAT(Heard(), IsEmpty());
    engine->Complete(tuva::eNetworkError);
    EXPECT_THAT(Heard(), ElementsAre("status 0", "status 0", "status 0"));

    // With a paid network and no update running there is nothing to wait for, so the present
    // content is delivered at once, without Settle.
    EXPECT_EQ(AskServer(), sOk);
    EXPECT_THAT(listener->Take(), ElementsAre("a "));
    EXPECT_THAT(engine->updates.Take(), SizeIs(2));
}

TEST_F(IpmTest, DropsRequestsWhenCanceledOrStopping) {
    StartDelayed();
    InterfacePtr<ICancellableRequest> request;
    EXPECT_EQ(AskServer(&request), sOk);
    // A canceled request is gone from the waiting list, so a second Cancel finds nothing and the
    // completed update delivers no answer.
    EXPECT_EQ(request->Cancel(), sOk);
    EXPECT_EQ(request->Cancel(), tuva::eNotFound);
    engine->Complete();
    Settle();
    EXPECT_EQ(AskServer(&request), sOk);
    Fire(&IGoingToStopEvent::OnGoingToStop);
    engine->Complete();
    EXPECT_EQ(AskServer(), tuva::sFalse);
    EXPECT_THAT(Heard(), IsEmpty());
    // The handle outlives the service that issued it. While that service is stopping Cancel gives
    // sFalse, and after the restart eInvalidState.
    EXPECT_EQ(request->Cancel(), tuva::sFalse);
    Restart();
    EXPECT_EQ(request->Cancel(), tuva::eInvalidState);
}

TEST_F(IpmTest, DefersUpdatesUntilTheNetworkCostIsKnown) {
    // Type 5 is queued first, then 0 asks for everything, which covers the later 7. So "5" and
    // "all" start once the cost is known.
    for (const std::uint32_t type : {5, 0, 7}) EXPECT_EQ(Update(type), sOk);
    EXPECT_THAT(engine->updates.Take(), IsEmpty());
    StartDelayed();
    SetCost(PaidStatus::NotPaid);
    EXPECT_THAT(engine->updates.Take(), ElementsAre("5", "all"));

    SetCost(PaidStatus::Paid);
    // On a paid network the update is refused, and the return to a free one starts a single update
    // of everything instead of type 5.
    EXPECT_EQ(Update(5), tuva::sFalse);
    SetCost(PaidStatus::NotPaid);
    EXPECT_THAT(engine->updates.Take(), ElementsAre("all"));
}

// Reports a change of the network cost while the product queries it.
struct BusyNetwork final : tuva::Implements<ICostAwareNetworking> {
    result_t SetSuppressedTasks(const tuva::vector_t<TaskRule>&) override { return sOk; }
    // The callback runs before the value is returned, so the caller hears of the new cost first
    // and then receives the older Unknown. The callback must be set, since calling an empty
    // std::function throws.
    PaidStatus GetPaidStatus() override { return whenAsked(), PaidStatus::Unknown; }
    std::function<void()> whenAsked;
};

TEST_F(IpmTest, IgnoresAnOutdatedAnswerAboutTheNetworkCost) {
    const auto network = tuva::Make<BusyNetwork>();
    network->whenAsked = [this] { SetCost(PaidStatus::NotPaid); };
    Put<ICostAwareNetworking>(network);
    StartDelayed();
    // Discards whatever the start itself requested. If the late Unknown replaced NotPaid, the
    // update below would be deferred and the log would stay empty.
    std::ignore = engine->updates.Take();
    EXPECT_EQ(Update(5), sOk);
    EXPECT_THAT(engine->updates.Take(), ElementsAre("5"));
}

TEST_F(IpmTest, AnswersDeferredRequestsWhenTheUpdateCannotStart) {
    // The request is accepted before the start and deferred. With the agreement withdrawn its
    // update can't begin, so it has to be answered instead of waiting forever.
    EXPECT_EQ(AskServer(), sOk);
    AnswerEula(false);
    StartDelayed();
    EXPECT_THAT(Heard(), ElementsAre("status 0"));
}

TEST_F(IpmTest, RefusesEvenTheFirstUpdateWithoutLowercaseHttps) {
    SetCost(PaidStatus::Paid);
    // The hook sets the address during the component's start. The scheme is compared by case, so
    // "HTTPS" counts as not secure, and the lowercase address set later doesn't lift the refusal.
    locator->SetStart(ipm_pdk::IIpmComponent::kIid, [&] { Customize(u"HTTPS://a/index.json"); });
    SetCost(PaidStatus::NotPaid);
    Customize(u"https://a/index.json");
    EXPECT_EQ(Update(0), tuva::sFalse);
    EXPECT_THAT(engine->updates.Take(), IsEmpty());
    EXPECT_THAT(Traces(), HasSubstr("Not secure protocol is used for index loading"));
}

}  // namespace
}  // namespace bl::ipm
