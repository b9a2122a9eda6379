/*
 * Runs the requesters for regions, profiles, features, known problems and provider settings
 * against a host that can refuse, fail or hold its answers. Requests go through Spy, which notes
 * them and their cancellations by name; the replies reach Answers as lines of text, and published
 * failures are read from errors. A test sets the fate of requests, asks, lets the queued work
 * settle and takes the logs, which also empties them. Retries and timeouts depend on the machine's
 * clock, which the tests move. The last tests stop the product while retries and requests run on
 * other threads.
 */
#include <future>
#include <latch>

#include "servers_fixture.h"

namespace bl::vpn {
namespace {

using namespace std::chrono_literals;
using namespace vpn_client_facade;
using host::VpnRequestFate;
using host::VpnSetup;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;

// Turns a reply into its name and the number of its items, so "regions 4" stands for a list of
// four regions. Known problems come without a count.
struct Answers final : tuva::Implements<IRegionsRequesterEvents, IFeaturesRequesterEvents,
                                        IKnownProblemsRequesterEvents, IVpnProviderSettingsRequesterEvents>,
                       Log {
    result_t OnRegionsReceived(const Regions& regions) override { return Count("regions", regions); }
    result_t OnProxyRegionsReceived(const Regions& regions) override { return Count("proxies", regions); }
    result_t OnAvailableProfilesReceived(const Profiles& profiles) override {
        return Count("profiles", profiles);
    }
    result_t OnProfileRegionsReceived(const tuva::string8_t& profile, const Regions& regions) override {
        return Count(profile, regions);
    }
    result_t OnFeaturesReceived(const Features& features) override { return Count("features", features); }
    result_t OnKnownProblemsReceived(const std::optional<InfraProblem>&) override { return Add("problems"); }
    result_t OnSettingsReceived(const ProviderSettingsList& settings) override {
        return Count("providers", settings);
    }

    result_t Count(std::string_view name, const auto& items) {
        // Runs inside the notification, before the reply is logged, so a test can call back into
        // the requesters from there.
        if (meanwhile) meanwhile();
        return Add(std::string(name) + " " + std::to_string(items.size()));
    }
    std::function<void()> meanwhile;
};

// Forwards requests to the host's client, and records them and their cancellations.
struct Spy final : tuva::Implements<tuva::IVpnServiceClient> {
    // Stands in for the host's request handle: it notes the name when the requester cancels, then
    // passes the call on.
    struct Operation final : tuva::Implements<tuva::IVpnServiceRequest> {
        Operation(Spy& spy, std::string name, Request real)
            : spy(spy), name(std::move(name)), real(std::move(real)) {}
        result_t Cancel() override { return std::ignore = spy.cancelled.Add(name), real->Cancel(); }
        // A plain reference, so the spy has to outlive the operations that it hands out.
        Spy& spy;
        const std::string name;
        const Request real;
    };

    explicit Spy(InterfacePtr<tuva::IVpnServiceClient> real) : real(std::move(real)) {}

    // The host has already been called when this runs, because its result is an argument. By then
    // request holds the host's handle, which is replaced by one that notes cancellations. Without
    // a handle there is nothing to wrap, but the request is noted all the same.
    result_t Note(std::string_view name, result_t result, Request& request) {
        std::ignore = asked.Add(name);
        if (request) request = tuva::Make<Operation>(*this, std::string(name), request);
        return result;
    }
    result_t RequestProfileRegions(const tuva::string8_t& profile, tuva::IRegionsResultSink* sink,
                                   Request& request) override {
        // Runs before the host is called, so a test can hold up a retry that has begun.
        if (beforeRegions) beforeRegions();
        // Keeps the sink of this request alive, so a test can answer it later in the host's place.
        if (keptSink) *keptSink = InterfacePtr(sink);
        // The host may be asked for another spelling, while the log shows the one that the
        // requester used.
        return Note(profile, real->RequestProfileRegions(respelt.value_or(profile), sink, request), request);
    }
    result_t RequestAvailableProfiles(tuva::IProfilesResultSink* sink, Request& request) override {
        return Note("profiles", real->RequestAvailableProfiles(sink, request), request);
    }
    result_t RequestFeatures(tuva::IFeaturesResultSink* sink, Request& request) override {
        return Note("features", real->RequestFeatures(sink, request), request);
    }
    result_t RequestProblems(const KnownProblemsParams& params, tuva::IKnownProblemsResultSink* sink,
                             Request& request) override {
        return Note("problems " + params.text1.value_or(""), real->RequestProblems(params, sink, request),
                    request);
    }
    result_t RequestProviderSettings(const ProviderSettingsParams& params,
                                     tuva::IProviderSettingsResultSink* sink, Request& request) override {
        return Note("providers " + params.locale, real->RequestProviderSettings(params, sink, request),
                    request);
    }
    result_t CreateConnection(const ConnectionSettings&, tuva::IVpnServiceConnectionEvents*,
                              InterfacePtr<tuva::IVpnServiceConnection>&) override {
        return tuva::eNotImplemented;
    }
    result_t PrepareProtocol(vesp::VpnProtocol) override { return tuva::eNotImplemented; }
    result_t SetPreferredVpnProvider(VpnProvider) override { return tuva::eNotImplemented; }

