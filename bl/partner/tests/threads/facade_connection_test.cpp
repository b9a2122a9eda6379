#include "remote_connection.h"
#include "suite_fixture.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::partner {
namespace {

using namespace std::chrono_literals;
using namespace vesp;
using host::partner::SuiteSetup;
using testing::HasSubstr;
using testing::Not;

struct FacadeConnectionTest : SuiteFixture {
    tuva::InterfacePtr<IHuxFacade> Facade() {
        tuva::InterfacePtr<IHuxFacade> facade;
        const result_t result = Get<IHuxFacadeProvider>()->GetFacade(facade);
        EXPECT_EQ(result, facade ? tuva::sOk : tuva::eNotReady);
        return facade;
    }
    int CountLoadedLibraries() {
        return machine.modules().IsLoaded(PathOf(kRemoteLoaderLibrary)) +
               machine.modules().IsLoaded(PathOf(kRemoteServicesLibrary)) +
               machine.modules().IsLoaded(PathOf(kMetaInfoLibrary));
    }
    std::string After(winapi::Ticks100ns time) { return Settle(), machine.clock().Advance(time), Heard(); }
    void Accept(const char* agreement, bool accepted) {
        agreements->Answer(agreement, accepted);
        Fire(&licensing::agreements::IAcceptanceFactChangedEvent::OnAcceptanceFactChanged,
             licensing::agreements::AgreementAcceptanceFact{.agreementId = agreement, .accepted = accepted});
    }
};

// --- Connecting and disconnecting

TEST_F(FacadeConnectionTest, ConnectsWheneverTheSuiteRuns) {
    Start();
    EXPECT_EQ(Heard(), "");
    EXPECT_EQ(Facade(), nullptr);
    for (int life = 0; life < 2; ++life) {
        Install();
        EXPECT_EQ(Heard(), "+");
        EXPECT_EQ(Facade(), witness->facade);
        detector->Announce(id::Hux);
        suite.RequestSync();
        EXPECT_EQ(After(60s), "");

        suite.Stop();
        EXPECT_EQ(Heard(), "-");
        EXPECT_EQ(witness->facade->NotifyEvent(HuxEvent::TolkConnected), tuva::eNotReady);
        suite.Start();
        EXPECT_EQ(Heard(), "+");

        Remove();
        EXPECT_EQ(Heard(), "-");
        EXPECT_EQ(CountLoadedLibraries(), 0);
    }
    EXPECT_EQ(suite.log().registrations, 4);
    const int waits = machine.Calls("WaitForMultipleObjects");
    EXPECT_EQ(After(1h), "");
    EXPECT_EQ(machine.Calls("WaitForMultipleObjects"), waits);
}

TEST_F(FacadeConnectionTest, ConnectsOnlyAfterTheLicenseIsAccepted) {
    agreements->Answer("Eula", false);
    Start();
    Install();
    Remove();  // sets the reinit event, which no loop consumes
    Install();
    Accept("Zeph", true);
    Accept("Eula", false);
    EXPECT_EQ(Heard(), "");
    Accept("Eula", true);
    EXPECT_EQ(Heard(), "+");
}

TEST_F(FacadeConnectionTest, DetectsCrashesWithinAMinute) {
    StartConnected();
    suite.Vanish();
    EXPECT_EQ(After(59s), "");
    EXPECT_EQ(After(1s), "-");
    suite.Start();
    EXPECT_EQ(Heard(), "+");

    suite.Vanish();  // restarts before the next check
    suite.Start();
    EXPECT_EQ(Heard(), "-+");
    EXPECT_TRUE(suite.IsProductRegistered());
}

TEST_F(FacadeConnectionTest, ReloadsTheLibrariesWhenTheSuiteRequestsIt) {
    StartConnected();
    suite.RequestReinit();
    EXPECT_EQ(Heard(), "-+");
    suite.Stop();
    EXPECT_EQ(Heard(), "-");
    suite.RequestReinit();
    EXPECT_EQ(Heard(), "");
    EXPECT_EQ(machine.modules().Loads(PathOf(kRemoteLoaderLibrary)), 3);
}

TEST_F(FacadeConnectionTest, NeverRunsMoreThanOneLoop) {
    StartConnected();
    for (int round = 0; round < 20; ++round) {
        agreements->Answer("Eula", false);
        detector->Announce(id::Hux);  // a Start that fails acts as a Stop
        Accept("Eula", true);
        if (round % 2) suite.RequestReinit();
    }
    const std::string heard = Heard();
    EXPECT_THAT(heard, testing::MatchesRegex("(-\\+)+"));
    EXPECT_EQ(suite.log().registrations, 1 + std::ranges::count(heard, '+'));
    const int waits = machine.Calls("WaitForMultipleObjects");
    EXPECT_EQ(After(60s), "");
    EXPECT_EQ(machine.Calls("WaitForMultipleObjects"), waits + 1);
}

struct SlowListener final : tuva::Implements<IHuxVespFacadeConnectionEvents> {
    tuva::result_t OnFacadeConnected(IHuxFacade*) override { return tuva::sOk; }
    tuva::result_t OnFacadeDisconnected() override { return released.Wait(); }
    tuva::windows::Event released;
};

TEST_F(FacadeConnectionTest, ReconnectsToTheSuiteWhenAnotherProductIsRemoved) {
    StartConnected();
    Install(id::Velto);
    const auto listener = tuva::Make<SlowListener>();
    tuva::Check(listener->released.Create(false));
    Subscribe<IHuxVespFacadeConnectionEvents>(listener.get());
    Remove(id::Velto);
    ASSERT_TRUE(suite.AwaitIdle(std::chrono::steady_clock::now() + 1min));
    detector->Announce(id::Velto);  // again, before the new connection begins
    tuva::Check(listener->released.Set());
    EXPECT_EQ(Heard(), "-+");
}

TEST_F(FacadeConnectionTest, DisconnectsCompletelyWhenTheProductStops) {
    StartConnected();
    tuva::InterfacePtr<IVespFacade> kept;
    EXPECT_EQ(suite.CallProduct(
                  [&](IVespFacade& product) { return kept = tuva::InterfacePtr(&product), tuva::sOk; }),
              tuva::sOk);
    suite.RequestReinit();
    Fire(&product_platform::IGoingToStopEvent::OnGoingToStop);
    EXPECT_FALSE(suite.IsProductRegistered());
    EXPECT_EQ(CountLoadedLibraries(), 0);
    EXPECT_EQ(kept->OnDisconnecting(), tuva::eNotReady);
    detector->Announce(id::Hux);
    EXPECT_THAT(Heard(), testing::EndsWith("-"));
}

TEST_F(FacadeConnectionTest, RejectsCallsThroughAnOldFacade) {
    StartConnected();
    tuva::InterfacePtr<IVespFacade> old;
    std::ignore = suite.CallProduct(
        [&](IVespFacade& product) { return old = tuva::InterfacePtr(&product), tuva::sOk; });
    suite.RequestReinit();
    EXPECT_EQ(Heard(), "-+");
    EXPECT_EQ(old->OnDisconnecting(), tuva::eNotReady);
    EXPECT_EQ(Heard(), "");
}

// --- Failures

TEST_F(FacadeConnectionTest, ChecksOnceAMinuteWithoutNamedEvents) {
    machine.Fail("CreateEventW", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY, .times = 2, .about = "Global"});
    Install();
    suite.Stop();
    machine.Fail("WaitForMultipleObjects", {.error = winapi::ERROR_ACCESS_DENIED});
    Start();
    Settle();
    suite.Start();
    EXPECT_EQ(After(59s), "");
    EXPECT_EQ(After(1s), "+");
    EXPECT_EQ(machine.Calls("WaitForMultipleObjects"), 2);
}

