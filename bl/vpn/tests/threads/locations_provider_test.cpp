/*
 * Runs the locations provider and the converter on top of the requesters, with a host whose
 * servers the tests replace. A getter answers from the cache, or returns sFalse and has the list
 * fetched; the result then arrives as a change event, which Changes logs as text. The converter
 * turns location ids into the host's region and server ids, and the connection decider refuses
 * settings that it can't find. Further tests change features or call back from another thread to
 * show that no lock is held meanwhile.
 */
#include "bl/vpn/locations_provider.h"

#include <future>

#include "bl/vpn/vpn_connection.h"
#include "location_lists.h"
#include "servers_fixture.h"
#include "testing/fake_product_features.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kLocationsProvider;

namespace {

using namespace product_platform;
using namespace vesp;
using host::VpnSetup;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using Texts = tuva::vector_t<tuva::string8_t>;

struct Changes final : tuva::Implements<ILocationsProviderEvents>, Log {
    result_t OnLocationsChanged(const Locations& now) override { return Note("all", now); }
    result_t OnProfileLocationsChanged(const tuva::string8_t& profile, const Locations& now) override {
        return Note(profile, now);
    }
    result_t OnProxyLocationsChanged(const Locations& now) override { return Note("proxy", now); }
    result_t OnUltraReliableLocationsChanged(const Locations& now) override { return Note("reliable", now); }

    result_t Note(std::string_view list, const Locations& now) {
        // Runs inside the notification, before the change is logged.
        if (meanwhile) meanwhile();
        return Add(std::string(list) + ":" + JoinIds(now));
    }
    std::function<void()> meanwhile;
};

struct LocationsProviderTest : ServersTest {
    LocationsProviderTest() {
        Put<IProductFeatureProvider>(features);
        PutEvents<IProductFeatureProviderEvents>();
        Register(kLocationsProvider);
        Subscribe<ILocationsProviderEvents>(changes.get());
        // The first and third servers differ in the case of the region and in a hyphen, but both
        // give the id us_New_York.
        Serve({{"US", "nyc", "New York", {"DefaultProfile", "Streaming"}},
               {"DE", "fra", "Frankfurt", {"DefaultProfile", "MultihopProxy"}, 1},
               {"us", "nyc2", "New-York", {"DefaultProfile"}},
               {"NL", "ams", "Amsterdam", {"Torrent"}}});
    }

    void Serve(tuva::vector_t<host::VpnServer> servers) {
        client->Change([&](VpnSetup& setup) { setup.servers = servers; });
    }
    tuva::InterfacePtr<ILocationsProvider> Provider() { return Get<ILocationsProvider>(); }
    // Asks for the general list, whether cached or not, and returns the changes that follow.
    Lines Refresh() { return std::ignore = Provider()->GetLocations(list), Heard(changes); }
    void ChangeFeature(const char* name) {
        Fire(&IProductFeatureProviderEvents::OnFeaturesStatusChanged,
             tuva::vector_t<FeatureStatusChange>{{name}});
    }
    // Returns text like "us/nyc via de/fra in Torrent", or the error.
    std::string Convert(const ConnectionSettings& settings) {
        // Starts with a stale profile to show that the converter clears what it doesn't set.
        InfraLocations infra{.profile = "stale"};
        const result_t result = Get<IInfraLocationsConverter>()->GetInfraLocations(settings, infra);
        if (Failed(result)) return std::string(GetResultCodeText(result));
        tuva::string8_t text = infra.outLocation.region + "/" + infra.outLocation.location;
        if (infra.proxyLocation)
            text += " via " + infra.proxyLocation->region + "/" + infra.proxyLocation->location;
        return std::string(infra.profile.empty() ? text : text + " in " + infra.profile);
    }