    const InterfacePtr<tuva::IVpnServiceClient> real;
    Log asked, cancelled;
    std::optional<tuva::string8_t> respelt;
    std::function<void()> beforeRegions;
    InterfacePtr<tuva::IRegionsResultSink>* keptSink = nullptr;
};

struct InfraRequestsTest : ServersTest {
    InfraRequestsTest() {
        Put<tuva::IVpnServiceClient>(spy);
        Subscribe<IRegionsRequesterEvents>(answers.get());
        Subscribe<IFeaturesRequesterEvents>(answers.get());
        Subscribe<IKnownProblemsRequesterEvents>(answers.get());
        Subscribe<IVpnProviderSettingsRequesterEvents>(answers.get());
    }

    // Sends one request of each kind; the results are in the order of the calls. GetRegions() and
    // GetProxyRegions() reach the client as requests for the profiles "DefaultProfile" and
    // "MultihopProxy", which is why the expected names in all begin with these.
    std::vector<result_t> AskAll() {
        return {Requester()->GetRegions(),
                Requester()->GetProxyRegions(),
                Requester()->GetAvailableProfiles(),
                Requester()->GetProfileRegions("Torrent"),
                Get<IFeaturesRequester>()->GetFeatures(),
                Get<IKnownProblemsRequester>()->GetProblems({.text1 = "x"}),
                Get<IVpnProviderSettingsRequester>()->GetSettings({"de"})};
    }
    // Gives all five kinds the same fate. Changing it between a request and its retry decides how
    // the retry ends.
    void SetFate(VpnRequestFate fate) {
        client->Change([&](VpnSetup& setup) {
            setup.regionsRequests = setup.profilesRequests = setup.featuresRequests = setup.problemsRequests =
                setup.providersRequests = fate;
        });
    }
    InterfacePtr<IRegionsRequester> Requester() { return Get<IRegionsRequester>(); }
    // Settles first so that requests sent by queued work are included.
    Lines Asked() { return Settle(), spy->asked.Take(); }
    void InternetReturns() { Fire(&IInternetStateEvents::OnInternetStateChanged, InternetState::Available); }
    void GoToStop() { Fire(&product_platform::IGoingToStopEvent::OnGoingToStop); }