TEST_F(FacadeConnectionTest, CleansUpAndRetriesAfterAFailedInitialization) {
    const auto damage = [&](auto library) {
        return [=, this] { machine.files().Write(PathOf(library), "text"); };
    };
    const std::function<void()> faults[] = {
        damage(kRemoteLoaderLibrary),
        damage(kRemoteServicesLibrary),
        damage(kMetaInfoLibrary),
        [&] { machine.Fail("GetProcAddress", {.error = 127, .about = "OSTGetConnection"}); },
        [&] { machine.Fail("_beginthreadex", {.error = winapi::ERROR_NOT_ENOUGH_MEMORY}); },
    };
    Start();
    for (const auto& fault : faults) {
        SCOPED_TRACE(&fault - faults);
        host::partner::Install(world, id::Hux);
        fault();
        detector->Announce(id::Hux);
        EXPECT_EQ(Heard(), "");
        EXPECT_EQ(CountLoadedLibraries(), 0);
        Install();
        EXPECT_EQ(Heard(), "+");
        Remove();
        EXPECT_EQ(Heard(), "-");
    }
}

TEST_F(FacadeConnectionTest, RetriesRefusedRegistrations) {
    suite.Change([](SuiteSetup& setup) { setup.registration = tuva::eAccessDenied; });
    Install();
    Start();
    EXPECT_EQ(Heard(), "");
    suite.Change([](SuiteSetup& setup) { setup.registration = tuva::sOk; });
    EXPECT_EQ(After(60s), "+");
}

TEST_F(FacadeConnectionTest, UsesTheAuthorizationDataWithoutTracingIt) {
    suite.Change([](SuiteSetup& setup) { setup.authorizationData = "{sesame}"; });
    Install();
    Start();
    EXPECT_EQ(Heard(), "");
    machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", u"HuxRemoteAuthorizationData",
                               u"{sesame}");
    suite.RequestReinit();
    EXPECT_EQ(Heard(), "+");
    EXPECT_THAT(Traces(), Not(testing::AnyOf(HasSubstr("sesame"), HasSubstr(kDefaultAuthorizationData))));
}

