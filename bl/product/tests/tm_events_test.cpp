/*
 * Checks how task manager callbacks and settings notifications turn into typed events, and how the
 * subscribers' replies become one result for the caller. A test joins recording subscribers to the
 * events, then calls ITmCallbacks, sends a task manager message or fires a service event. The
 * subscribers append short words to one log owned by the fixture, and the test compares that log,
 * order included, with what it expects. Replies are plain fields of the subscribers, so a test can
 * change them between calls. Reading the log through Heard() empties it, so the next step starts
 * from nothing.
 */
#include "bl/core/tm_events.h"

#include "bl/core/lifecycle.h"
#include "bl/notifications/settings_by_ui.h"
#include "bl/notifications/ui_sessions.h"
#include "host/framework/process_provider.h"
#include "ostrel/records/request.h"
#include "testing/schedule_test.h"
#include "tuva/host/processes.h"
#include "tuva/host/service_settings.h"
#include "tuva/text.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kTmEvents;

namespace {

using namespace product_platform;
using ost::ActionId;
using ost::cProfileBase;
using ost::cTaskStartInfo;
using ost::error_t;
using ost::GuiId;
using ost::Serializable;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::InterfacePtr;
using tuva::result_t;

using Log = std::vector<std::string>;

// The cast to 32 bits gives result codes, class IDs and message arguments one format: lower-case
// digits without prefix or padding. 0x8000004C becomes "8000004c" and 5 becomes "5".
std::string Hex(auto number) {
    return std::string(tuva::ToString(static_cast<std::uint32_t>(number), {.base = 16}));
}

// Records events, and returns the results that the test has set.
template <class... Events>
struct Subscriber : tuva::Implements<Events...> {
    explicit Subscriber(Log& log) : log(log) {}
    // Subscribes this object to the events of the pack one after another, by a fold over the comma
    // operator. The results go through Check, so a failed subscription shows up here and not later
    // as a puzzling gap in the log.
    void Join(tuva::IServiceLocator& locator) {
        (tuva::Check(tuva::Get<tuva::ISubscriptionTo<Events>>(locator)->Subscribe(this)), ...);
    }
    template <class Answer = result_t>
    Answer Hear(const std::string& event, Answer answer = {}) {
        // Logged before the throw, so a subscriber that fails still leaves a trace and can be told
        // from one that was not asked.
        log.push_back(event);
        return throws ? throw std::runtime_error("broken") : answer;
    }
    Log& log;
    bool throws = false;
};

// One verdict drives both kinds of question: it is returned as it is for a task start and reduced
// to a bool for a scheduled one. The decided handlers ignore it and log the outcome they were
// told.
struct Starts final : Subscriber<ITaskStartingEvent, ITaskStartDecidedEvent, IScheduledStartEvent,
                                 IScheduledStartDecidedEvent> {
    using Subscriber::Subscriber;
    result_t OnTaskStarting(const cProfileBase&, const cTaskStartInfo*) override {
        return Hear("start?", verdict);
    }
    result_t OnTaskStartDecided(const cProfileBase&, const cTaskStartInfo*, result_t decision) override {
        return Hear(Hex(decision));
    }
    bool OnScheduledStart(const cProfileBase&, const cTaskStartInfo*) override {
        return Hear("due?", Succeeded(verdict));
    }
    result_t OnScheduledStartDecided(const cProfileBase&, const cTaskStartInfo*, bool allowed) override {
        return Hear(allowed ? "yes" : "no");
    }
    result_t verdict = tuva::sOk;
};

struct Messages final : Subscriber<ITaskStateChangedEvent, ITaskFinishedOrBasesUpdatedEvent,
                                   IProfileMessage1002Event, IProfileMessage1003Event, IProfileModifiedEvent,
                                   IProfileSettingsChangedEvent, IProfileMessage1009Event> {
    using Subscriber::Subscriber;
    result_t OnTaskStateChanged(const cProfileBase&) override { return Hear("state"); }
    result_t OnTaskFinishedOrBasesUpdated(const cProfileBase&) override { return Hear("finished"); }
    result_t OnProfileMessage1002(const cProfileBase&) override { return Hear("1002"); }
    result_t OnProfileMessage1003(const cProfileBase&) override { return Hear("1003"); }
    result_t OnProfileModified(const cProfileBase&) override { return Hear("modified"); }
    result_t OnProfileSettingsChanged(const cProfileBase&) override { return Hear("settings"); }
    result_t OnProfileMessage1009(const cProfileBase&) override { return Hear("1009"); }
};

// The default answer, eNotHandled, passes a request on to the next subscriber. The message filter
// does not use this field.
struct Requests final : Subscriber<ITmServiceRequestEvent, ILegacyAskActionEvent, IFilterTaskMessageEvent> {
    using Subscriber::Subscriber;
    error_t OnServiceRequest(std::string_view service, void**) override {
        return Hear(std::string(service), answer);
    }
    error_t OnAskAction(ActionId, Serializable*) override { return Hear("legacy", answer); }
    result_t OnFilterTaskMessage(std::uintptr_t first, std::uintptr_t, std::uintptr_t, std::uintptr_t,
                                 std::uintptr_t last) override {
        // Logs the two outer arguments of five without a separator, so a call with 1 to 5 gives
        // "15".
        return Hear(Hex(first) + Hex(last));
    }
    error_t answer = ost::eNotHandled;
};

struct Alerts final
    : Subscriber<IAlertDefaultActionChangeEvent, IAlertShowDecisionEvent, IAlertDefaultActionEvent,
                 IAlertAppearanceEvent, IAlertShowingEvent, IAlertShownToGuiEvent> {
    using Subscriber::Subscriber;
    bool OnChangeDefaultAction(ActionId, Serializable&) override { return Hear("change?", false); }
    bool OnDecideToShow(ActionId, Serializable&) override { return Hear("show?", show); }
    bool OnTakeDefaultAction(ActionId, Serializable&) override { return Hear("default?", hasDefault); }
    result_t OnAdjustAppearance(Serializable&, ActionId, GuiId*, bool& waitForGui) override {
        // Shows the caller that this event was reached: AskUser presets its integer to 7, and the
        // test finds 1 afterwards.
        waitForGui = true;
        return Hear("appearance");
    }
    result_t OnAlertShowing(Serializable& alert, ActionId) override {
        // The type ID is logged because the showing and shown events can carry different records
        // for one request.
        return Hear("showing " + Hex(alert.GetTypeId()));
    }
    result_t OnAlertShownToGui(Serializable& alert, GuiId*) override {
        return Hear("shown " + Hex(alert.GetTypeId()));
    }
    bool show = true, hasDefault = false;
};

struct Settings final : Subscriber<ICustomizeSettingsEvent, ICustomizeNamedSettingsEvent,
                                   ICustomizeProfileEvent, ICustomizeServiceSettingsEvent,
                                   IServiceSettingsNotificationEvent, ISettingsChangedRelayEvent> {
    using Subscriber::Subscriber;
    result_t OnCustomizeSettings(std::string_view, Serializable&, std::int32_t, ost::CustomizeReason,
                                 void*) override {
        return Hear("settings");
    }
    result_t OnCustomizeNamedSettings(std::string_view, Serializable&) override { return Hear("named"); }
    result_t OnCustomizeProfile(cProfileBase&) override { return Hear("profile"); }
    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t&) override {
        return Hear(std::string(tuva::text::Utf16ToUtf8(service)));
    }
    result_t OnServiceSettingsNotification(std::uint32_t a, std::uint32_t b) override {
        return Hear(Hex(a) + Hex(b));
    }
    result_t OnSettingsChanged(tuva::ClassId service, const tuva::any_struct_t&) override {
        return Hear(Hex(service));
    }
};