    const InterfacePtr<Spy> spy = tuva::Make<Spy>(client);
    const InterfacePtr<Answers> answers = tuva::Make<Answers>();
    const Lines all = {"DefaultProfile", "MultihopProxy", "profiles",    "Torrent",
                       "features",       "problems x",    "providers de"};
};

TEST_F(InfraRequestsTest, SendsOneRequestPerKindAndKeyAtATime) {
    SetFate({.held = true});
    EXPECT_THAT(AskAll(), Each(sOk));
    // sFalse means that the same request is still on its way; the log below shows that no second
    // one was sent.
    EXPECT_THAT(AskAll(), Each(sFalse));
    EXPECT_EQ(Asked(), all);
    // Another profile is another key, so it may go out while Torrent is pending.
    EXPECT_EQ(Requester()->GetProfileRegions("Streaming"), sOk);

    client->AnswerHeldRequests();
    EXPECT_THAT(Heard(answers), ElementsAre("regions 4", "proxies 2", "profiles 4", "Torrent 1", "features 2",
                                            "problems", "providers 2", "Streaming 1"));
    SetFate({});
    // The answers have freed the kinds and keys, so the same requests are accepted again.
    EXPECT_THAT(AskAll(), Each(sOk));
}

TEST_F(InfraRequestsTest, CompletesARequestWhoseAnswerNamesAnotherProfile) {
    spy->respelt = "Torrent";
    for (int time = 0; time < 2; ++time) {
        // In the second pass, sOk shows that the first request was completed although its answer
        // said "Torrent" and not "torrent". Otherwise it would still be pending and give sFalse.
        EXPECT_EQ(Requester()->GetProfileRegions("torrent"), sOk);
        EXPECT_THAT(Heard(answers), ElementsAre("Torrent 1"));
    }
}

TEST_F(InfraRequestsTest, RestrictsRequestsWithoutConsentOrWithADisabledProvider) {
    constexpr result_t kNo = tuva::eProhibited;
    SetConsent(false);
    EXPECT_THAT(AskAll(), Each(kNo));
    EXPECT_THAT(Asked(), IsEmpty());

    SetConsent(true);
    Fire(&licensing::agreements::IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
         licensing::agreements::AgreementAcceptanceFact{.accepted = true});
    // Nobody has asked again: the accepted agreement alone makes the seven refused requests go
    // out.
    EXPECT_THAT(Asked(), SizeIs(7));
    // The second flag stays set after the removal below and blocks none of these requests.
    ASSERT_EQ(Get<IFacadeConfigurator>()->BlockRequests(VpnProviderIsDisabled | 2), sOk);
    // A disabled provider stops regions, profiles and features, but not known problems or provider
    // settings.
    EXPECT_THAT(AskAll(), ElementsAre(kNo, kNo, kNo, kNo, kNo, sOk, sOk));
    ASSERT_EQ(Get<IFacadeConfigurator>()->RemoveBlockRequests(VpnProviderIsDisabled), sOk);
    // Requests that were prohibited from the start aren't published as errors.
    EXPECT_THAT(Heard(errors), IsEmpty());
    EXPECT_THAT(AskAll(), Each(sOk));
}

TEST_F(InfraRequestsTest, RetriesOnlyTransientFailures) {
    // refusal is what the host returns at once, error what it reports later, and result what the
    // caller gets. The first three refusals count as success and aren't published. The fourth goes
    // to the caller and is published, but not repeated. Of the later errors, 0x80000046 is final,
    // and the others are published with " retry" and repeated.
    const struct {
        std::uint32_t refusal, error, result;
        Lines published;
        bool repeated = false;
    } kCases[] = {
        {0xA05D001C, 0, 0, {}},
        {0xA05D0026, 0, 0, {}},
        {0xA05D0027, 0, 0, {}},
        {0xA0010006, 0, 0xA0010006, {"Regions a0010006"}},
        {0, 0x80000046, 0, {"Regions 80000046"}},
        {0, 0xA0010006, 0, {"Regions a0010006 retry"}, true},
        {0, 0x80020001, 0, {"Regions 80020001 retry"}, true},
        {0, 0x80010116, 0, {"Regions 80010116 retry"}, true},
    };
    for (const auto& [refusal, error, result, published, repeated] : kCases) {
        SetFate({tuva::Result(refusal), tuva::Result(error)});
        EXPECT_EQ(Code(Requester()->GetRegions()), result);
        EXPECT_EQ(Heard(errors), published);
        // From here on the host answers, so a retry shows up as exactly one reply.
        SetFate({});
        Advance(1h);  // the answer resets the retry delays
        // The flag serves as the count: one answer if the request was repeated, otherwise none.
        EXPECT_THAT(answers->Take(), SizeIs(repeated));
    }
    EXPECT_THAT(
        Traces(),
        HasSubstr("[Regions] request failed with rc = 0xa0010006 (CouldntConnect) | Schedule new request"));
}

TEST_F(InfraRequestsTest, RetriesForADayAndAgainWhenTheInternetReturns) {
    SetFate({.error = kCouldntConnect});
    AskAll();
    EXPECT_EQ(Asked(), all);
    Advance(50ms);
    // The first retry comes after 50 ms at the latest. Each request has its own random delay, so
    // their order isn't fixed.
    EXPECT_THAT(Asked(), testing::UnorderedElementsAreArray(all));

    // No task runs between two retries.
    const std::uint64_t tasks = pools->tasksAdded();
    // The second delay is at least 1250 ms, so 1 ms less must pass without any work.
    Advance(1249ms);
    EXPECT_EQ(pools->tasksAdded(), tasks);

    Advance(12h);
    errors->Take();
    Advance(12h);
    // The lines end with the code and not with " retry": after a day each of the seven requests
    // fails once more and gives up.
    EXPECT_THAT(errors->Take(), testing::AllOf(SizeIs(7), Each(testing::EndsWith("a0010006"))));
    SetFate({});
    Fire(&IInternetStateEvents::OnInternetStateChanged, InternetState::NotAvailable);
    Advance(24h);
    // The host would answer now, but no retry is left to ask it.
    EXPECT_THAT(answers->Take(), IsEmpty());

    InternetReturns();
    // The return of the internet starts a new series, which begins with the short delay again.
    Advance(50ms);
    EXPECT_THAT(answers->Take(), SizeIs(7));
    InternetReturns();
    Advance(1h);
    // All requests have been answered, so there is nothing left to repeat.
    EXPECT_THAT(answers->Take(), IsEmpty());
}

TEST_F(InfraRequestsTest, RepeatsUnansweredRequestsAfterFiveMinutes) {
    SetFate({.held = true});
    AskAll();
    Advance(5min - 1ms);
    EXPECT_EQ(Asked(), all);
    SetFate({});
    // The last millisecond completes the five minutes. The repeats are sent at once, without the
    // 25 ms or more of a usual retry, since no more time passes before the answers are checked.
    Advance(1ms);
    EXPECT_THAT(errors->Take(), testing::AllOf(SizeIs(7), Each(HasSubstr(" 80000221"))));
    EXPECT_THAT(spy->cancelled.Take(), SizeIs(7));
    EXPECT_THAT(answers->Take(), SizeIs(6));  // known problems aren't requested again
}

TEST_F(InfraRequestsTest, ReplacesAHangingRetryWhenTheInternetReturns) {
    // Counted before the first request, so the check at the end shows that requests and sinks have
    // all been released.
    const std::uint32_t objects = tuva::ModuleObject::Count();
    SetFate({.error = kCouldntConnect});
    ASSERT_EQ(Requester()->GetRegions(), sOk);
    Settle();
    SetFate({.held = true});
    Advance(50ms);
    InternetReturns();
    Advance(50ms);
    // The first request, its hanging retry and the one that replaces it. The hanging one isn't
    // cancelled at this point, just superseded.
    EXPECT_THAT(Asked(), SizeIs(3));
    EXPECT_THAT(spy->cancelled.Take(), IsEmpty());

    GoToStop();
    // Stopping cancels both, the superseded retry as well as its replacement.
    EXPECT_THAT(spy->cancelled.Take(), SizeIs(2));
    client->AnswerHeldRequests();
    // Answers that arrive after the stop must not reach subscribers.
    EXPECT_THAT(Heard(answers), IsEmpty());
    EXPECT_EQ(tuva::ModuleObject::Count(), objects);
}

TEST_F(InfraRequestsTest, RepeatsAnUnansweredRequestAlthoughASupersededOneFails) {
    SetFate({.error = kCouldntConnect});
    ASSERT_EQ(Requester()->GetRegions(), sOk);
    Settle();
    SetFate({.held = true});
    InterfacePtr<tuva::IRegionsResultSink> superseded;
    spy->keptSink = &superseded;
    Advance(50ms);
    // Cleared before the next retry, which would otherwise overwrite the sink of the superseded
    // one.
    spy->keptSink = nullptr;
    InternetReturns();
    Advance(50ms);
    // This error is one that isn't retried. Coming from the superseded request, it must not end
    // the wait for the newer one, which is still unanswered and is repeated after five minutes.
    EXPECT_EQ(superseded->OnError(tuva::Result(0x80000046)), sOk);
    SetFate({});
    Advance(5min);
    EXPECT_THAT(answers->Take(), SizeIs(1));
}

TEST_F(InfraRequestsTest, CancelsRequestsInAFixedOrder) {
    SetFate({.held = true});
    AskAll();
    ASSERT_EQ(Get<IFacadeConfigurator>()->BlockRequests(VpnProviderIsDisabled), sOk);
    Settle();
    // Known problems aren't cancelled by the block. Their request stays pending, hence the single
    // sFalse when all are asked again.
    EXPECT_THAT(spy->cancelled.Take(), ElementsAre("DefaultProfile", "MultihopProxy", "features", "profiles",
                                                   "providers de", "Torrent"));

    ASSERT_EQ(Get<IFacadeConfigurator>()->RemoveBlockRequests(VpnProviderIsDisabled), sOk);
    EXPECT_THAT(AskAll(), ElementsAre(sOk, sOk, sOk, sOk, sOk, sFalse, sOk));
    stopping = true;
    GoToStop();
    // Stopping cancels known problems, too, and goes through the kinds in another order than the
    // block does.
    EXPECT_THAT(spy->cancelled.Take(), ElementsAre("DefaultProfile", "MultihopProxy", "problems x",
                                                   "providers de", "features", "profiles", "Torrent"));
    EXPECT_THAT(AskAll(), Each(tuva::eInvalidState));
}

TEST_F(InfraRequestsTest, ReportsCanceledRequestsWithoutRepeatingThem) {
    // The first fate leaves requests waiting for an answer, the second leaves them waiting for a
    // retry. Blocking has to end both states and report them alike.
    for (const VpnRequestFate& fate : {VpnRequestFate{.held = true}, {.error = kCouldntConnect}}) {
        SetFate(fate);
        AskAll();
        Settle();
        // Drops the failures of the second fate, so that just the cancellations are left to
        // compare.
        errors->Take();
        ASSERT_EQ(Get<IFacadeConfigurator>()->BlockRequests(VpnProviderIsDisabled), sOk);
        EXPECT_THAT(Heard(errors),
                    testing::UnorderedElementsAre("Regions 80000051", "ProxyRegions 80000051",
                                                  "Features 80000051", "Profiles 80000051",
                                                  "VpnProviderSettings 80000051", "ProfileRegions 80000051"));
        SetFate({});
        ASSERT_EQ(Get<IFacadeConfigurator>()->RemoveBlockRequests(VpnProviderIsDisabled), sOk);
        Asked();
        Advance(1h);
        // Known problems weren't cancelled, so after a failure their retry may still come. If they
        // were held, they time out without being repeated.
        EXPECT_THAT(Asked(), testing::AnyOf(IsEmpty(), ElementsAre("problems x")));
    }
}

TEST_F(InfraRequestsTest, WaitsForARunningRetryWhenStopping) {
    SetFate({.error = kCouldntConnect});
    ASSERT_EQ(Requester()->GetProfileRegions("Torrent"), sOk);
    Settle();
    SetFate({.held = true});
    std::latch running(1), mayGoOn(1);
    // Set after the first request has failed, so it is the retry that stops here: it reports that
    // it runs and then waits for the test.
    spy->beforeRegions = [&] { running.count_down(), mayGoOn.wait(); };
    // Moves the clock without waiting for queued work, which could not finish while the retry is
    // held up.
    machine.clock().Advance(50ms);
    running.wait();

    // Stops on another thread, since the call blocks until the retry is done. The refusal
    // eInvalidState tells the loop below that the stop has begun.
    auto stop = std::async(std::launch::async, [&] { GoToStop(); });
    while (Get<IFeaturesRequester>()->GetFeatures() != tuva::eInvalidState) std::this_thread::yield();
    EXPECT_EQ(stop.wait_for(0s), std::future_status::timeout);
    mayGoOn.count_down();
    stop.get();
    // The retry got its request after the stop had begun, and that request has to be cancelled,
    // too.
    EXPECT_THAT(spy->cancelled.Take(), testing::Contains("Torrent"));
}

TEST_F(InfraRequestsTest, LeavesNothingRunningAfterConcurrentRequestsAndStop) {
    const std::uint32_t objects = tuva::ModuleObject::Count();
    const auto configurator = Get<IFacadeConfigurator>();
    // Each reply sends a new request from inside the notification, which would hang if a lock that
    // the request needs were held there.
    answers->meanwhile = [this] { std::ignore = Get<IKnownProblemsRequester>()->GetProblems({}); };
    // Each role runs on a thread of its own: asking, changing the fate, moving time on and
    // toggling the block. Three of four turns make requests fail, and one of eight blocks them, so
    // answers, retries and cancellations overlap.
    const std::function<void(int)> kRoles[] = {
        [&](int) { AskAll(); },
        [&](int turn) { SetFate({.error = turn % 4 ? kCouldntConnect : sOk}); },
        [&](int) { machine.clock().Advance(50ms), InternetReturns(); },
        [&](int turn) {
            std::ignore = turn % 8 ? configurator->RemoveBlockRequests(1) : configurator->BlockRequests(1);
        },
    };
    {
        // The threads are declared in an inner scope because the jthread destructor requests the
        // end and joins. After the brace no role runs any more.
        std::vector<std::jthread> threads;
        for (const auto& role : kRoles)
            threads.emplace_back([&role](std::stop_token end) {
                for (int turn = 0; !end.stop_requested(); ++turn) role(turn), std::this_thread::yield();
            });
        // Waits for 300 requests, so the stop meets real traffic.
        for (std::size_t asked = 0; asked < 300; std::this_thread::yield()) asked += spy->asked.Take().size();
        GoToStop();
        // Both logs are emptied right after the stop while the roles go on. Whatever is sent or
        // reported later fails the checks below.
        answers->Take();
        spy->asked.Take();
    }
    Settle();
    const std::uint64_t tasks = pools->tasksAdded();
    // Long enough for any retry or timeout that was left behind to come due.
    Advance(24h);
    EXPECT_EQ(pools->tasksAdded(), tasks);
    EXPECT_THAT(Asked(), IsEmpty());
    EXPECT_THAT(answers->Take(), IsEmpty());
    EXPECT_EQ(tuva::ModuleObject::Count(), objects);
}

}  // namespace
}  // namespace bl::vpn
