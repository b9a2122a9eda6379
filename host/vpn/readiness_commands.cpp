// Console output about the VPN's readiness, and the command for the location of automatic connections.
#include "bl/vpn/dashboard_location.h"
#include "bl/vpn/known_problems.h"
#include "bl/vpn/location_id.h"
#include "bl/vpn/locations_provider.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn_features/settings_access.h"
#include "commands.h"
#include "host/console/console.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace host::vpn {
namespace {

using namespace vesp;
using tuva::result_t;

struct ProblemTeller final : Teller<IKnownInfraProblemsProviderEvents> {
    using Teller::Teller;

    result_t OnInfraProblem(InfraProblem problem) override {
        return Tell("VPN: Known problem: " + std::string(GetName(problem)) + ".");
    }
    result_t OnInfraProblemRevoked() override { return Tell("VPN: No known problem anymore."); }
};

// Reads through the dashboard's manager and throws if that fails, so callers never go on with a
// default choice.
LocationSettings ChoiceOf(IDashboardLocationSettingsManager& dashboard) {
    LocationSettings choice;
    Require(dashboard.GetLocationSettings(choice), "the settings can't be read");
    return choice;
}

// Returns the offered spelling of a place, or throws. A place matches a full ID or its region, in
// upper or lower case: "US_new_york" gives "us_New_York", and "us" matches through the region.
tuva::string8_t OfferedPlace(const Locations& locations, std::string_view place) {
    // An empty place names no location to look up, and without known locations there is nothing to
    // compare with. Both go through unchecked.
    if (place.empty() || locations.empty()) return tuva::string8_t(place);
    for (const Location& location : locations)
        for (const std::string_view offered :
             {std::string_view(location.id), product_platform::GetRegionId(location.id)})
            if (tuva::text::EqualsIgnoreCase(offered, place)) return tuva::string8_t(offered);
    // Lists full IDs only, although regions are accepted too.
    throw std::runtime_error("unknown location \"" + std::string(place) + "\"; the choices are " +
                             std::string(tuva::text::Join(locations, ", ", &Location::id)));
}

void SayOrChooseLocation(Console& console, Arguments arguments) {
    const auto dashboard = OfProduct<IDashboardLocationSettingsManager>(console.host);
    if (!arguments.empty()) {
        LocationSettings choice = SettingsOf(console.host).location;  // also keeps what blocked features hide
        const Route route = OfferedRoute(console.host, ParseRoute(arguments));
        choice.location = route.location;
        // Copied even if it is unset, so a route without a proxy clears the proxy chosen before.
        // The profile isn't touched.
        choice.proxyLocation = route.proxyLocation;
        const result_t result = dashboard->SetLocationSettings(choice);
        // Tested before the general check, which would otherwise hide this cause behind its own
        // message.
        Require(result != eNeedsBlockedFeature, "this needs the feature PremiumLocations");
        Require(result, "this change can't be saved");
    }
    // Reads the choice back from the product, so the answer shows what is stored, with or without
    // a change before it.
    const LocationSettings choice = ChoiceOf(*dashboard);
    std::string text = "The chosen location is " + DescribeRoute({choice.location, choice.proxyLocation});
    if (choice.profile) text.append(", with the profile ").append(*choice.profile);
    console.Say(text + ".");
}

}  // namespace

// Checks both ends of a route against the lists the provider knows now and returns them in the
// offered spelling. Throws if a known list lacks the place.
Route OfferedRoute(Host& host, const Route& route) {
    const auto provider = OfProduct<ILocationsProvider>(host);
    Locations locations, proxies;
    // The results may be ignored because a list that stays empty only means that OfferedPlace
    // skips its check.
    std::ignore = provider->GetLocations(locations);
    std::ignore = provider->GetProxyLocations(proxies);
    Route offered{OfferedPlace(locations, route.location)};
    // Proxies have a list of their own, so a place offered as a location can still be unknown
    // here. Without a proxy in the route, the member stays unset.
    if (route.proxyLocation) offered.proxyLocation = OfferedPlace(proxies, *route.proxyLocation);
    return offered;
}

std::string DescribeReadiness(Console& console) {
    Host& host = console.host;
    // Without a running product there is no provider to ask, and the status line must still work.
    if (!host.isRunning()) return {};
    VpnReadinessState state{};
    Require(OfProduct<IVpnReadinessStateProvider>(host)->GetState(state));
    std::string text = "Readiness: " + std::string(GetName(state));
    // Compares with sOk instead of testing for success, so another success code adds no problem to
    // the text.
    if (InfraProblem problem{};
        OfProduct<IKnownInfraProblemsProvider>(host)->GetProblem(problem) == tuva::sOk)
        text.append(", known problem: ").append(GetName(problem));
    return text;
}

void TellOfProblems(Console& console) {
    console.Listen<ProblemTeller>();
}

const Command kLocation{"location", "[LOCATION] [via [LOCATION]]",
                        "Show or set the location for automatic connections", SayOrChooseLocation,
                        "Examples: \"location us_New_York\", \"location us via nl\", \"location optimal\".\n"
                        "After \"set appLaunchConnection.enabled true\", the VPN connects there after the "
                        "start and after sleep.\n"
                        "\"via\" works only with \"provider Pango\"."};

}  // namespace host::vpn