// Plays two services, so the fixture puts the same object in place under both interfaces. It
// writes to the subscribers' log, which makes the order between their events and this call
// visible.
struct Neighbours final : tuva::Implements<ISettingsChangedByUiEmulator, pp::IUiSessionsProvider> {
    explicit Neighbours(Log& log) : log(log) {}
    result_t OnSettingsChangedByUi(const char* profile, const Serializable& before, const Serializable&,
                                   std::int32_t level) override {
        EXPECT_NE(ost::Cast<ost::cCfg>(&before)->settings.get(), nullptr);
        // Name and level run together: "Updater" at level 2 gives "Updater2".
        log.push_back(profile + Hex(level));
        return tuva::eUnexpected;  // only traced
    }
    result_t GetUiSessions(tuva::vector_t<UiSessionInfo>& all) override { return all = sessions, tuva::sOk; }
    Log& log;
    tuva::vector_t<UiSessionInfo> sessions;
};

struct TmEventsTest : vesp::ScheduleTest {
    // The order matters: the services and event sources are in place before kTmEvents is
    // registered, and the callbacks are fetched after that.
    TmEventsTest() {
        Put<ISettingsChangedByUiEmulator>(neighbours);
        Put<pp::IUiSessionsProvider>(neighbours);
        PutEvents<tuva::ISettingsChangedEvent>();
        PutEvents<tuva::IServiceSettingsEvents>();
        Register(kTmEvents);
        callbacks = Get<ITmCallbacks>();
    }