TEST_F(FacadeConnectionTest, UsesTheTaskManagerThatTheLoaderPublishes) {
    suite.Change([](SuiteSetup& setup) { setup.loaderPublishesObjects = true; });
    machine.modules().RemoveExport(PathOf(kRemoteServicesLibrary), "OSTGetConnectionByPublishedObjectName");
    StartConnected();
}

TEST_F(FacadeConnectionTest, AcceptsTrailingBackslashesAndGuidsWithoutBraces) {
    Install();
    const std::u16string folder = host::partner::FolderOf(id::Hux);
    const auto remote = MakeHuxRemoteConnection(*locator);
    EXPECT_ANY_THROW(remote->Initialize(folder, "3D9A6E15"));
    EXPECT_FALSE(remote->IsInitialized());
    EXPECT_FALSE(remote->IsConnected());
    remote->Initialize(folder + u"\\", "3D9A6E15-C472-4B8F-A05D-E81F27C6B943");
    EXPECT_TRUE(remote->IsConnected());
    remote->Deinitialize();

    EXPECT_EQ(Get<IHuxRemoteConnectionSetter>()->SetRemoteConnection(remote.get()), tuva::sOk);
    Start();
    EXPECT_EQ(Heard(), "+");
    EXPECT_TRUE(remote->IsInitialized());
}

// --- The adapter

struct StateSink final : tuva::Implements<IHuxAntiBannerEvents, IHuxAntiTrackingEvents> {
    tuva::result_t OnAntiBannerStateChanged() override { return heard += "banner ", tuva::sOk; }
    tuva::result_t OnAntiTrackingStateChanged() override { return heard += "tracking ", tuva::sOk; }
    std::string heard;
};

TEST_F(FacadeConnectionTest, ForwardsCallsToTheSuite) {
    StartConnected();
    const auto facade = Facade();
    const auto sink = tuva::Make<StateSink>();
    tuva::InterfacePtr<IHuxAntiBannerSubscription> banners;
    tuva::InterfacePtr<IHuxAntiTrackingSubscription> tracking;
    ASSERT_EQ(facade->GetAntiBannerSubscriptionIface(banners), tuva::sOk);
    ASSERT_EQ(facade->GetAntiTrackingSubscriptionIface(tracking), tuva::sOk);
    EXPECT_EQ(banners->Subscribe(sink.get()), tuva::sOk);
    EXPECT_EQ(tracking->Subscribe(sink.get()), tuva::sOk);
    suite.Change(
        [](SuiteSetup& setup) { setup.antiTracking = HuxAntiTrackingState::Monitor, setup.tierId = 7; });
    suite.Change([](SuiteSetup& setup) { setup.antiBanner = HuxAntiBannerState::Enabled; });
    Settle();
    EXPECT_EQ(sink->heard, "tracking banner ");

    std::uint32_t tier = 0, feature = 0;
    HuxAntiBannerState state{};
    bool running = false;
    EXPECT_EQ(facade->GetTierInfo(tier, feature), tuva::sOk);
    EXPECT_EQ(facade->GetAntiBannerState(state), tuva::sOk);
    EXPECT_EQ(facade->IsProtectionRunning(running), tuva::sOk);
    EXPECT_EQ(std::tuple(tier, feature, state, running),
              std::tuple(7u, 1u, HuxAntiBannerState::Enabled, true));
    EXPECT_EQ(facade->NotifyEvent(HuxEvent::TolkConnected), tuva::sOk);
    EXPECT_EQ(suite.log().events, std::vector{HuxEvent::TolkConnected});

    suite.Change([](SuiteSetup& setup) { setup.missingQueries = {IHuxTier::kIid}; });
    EXPECT_EQ(facade->GetTierInfo(tier, feature), tuva::eNotSupported);
    suite.Vanish();
    EXPECT_EQ(facade->Navigate(1), tuva::eNotReady);
}

TEST_F(FacadeConnectionTest, ReportsMonitoringAsDisabledForOlderSuites) {
    using enum HuxAntiTrackingState;
    StartConnected();
    HuxAntiTrackingState state{};
    for (const auto [theirs, older] :
         {std::pair{Block, Block}, {Unsupported, Unsupported}, {Disabled, Disabled}, {Monitor, Disabled}}) {
        suite.Change([&](SuiteSetup& setup) { setup.antiTracking = theirs, setup.missingQueries = {}; });
        EXPECT_EQ(Facade()->GetAntiTrackingState(state), tuva::sOk);
        EXPECT_EQ(state, theirs);
        suite.Change([](SuiteSetup& setup) { setup.missingQueries = {IHuxAntiTracking::kIid}; });
        EXPECT_EQ(Facade()->GetAntiTrackingState(state), tuva::sOk);
        EXPECT_EQ(state, older);
    }
    suite.Change([](SuiteSetup& setup) { setup.missingQueries.insert(IHuxAntiTrackingSwitch::kIid); });
    EXPECT_EQ(Facade()->GetAntiTrackingState(state), tuva::eNotSupported);
}

}  // namespace
}  // namespace bl::partner
