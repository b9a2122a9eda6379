/*
 * Turns connection requests, disconnect requests and connection states into readable trace text.
 * The stream operators start a labelled line for each field through one helper and translate the
 * value into a name, a yes or no, or "<None>" when an optional value is missing. Names of
 * scenarios and conditions come from tables that are looked up by the enumerator, so the order of
 * a table has to follow the numbers of its enum. Nothing is kept between calls, and each operator
 * returns the stream so that more output can follow.
 */
#include "bl/vpn/connection_names.h"

#include "bl/vpn/optimal_location.h"
#include "bl/vpn/protection_features.h"
#include "tuva/bool_text.h"

namespace vesp {
namespace {

using tuva::YesOrNo;
using tuva::trace::TraceStream;

using OptionalText = std::optional<tuva::string8_t>;

// Only a missing value prints "<None>"; a present but empty one still goes to GetLocationName. The
// result is a view that may point into `place`, so it should be written out while the caller's
// object is alive, as the operators below do.
std::string_view Place(const OptionalText& place) {
    return place ? GetLocationName(*place) : "<None>";
}
std::string_view Mode(bool enabled) {
    return enabled ? "enabled" : "disabled";
}

// The line break comes before the label, not after the value. A heading already in the stream
// therefore stays on its own line, and the text ends without a trailing break.
TraceStream& Line(TraceStream& out, std::string_view label) {
    return out << "\n\t\t" << label;
}

}  // namespace

std::string_view GetName(ConnectionScenario scenario) {
    // Position is meaning here: counting from 0, "BankScenario" is entry 13 and
    // "InfraKnownProblem" entry 23. Removing or inserting an entry would rename every scenario
    // after it, so a new name belongs at the position of its number. Although the table is local,
    // the views point to string literals, which outlive the call.
    constexpr std::string_view kNames[] = {"Unknown",
                                           "ExplicitClientRequest",
                                           "ClientRequest",
                                           "InitiateVpnConnectionAtStartup",
                                           "AutostartOnInsecureWiFiNetwork",
                                           "AutostartOnUserDefinedWiFiNetwork",
                                           "UserDecisionOnWiFiNetworkWithPopularSsid",
                                           "UserDecisionOnWiFiNetworkWithWeakEncryption",
                                           "UserDecisionOnWiFiNetworkWithAvailableWps",
                                           "UserDecisionOnWiFiNetworkWithoutPassword",
                                           "UserDecisionOnPublicWiFiNetwork",
                                           "",
                                           "",
                                           "BankScenario",
                                           "PaymentSystemScenario",
                                           "SocialNetworkScenario",
                                           "OnlineShopScenario",
                                           "UserDefinedWebScenario",
                                           "",
                                           "StartFromOtherProduct",
                                           "PowerOff",
                                           "PowerOn",
                                           "",
                                           "InfraKnownProblem"};
    return detail::NameIn(kNames, scenario);
}

std::string_view GetName(ConnectCondition condition) {
    constexpr std::string_view kNames[] = {"Default", "IgnoreUnavailableFeatures"};
    return detail::NameIn(kNames, condition);
}

// As with the scenarios, the entries follow the enum's numbers: "None" is 0, "Force" 1 and
// "LocationDiffer" 2.
std::string_view GetName(ReconnectCondition condition) {
    constexpr std::string_view kNames[] = {"None", "Force", "LocationDiffer"};
    return detail::NameIn(kNames, condition);
}

// The location is a plain string and goes directly to GetLocationName, while the proxy location
// and the profile are optional and need Place.
TraceStream& operator<<(TraceStream& out, const ConnectionSettings& settings) {
    Line(out, "Location: ") << GetLocationName(settings.location);
    Line(out, "Proxy location: ") << Place(settings.proxyLocation);
    Line(out, "Profile: ") << Place(settings.profile);
    Line(out, "Scenario: ") << GetName(settings.scenario);
    Line(out, "Connect condition: ") << GetName(settings.connectCondition);
    return Line(out, "Reconnect condition: ") << GetName(settings.reconnectCondition);
}

TraceStream& operator<<(TraceStream& out, const DisconnectSettings& settings) {
    // The action reason is a ConnectionScenario, so it uses the table above. A disconnect by
    // VpnDisconnectorByRestrictions, for example, is traced as "InfraKnownProblem".
    Line(out, "Action reason: ") << GetName(settings.actionReason);
    // The parentheses are needed because << binds more tightly than ?:, so without them the stream
    // itself would become the condition.
    Line(out, "Extended reason: ") << (settings.extendedReason ? GetName(*settings.extendedReason)
                                                               : "<None>");
    return Line(out, "Should hold traffic leak prevention mode: ")
           << YesOrNo(settings.holdTrafficLeakPrevention);
}

TraceStream& operator<<(TraceStream& out, const ConnectionInfo& info) {
    Line(out, "State: ") << GetName(info.state);
    Line(out, "State reason: ") << GetName(info.stateReason);
    Line(out, "Scenario: ") << GetName(info.scenario);
    Line(out, "Location: ") << GetLocationName(info.location);
    Line(out, "Proxy location: ") << Place(info.proxyLocation);
    Line(out, "Optimal location: ") << YesOrNo(info.isOptimalLocation);
    Line(out, "Optimal proxy location: ") << YesOrNo(info.isOptimalProxyLocation);
    Line(out, "Profile: ") << Place(info.profile);
    Line(out, "Protocol: ") << GetName(info.protocol);
    // The explicit view gives both branches one type and avoids copying the address.
    Line(out, "User dns server: ") << (info.userDnsServer ? std::string_view(*info.userDnsServer) : "<None>");
    Line(out, "Traffic leak prevention mode: ") << Mode(info.trafficLeakPrevention);
    Line(out, "Split tunneling mode: ") << Mode(info.splitTunneling);
    Line(out, "Protection features: ");
    // The label is already out, so an empty list needs a word of its own. Otherwise each feature
    // gets its own brackets on the same line, with no separator, as in "<A><B>".
    if (info.protectionFeatures.empty()) out << " None";
    for (const ProtectionFeature feature : info.protectionFeatures) out << "<" << GetName(feature) << ">";
    Line(out, "Connection created: ") << YesOrNo(info.connectionCreated);
    return Line(out, "State was Connected: ") << YesOrNo(info.stateWasConnected);
}

}  // namespace vesp