    template <class T>
    InterfacePtr<T> Join() {
        // Subscribers share the fixture's log by reference, so their entries form one sequence.
        // Some tests drop the returned pointer and still get events, so the subscription itself
        // keeps the object alive.
        const auto subscriber = tuva::Make<T>(log);
        subscriber->Join(*locator);
        return subscriber;
    }
    Log Heard() { return std::exchange(log, {}); }
    error_t AskAboutTask(ActionId action, Serializable* information = nullptr) {
        const ost::cProfile task;
        return callbacks->AskAction(&task, action, information, nullptr, nullptr);
    }
    error_t AskUser(Serializable* information, std::uint32_t action = 1) {
        // Both outputs get a known value first, so a test can tell an output the callbacks wrote
        // from one they left alone.
        gui = ost::kChooseGui;
        waitForGui = 7;
        return callbacks->AskAction(nullptr, ActionId{action}, information, &gui, &waitForGui);
    }

    // Declared ahead of neighbours, which holds a reference to it. Members are destroyed in
    // reverse order, so the log outlives that pointer.
    Log log;
    const InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>(log);
    InterfacePtr<ITmCallbacks> callbacks;
    GuiId gui = 0;
    std::uint32_t waitForGui = 0;
};

TEST_F(TmEventsTest, CancelsATaskStartAtTheFirstRefusal) {
    const auto first = Join<Starts>(), second = Join<Starts>();
    // With two subscribers the events come in pairs: both are asked, then both are told the
    // decision. That is a result code for a task start, 0 here, and a yes or no for a scheduled
    // one.
    EXPECT_EQ(AskAboutTask(ActionId::StartTask), ost::sOk);
    EXPECT_EQ(AskAboutTask(ActionId::ScheduledStart), ost::sOk);
    EXPECT_THAT(Heard(), ElementsAre("start?", "start?", "0", "0", "due?", "due?", "yes", "yes"));

    // The first refusal ends the questions, so "start?" appears once, but both subscribers still
    // hear the decision. They get the refusing subscriber's own code, 8000004c, while the caller
    // gets 0x800000C5. A refused scheduled start has no such detail and gives eOperationCancelled.
    first->verdict = tuva::eNotFound;
    EXPECT_EQ(AskAboutTask(ActionId::StartTask), error_t{0x800000C5});
    EXPECT_EQ(AskAboutTask(ActionId::ScheduledStart), ost::eOperationCancelled);
    EXPECT_THAT(Heard(), ElementsAre("start?", "8000004c", "8000004c", "due?", "no", "no"));

    first->verdict = tuva::sOk;
    // A throw counts as a refusal. The flag also affects the decision handlers, so this shows too
    // that second hears the decision although first has just thrown.
    first->throws = true;
    EXPECT_EQ(AskAboutTask(ActionId::StartTask), ost::eUnexpected);
    EXPECT_EQ(AskAboutTask(ActionId::ScheduledStart), ost::eOperationCancelled);
    EXPECT_THAT(Heard(), ElementsAre("start?", "80000040", "80000040", "due?", "no", "no"));

    // These three actions are allowed without asking anyone, and 0x160D01 is left unhandled. The
    // empty log confirms that no event was raised for them.
    for (const ActionId action : {ActionId::RestartTask, ActionId::ContinueTask, ActionId::StartService})
        EXPECT_EQ(AskAboutTask(action), ost::sOk);
    EXPECT_EQ(AskAboutTask(ActionId{0x160D01}), ost::eNotHandled);
    EXPECT_THAT(Heard(), IsEmpty());
}