    const tuva::InterfacePtr<FakeProductFeatures> features =
        tuva::Make<FakeProductFeatures>("ProxyLocations", "InfraProfiles");
    const tuva::InterfacePtr<Changes> changes = tuva::Make<Changes>();
    Locations list;
};

TEST_F(LocationsProviderTest, ReturnsCachedListsAndReportsChanges) {
    // Unlike the other getters, this one has no sFalse for a list that is still missing.
    EXPECT_EQ(Provider()->GetUltraReliableLocations(list), tuva::eNotReady);
    EXPECT_EQ(Provider()->GetLocations(list), sFalse);
    // The general list is sorted and names us_New_York once. The profile lists follow the order of
    // the servers and keep both entries, and their names are lowercased.
    EXPECT_THAT(Heard(changes), ElementsAre("all:de_Frankfurt;us_New_York", "reliable:de_Frankfurt",
                                            "defaultprofile:us_New_York;de_Frankfurt;us_New_York",
                                            "multihopproxy:de_Frankfurt", "streaming:us_New_York"));
    EXPECT_EQ(Provider()->GetUltraReliableLocations(list), sOk);
    EXPECT_EQ(list, (Locations{{"de_Frankfurt", true}}));

    // If the locations stay the same, other changes aren't reported.
    client->Change([](VpnSetup& setup) { setup.servers[1].id = "fra2"; });
    EXPECT_EQ(Provider()->GetLocations(list), sOk);
    EXPECT_THAT(Heard(changes), IsEmpty());
    // The converter keeps the earlier server id as well: fra2 appears only after a change of the
    // locations has been taken over below.
    EXPECT_EQ(Convert({.location = "de_Frankfurt"}), "de/fra");

    client->Change([](VpnSetup& setup) { setup.servers[1].infraFlag = true, setup.servers[1].type = 0; });
    // The ids are the same as before, but the server's changed flag and type are enough for the
    // list to be reported again.
    EXPECT_THAT(Refresh(), testing::AllOf(Contains("all:de_Frankfurt;us_New_York"),
                                          Not(Contains(testing::StartsWith("reliable")))));
    EXPECT_EQ(Convert({.location = "de_Frankfurt"}), "de/fra2");

    EXPECT_EQ(Get<ILocationsCacheInvalidator>()->InvalidateLocations(), sOk);
    // Dropping the cache isn't reported as a change, but the converter and the getters have to
    // start over.
    EXPECT_THAT(Heard(changes), IsEmpty());
    EXPECT_EQ(Convert({.location = "de"}), "Not initialized");
    EXPECT_EQ(Provider()->GetProfileLocations("Streaming", list), sFalse);
    EXPECT_EQ(Provider()->GetLocations(list), sFalse);
}

TEST_F(LocationsProviderTest, KeepsTheListsAfterInvalidAnswers) {
    const auto askForAll = [&] {
        for (const auto get : {&ILocationsProvider::GetLocations, &ILocationsProvider::GetProxyLocations})
            std::ignore = (*Provider().*get)(list);
        std::ignore = Get<vpn_client_facade::IRegionsRequester>()->GetProfileRegions("Torrent");
        return Heard(changes);
    };
    askForAll();
    const Texts everywhere = {"DefaultProfile", "MultihopProxy", "Torrent"};
    // The first answer is empty. In the second, one city isn't valid UTF-8, because 0xC3 needs a
    // continuation byte and "(" is none. That spoils the whole answer: the valid Paris isn't taken
    // over either.
    for (const tuva::vector_t<host::VpnServer>& servers :
         {tuva::vector_t<host::VpnServer>(),
          {{"FR", "par", "Paris", everywhere}, {"FR", "x", "\xC3(", everywhere}}}) {
        Serve(servers);
        EXPECT_THAT(askForAll(), IsEmpty());
        EXPECT_EQ(Convert({.location = "us_New_York", .proxyLocation = "de"}), "us/nyc via de/");
        EXPECT_EQ(Provider()->GetProfileLocations("Torrent", list), sOk);
        EXPECT_EQ(JoinIds(list), "nl_Amsterdam");
    }
}

TEST_F(LocationsProviderTest, ConvertsLocationsAndRefusesUnknownOnes) {
    // Asks the deciders as a connection attempt would; any answer at all means that the connection
    // is suppressed.
    const auto isRefused = [&](const ConnectionSettings& settings) {
        return Hub<IConnectionDecider>()
            ->FirstAnswer(std::identity(), &IConnectionDecider::ShouldSuppressConnection, settings)
            .has_value();
    };
    EXPECT_FALSE(isRefused({.proxyLocation = ""}));
    // No list has arrived yet, so even a region that the host has is refused, and the refusal is
    // published.
    EXPECT_TRUE(isRefused({.location = "us"}));
    EXPECT_THAT(Heard(errors), ElementsAre("VpnConnection 6 us"));

    Refresh();
    // The general list is there, but the proxy list is fetched separately and still missing.
    EXPECT_EQ(Convert({.proxyLocation = "de"}), "Not initialized");
    EXPECT_EQ(Provider()->GetProxyLocations(list), sFalse);
    EXPECT_THAT(Heard(changes), ElementsAre("proxy:de_Frankfurt"));
    // Ids match in any case, and the region keeps the caller's spelling, "US" or "us". Of the two
    // New York servers, the first one, nyc, is used. A region alone leaves the server open, and a
    // profile without locations is dropped. In the last case, us exists but isn't among the
    // proxies, which are all in de.
    const std::pair<ConnectionSettings, const char*> kCases[] = {
        {{}, "/"},
        {{.location = "us"}, "us/"},
        {{.location = "US_NEW_YORK"}, "US/nyc"},
        {{.location = "us_New_York", .proxyLocation = "de_Frankfurt"}, "us/nyc via de/fra"},
        {{.location = "us", .profile = "Unheard"}, "us/"},
        {{.location = "xx_City"}, "Not found"},
        {{.location = "us_"}, "Not found"},
        {{.location = "us_" + tuva::string8_t(100'000, '\xFF')}, "Not found"},
        {{.location = "de", .proxyLocation = "us"}, "Not found"},
    };
    for (const auto& [settings, expected] : kCases) {
        EXPECT_EQ(Convert(settings), expected);
        // A connection is refused exactly when the conversion finds nothing.
        EXPECT_EQ(isRefused(settings), expected == std::string("Not found"));
    }
}

TEST_F(LocationsProviderTest, FetchesProfileLocationsOrReportsThatThereAreNone) {
    EXPECT_EQ(Provider()->GetProfileLocations("", list), tuva::eInvalidArgument);
    // Holds back the list of available profiles, so both profiles below are asked for before it is
    // known which ones exist.
    client->Change([](VpnSetup& setup) { setup.profilesRequests.held = true; });
    EXPECT_EQ(Provider()->GetProfileLocations("Torrent", list), sFalse);
    EXPECT_EQ(Provider()->GetProfileLocations("Unheard", list), sFalse);
    client->AnswerHeldRequests();
    // Nothing is reported for Unheard yet.
    EXPECT_THAT(Heard(changes), ElementsAre("Torrent:nl_Amsterdam"));
    EXPECT_EQ(Convert({.location = "nl_Amsterdam", .profile = "Torrent"}), "nl/ams in Torrent");

    // This profile's locations haven't been fetched, and there is no general list to look them up
    // in.
    EXPECT_EQ(Convert({.profile = "Streaming"}), "Unexpected");
    EXPECT_EQ(Provider()->GetProfileLocations("Streaming", list), sFalse);
    EXPECT_THAT(Heard(changes), ElementsAre("Streaming:us_New_York"));
    EXPECT_EQ(Convert({.profile = "Streaming"}), "/ in Streaming");

    // Unheard was asked for above and gets its answer only with the default regions, as a name
    // followed by the text for an empty list.
    EXPECT_EQ(Refresh().back(), "Unheard: None");
    // The default regions have replaced the profile's own, but they name its locations, too.
    EXPECT_EQ(Convert({.profile = "Streaming"}), "/ in Streaming");
    // sOk with an empty list: it is now known that there are none, so nothing is fetched.
    EXPECT_EQ(Provider()->GetProfileLocations("Unheard", list), sOk);
    EXPECT_THAT(list, IsEmpty());
}

TEST_F(LocationsProviderTest, DoesNotCacheAFeatureThatChangesDuringTheQuery) {
    features->enabled = {};
    list = {{"kept"}};
    EXPECT_EQ(Provider()->GetProxyLocations(list), sOk);
    // With the feature off the call succeeds, but leaves the caller's list alone.
    EXPECT_EQ(JoinIds(list), "kept");
    // Runs while the provider queries a feature. The event comes from another thread and is waited
    // for, so a lock held during the query would make this hang.
    features->meanwhile = [&] {
        features->enabled = {"ProxyLocations", "InfraProfiles"};
        std::async(std::launch::async, [&] { ChangeFeature("InfraProfiles"); }).get();
    };
    // This query still gets the old state, off, although the feature has been switched on
    // meanwhile.
    EXPECT_EQ(Provider()->GetProfileLocations("Torrent", list), sOk);
    // ProxyLocations is on as well, but its cached state holds until an event names it.
    EXPECT_EQ(Provider()->GetProxyLocations(list), sOk);
    EXPECT_THAT(Heard(changes), IsEmpty());

    ChangeFeature("ProxyLocations");
    EXPECT_EQ(Provider()->GetProxyLocations(list), sFalse);
    // No event has named InfraProfiles since the query, so sFalse shows that the outdated state
    // wasn't cached.
    EXPECT_EQ(Provider()->GetProfileLocations("Torrent", list), sFalse);
}

TEST_F(LocationsProviderTest, HoldsNoLockWhileNotifyingSubscribers) {
    // Converts on another thread and waits for it. If the provider notified under the lock that
    // the converter needs, neither could go on.
    changes->meanwhile = [&] { std::async(std::launch::async, [&] { Convert({}); }).get(); };
    EXPECT_EQ(Provider()->GetProfileLocations("Unheard", list), sFalse);
    Settle();
    EXPECT_THAT(Refresh(), testing::IsSupersetOf({"streaming:us_New_York", "Unheard: None"}));
}

}  // namespace
}  // namespace bl::vpn