TEST_F(TmEventsTest, TurnsProfileMessagesIntoEvents) {
    Join<Messages>();
    // Message 0x1000 always raises "state" here, and "finished" after it for certain states: 0x94,
    // 0xA0 and 0x4000F0 do so, while 208 (0xD0) and 0x300031 do not. The state 0xA0 under message
    // 0x1001 raises nothing, so the state alone does not decide.
    const struct {
        std::uint32_t id, state;
        Log events;
    } cases[] = {
        {0x1000, 0x300031, {"state"}},
        {0x1000, 208, {"state"}},
        {0x1000, 0x94, {"state", "finished"}},
        {0x1000, 0xA0, {"state", "finished"}},
        {0x1000, 0x4000F0, {"state", "finished"}},
        {0x1001, 0xA0, {}},
        {0x1002, 0, {"1002"}},
        {0x1003, 0, {"1003"}},
        {0x1004, 0, {"modified"}},
        {0x1005, 0, {"settings"}},
        {0x1009, 0, {"1009"}},
    };
    for (const auto& [id, state, events] : cases) {
        ost::cProfile task;
        task.state = ost::TaskState{state};
        std::ignore =
            taskManager->SendMessage(ost::MessageClass::Profiles, ost::MessageId{id}, nullptr, &task);
        // This send must add nothing. The log is compared after both sends, so an event raised for
        // a null profile would appear as a surplus entry.
        std::ignore =
            taskManager->SendMessage(ost::MessageClass::Profiles, ost::MessageId{id});  // without a profile
        EXPECT_EQ(Heard(), events) << id << " " << state;
    }
}

TEST_F(TmEventsTest, UsesTheFirstAnswerToARequest) {
    void* service = nullptr;
    EXPECT_EQ(callbacks->QueryService(0, 0, "Crypto", &service), ost::eNotHandled);
    Join<Requests>();
    // The owner sits between two other subscribers. That lets the test see both that the one
    // before it is passed over and that the one after it is not reached.
    const auto owner = Join<Requests>();
    Join<Requests>();
    // While the answers are eNotHandled, the request goes through all three subscribers. The
    // legacy event is raised even though there is no information record.
    EXPECT_EQ(AskUser(nullptr), ost::eNotHandled);
    EXPECT_EQ(callbacks->FilterTaskMessage(1, 2, 3, 4, 5), error_t{0x8000004B});
    EXPECT_THAT(Heard(), ElementsAre("legacy", "legacy", "legacy", "15", "15", "15"));

    Join<Alerts>();
    // A failure code other than eNotHandled is an answer too, so the third subscriber is not
    // asked. The alert subscriber stays silent as well: the legacy event comes first, and an
    // answer to it skips the alert events.
    owner->answer = ost::eNotReady;
    ost::cAskAction alert;
    EXPECT_EQ(AskUser(&alert), ost::eNotReady);
    // A throw also ends the round and is reported as eUnexpected, so "Crypto" is logged twice and
    // not three times.
    owner->throws = true;
    EXPECT_EQ(callbacks->QueryService(0, 0, "Crypto", &service), ost::eUnexpected);
    EXPECT_THAT(Heard(), ElementsAre("legacy", "legacy", "Crypto", "Crypto"));
}

TEST_F(TmEventsTest, HidesUnwantedAlertsOnlyWithADefaultAction) {
    const auto alerts = Join<Alerts>();
    ost::cCancelableAskAction alert;
    alert.nestedAskAction = ost::cAskAction().Clone();
    EXPECT_EQ(AskUser(&alert), ost::eNotHandled);
    // One request, two type IDs: the showing event gets a record of type f0800 and the shown event
    // one of type 9a2900, so the handlers must not be assumed to see the same object.
    EXPECT_THAT(Heard(), ElementsAre("change?", "show?", "appearance", "showing f0800", "shown 9a2900"));
    EXPECT_EQ(waitForGui, 1);

    // A wish to hide the alert is not enough: with no default action to take in the user's place,
    // it goes on to "showing". This call passes no GUI pointer, and "shown" does not follow.
    alerts->show = false;
    EXPECT_EQ(callbacks->AskAction(nullptr, ActionId{1}, &alert, nullptr, nullptr), ost::eNotHandled);
    EXPECT_THAT(Heard(), ElementsAre("change?", "show?", "default?", "appearance", "showing f0800"));

    // Now there is a default action, and the request ends there with 1. The appearance event is
    // not raised, so waitForGui keeps the 7 from AskUser.
    alerts->hasDefault = true;
    EXPECT_EQ(AskUser(&alert), error_t{1});
    EXPECT_THAT(Heard(), ElementsAre("change?", "show?", "default?"));
    EXPECT_EQ(waitForGui, 7);
}

TEST_F(TmEventsTest, AnnouncesRequestsOfTheOlderUserInterface) {
    Join<Alerts>();
    ost::UserQuestion question;
    ost::ItemRequest item;
    ost::ItemPairRequest pair;
    // These records skip the change, show and default questions. Under action 0x13030B the
    // question raises both "showing" and "shown", the two item requests just "shown". The question
    // under action 1 raises just "shown", which is the fifth entry.
    for (Serializable* const request : std::initializer_list<Serializable*>{&question, &item, &pair})
        EXPECT_EQ(AskUser(request, 0x13030B), ost::eNotHandled);
    EXPECT_EQ(AskUser(&question), ost::eNotHandled);
    EXPECT_THAT(Heard(), ElementsAre("showing 130300", "shown 130300", "shown 130200", "shown 130a00",
                                     "shown 130300"));
    EXPECT_EQ(gui, ost::kChooseGui);
}

TEST_F(TmEventsTest, PrefersActiveAdministratorsForAlerts) {
    auto& accounts = machine.accounts();
    accounts.LogOn(u"Guest", 2);
    accounts.LogOn(u"Administrator", 3);
    constexpr UiSessionId kGuest = MakeUiSessionId(2, 200), kAdministrator = MakeUiSessionId(3, 300);
    neighbours->sessions = {{200, kGuest}, {300, kAdministrator}};
    // Each call makes a new alert, and AskUser presets gui again, so a choice cannot be left over
    // from the call before.
    const auto chosen = [&] {
        ost::cAskAction alert;
        EXPECT_EQ(AskUser(&alert), ost::eNotHandled);
        return gui;
    };
    EXPECT_EQ(chosen(), 1);  // administrator at the console
    // Guest now has the console, yet the connected administrator in session 3 is chosen: the
    // administrator's role outweighs the console.
    accounts.SetConsole(2);
    EXPECT_EQ(chosen(), GuiId(kAdministrator));
    // A disconnected administrator no longer counts, so Guest is next. Once session 2 is
    // disconnected as well and has lost the console, nobody is left to prefer and the alert goes
    // to kAllGuis.
    accounts.SetConnected(3, false);
    EXPECT_EQ(chosen(), GuiId(kGuest));
    accounts.SetConnected(2, false);
    accounts.SetConsole(0xFFFFFFFF);
    EXPECT_EQ(chosen(), ost::kAllGuis);
}

TEST_F(TmEventsTest, SelectsTheCustomizationEventByReason) {
    Join<Settings>();
    ost::cCfg settings;
    ost::cProfile profile;
    // The reason picks the event, and the record must suit it: reason 7 accepts a cProfile and
    // rejects a cCfg. Reason 3 raises the same event as reason 1 and may then tell the UI
    // emulator, which happens for "Updater" but not for "Unknown".
    const struct {
        const char* name;
        Serializable& record;
        std::int32_t level;
        std::uint32_t reason;
        Log events;  // empty: rejected
    } cases[] = {
        {"Updater", settings, 2, 1, {"settings"}},
        {"Updater", settings, 2, 3, {"settings", "Updater2"}},
        {"Unknown", settings, 2, 3, {"settings"}},
        {"", settings, 0, 3, {"settings"}},
        {"", settings, 2, 1, {}},
        {"Updater", settings, 2, 4, {"named"}},
        {"Updater", profile, 2, 7, {"profile"}},
        {"Updater", settings, 2, 7, {}},
    };
    for (const auto& [name, record, level, reason, events] : cases) {
        // An empty list expects two things, eInvalidArgument here and silence in the log below, so
        // a rejected call must not raise an event first. The error that Neighbours returns for
        // "Updater2" does not reach the caller, who still gets sOk.
        EXPECT_EQ(callbacks->CustomizeSettings(name, record, level, ost::CustomizeReason{reason}, nullptr),
                  events.empty() ? ost::eInvalidArgument : ost::sOk);
        EXPECT_EQ(Heard(), events) << name << " " << reason;
    }
}

TEST_F(TmEventsTest, ForwardsSettingsOfServicesOutsideTheProduct) {
    Join<Settings>();
    tuva::any_struct_t settings;
    // Two of the four names are forwarded. "bl.news" and "dns_client.HostResolver" are held back,
    // while the bare "bl" and the longer "dns_client.HostResolver2" pass, so a simple comparison
    // of prefixes would give the wrong result.
    for (const auto* const service :
         {u"bl.news", u"bl", u"dns_client.HostResolver", u"dns_client.HostResolver2"})
        Fire(&tuva::IServiceSettingsEvents::CustomizeServiceSettings, service, settings);
    Fire(&tuva::IServiceSettingsEvents::OnServiceSettingsNotification, 1, 2);
    // The 0 is not handed to the subscriber, which gets the class ID and the settings.
    Fire(&tuva::ISettingsChangedEvent::OnSettingsChanged, tuva::ClassId{0xABC}, 0, settings);
    EXPECT_THAT(Heard(), ElementsAre("bl", "dns_client.HostResolver2", "12", "abc"));
}

TEST_F(TmEventsTest, FindsRunningApplicationsOfSleepingModeRequests) {
    ost::cSleepingModeInfo request;
    // Two failures are kept apart: no record is an invalid argument, while a record without a
    // process provider in place is not ready.
    EXPECT_EQ(AskAboutTask(ActionId::SleepingMode), ost::eInvalidArgument);
    EXPECT_EQ(AskAboutTask(ActionId::SleepingMode, &request), ost::eNotReady);

    // Put in place long after the callbacks were fetched, so the provider has to be looked up at
    // the time of a request.
    Put<tuva::app_ctrl::IProcessProvider>(tuva::Make<host::ProcessProvider>());
    request.applications.resize(3);
    auto &game = request.applications[0], &player = request.applications[1],
         &ignored = request.applications[2];
    // The game and ignored entries share a pattern, so the enabled field is what sets them apart.
    // The player entry starts as running to show that an outdated mark is cleared.
    game.pattern = ignored.pattern = u"C:\\Apps\\**\\game?.exe";
    player.pattern = u"C:\\Apps\\*\\player.exe";
    game.enabled = player.enabled = player.running = 1;
    // A single * covers one folder, so the path with both a and b does not match the player
    // pattern. The result has the same digits that tuva::eNotFound leaves in the log of the start
    // test.
    machine.processes().Add({.path = u"C:\\Apps\\a\\b\\player.exe"});
    EXPECT_EQ(AskAboutTask(ActionId::SleepingMode, &request), error_t{0x8000004C});

    // Here ** covers both folders and ? the digit in game1.exe. The first request after that
    // returns 1; repeating it with the same record and the same processes returns 0.
    machine.processes().Add({.path = u"C:\\Apps\\a\\b\\game1.exe"});
    EXPECT_EQ(AskAboutTask(ActionId::SleepingMode, &request), error_t{1});
    EXPECT_EQ(AskAboutTask(ActionId::SleepingMode, &request), error_t{0});
    EXPECT_THAT((std::array{game.running, player.running, ignored.running}), ElementsAre(1, 0, 0));
}

}  // namespace
}  // namespace bl::product
