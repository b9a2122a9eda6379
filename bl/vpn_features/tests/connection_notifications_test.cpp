/*
 * Drives the connection notification logic through its events and compares the balloons it
 * produces with short strings. A test fires a state change, a traffic block, a reconnection
 * attempt or an error; the logic answers through the balloon interfaces, and one fake screen
 * appends a text for each balloon or removal to a single string. The fixture returns that string
 * and empties it after each event, so an expectation covers one event, including the order of its
 * calls. The logic object lives through a whole test, so earlier events can influence later ones.
 */
#include <sstream>

#include "bl/notifications/balloons.h"
#include "bl/vpn/connection_names.h"
#include "bl/vpn/infra_errors.h"
#include "bl/vpn/kill_switch.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/connection_balloons.h"
#include "testing/product_settings_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kVpnConnectionNotifications;

namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;
using tuva::sOk;
using State = ConnectionState;
using Reason = ConnectionStateReason;
using Scenario = ConnectionScenario;

// Records balloons as "revoke, 400ce/1 to us", with the display type after the slash. "later" marks balloons
// that wait for the user.
struct Screen final : tuva::Implements<IBalloonUiQueue, IBalloonQueue, IUserActivityBalloons> {
    // Balloons for immediate display come in here and get no prefix. The session and display mode
    // are the same for each of them, so they are checked here and kept out of the expected
    // strings.
    result_t PushBalloon(const Balloon& balloon, tuva::IObject*) override {
        EXPECT_EQ(balloon.target, UiSessionId::Any);
        EXPECT_EQ(balloon.toast.displayMode, BalloonDisplayMode::ForceShow);
        return Show("", balloon.notificationId, balloon.params, balloon.toast.tag, balloon.displayType);
    }
    result_t PublishBalloon(std::uint32_t id, const tuva::any_struct_t& params, std::string_view tag,
                            std::uint32_t displayType) override {
        return Show("later ", id, params, tag, displayType);
    }
    // Leaves no text, so "revoke" in a string stands for the RemoveByToastTag call alone. The
    // result can be changed to let the revocation fail.
    result_t RevokeByTag(std::string_view) override { return revocation; }
    result_t RemoveByToastTag(std::string_view tag) override { return Add(tag, "revoke"); }

    // Builds the text for both kinds of balloon. `As` gives null for a struct of another type, so
    // only the branch for the actual parameters adds something. The hex format stays in force
    // after the id and applies to the display type too.
    result_t Show(const char* when, std::uint32_t id, const tuva::any_struct_t& params, std::string_view tag,
                  std::uint32_t displayType) {
        std::ostringstream line;
        line << when << std::hex << id << "/" << displayType;
        if (const auto* p = params.As<VpnConnectedParams>()) line << " to " << p->location;
        if (const auto* p = params.As<VpnDisconnectedManuallyParams>()) line << " from " << p->location;
        if (const auto* p = params.As<VpnReconnectingParams>()) line << " " << GetName(p->reason);
        if (const auto* p = params.As<VpnDisconnectedParams>())
            line << " " << p->location << " " << GetName(p->reason) << (p->isReconnecting ? " again" : "");
        if (const auto* p = params.As<VpnCannotConnectParams>())
            line << " [" << p->location << "] " << GetName(p->reason) << (p->splitTunneling ? " split" : "");
        return Add(tag, line.str());
    }
    // Checks the tag of new balloons and removals alike: they must share it, or a removal would
    // miss the balloons shown before.
    result_t Add(std::string_view tag, const std::string& line) {
        EXPECT_EQ(tag, "VpnConnection");
        seen.append(seen.empty() ? "" : ", ").append(line);
        return sOk;
    }

    // The methods from here on exist to complete the interfaces; a call would get an error.
    result_t Push(std::uint32_t, const tuva::any_struct_t&, std::uint32_t, const ToastInfo&) override {
        return tuva::eNotImplemented;
    }
    result_t Pop(const UiState&, Balloon&, tuva::InterfacePtr<tuva::IObject>&) override {
        return tuva::eNotImplemented;
    }
    result_t GetCount(UiSessionId, std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t Subscribe(IBalloonUiSink*) override { return tuva::eNotImplemented; }
    result_t Unsubscribe(IBalloonUiSink*) override { return tuva::eNotImplemented; }

    std::string seen;
    result_t revocation = sOk;
};

// Supplies the end-of-life text. It is empty by default, which keeps that balloon out of the tests
// that don't set it.
struct Connection final : tuva::Implements<IVpnConnectionController> {
    result_t GetEndOfLifeText(tuva::string8_t& text) override { return text = endOfLife, sOk; }
    result_t ConnectAsync(const ConnectionSettings&) override { return tuva::eNotImplemented; }
    result_t Disconnect(const DisconnectSettings&) override { return tuva::eNotImplemented; }
    result_t GetConnectionInfo(ConnectionInfo&) override { return tuva::eNotImplemented; }
    tuva::string8_t endOfLife;
};

// Puts the fake services and event sources in place before the logic is created. The screen is
// registered under two interfaces, so that immediate and waiting balloons end up in one string in
// the order of the calls.
struct ConnectionNotificationsTest : ProductSettingsTest {
    ConnectionNotificationsTest() {
        Put<IBalloonUiQueue>(screen);
        Put<IUserActivityBalloons>(screen);
        Put<IVpnConnectionController>(connection);
        PutEvents<IVpnConnectionEvents>();
        PutEvents<IVpnTrafficLeakPreventionEvents>();
        PutEvents<IInfraRequestErrorPublisherEvents>();
        Register(kVpnConnectionNotifications);
        Create(kVpnConnectionNotifications);
    }
    // Taking the string and leaving an empty one keeps the balloons of one event out of the next
    // expectation.
    std::string After(auto event, const auto&... arguments) {
        Fire(event, arguments...);
        return std::exchange(screen->seen, {});
    }
    // Reports a change from `before` to the state in `now`. The location is overwritten with "us",
    // so a test can't choose its own, and an expected string without "us" shows that the logic
    // left it out.
    std::string Enter(ConnectionInfo now, State before = State::Connecting) {
        now.location = "us";
        return After(&IVpnConnectionEvents::OnConnectionStateChanged, before, now);
    }
    std::string Block(bool blocked) {
        return After(&IVpnTrafficLeakPreventionEvents::OnInternetTrafficBlocked, blocked);
    }

    const tuva::InterfacePtr<Screen> screen = tuva::Make<Screen>();
    const tuva::InterfacePtr<Connection> connection = tuva::Make<Connection>();
};

// Runs the rows in order against one logic object. They show that the scenario matters as much as
// the states: a failed first connection gives an immediate 300d0/0 after a client request, but
// "later 300d0/1" after a decision on public Wi-Fi.
TEST_F(ConnectionNotificationsTest, ShowsBalloonsForStateChanges) {
    using enum State;
    constexpr Reason kAsked = Reason::ClientRequest, kFailed = Reason::ProxyError;
    constexpr Scenario kClient = Scenario::ClientRequest, kExplicit = Scenario::ExplicitClientRequest,
                       kWiFi = Scenario::UserDecisionOnPublicWiFiNetwork;
    // `wasConnected` separates a lost connection from one that never came up: with ProxyError and
    // the Wi-Fi scenario, ending in Disconnected gives 300cf if it is true and 300d0 if it is
    // false.
    const struct {
        State before, now;
        Reason reason;
        Scenario scenario;
        bool wasConnected;
        const char* seen;
    } kCases[] = {
        {Disconnected, Connecting, kAsked, kClient, false, ""},
        {Connected, TrafficLeakPrevention, kAsked, kClient, true, ""},
        {Connecting, Connected, kAsked, kClient, false, "revoke, 400ce/1 to us"},
        {Connecting, Connected, kAsked, kExplicit, false, "revoke"},
        {Connecting, Connected, kAsked, kWiFi, false, ""},
        {Connecting, Connected, kAsked, Scenario{11}, false, "revoke"},
        {Reconnecting, Connected, kAsked, Scenario::BankScenario, false, ""},
        {Reconnecting, Connected, kAsked, kWiFi, true, "400ce/1 to us"},
        {Connected, Disconnected, kAsked, kClient, true, "revoke, 400d5/1 from us"},
        {Connected, Disconnected, kAsked, kExplicit, true, "revoke"},
        {Connected, Reconnecting, kFailed, kClient, true, "revoke, later 300cf/1 us ProxyError again"},
        {Reconnecting, Disconnected, kFailed, kWiFi, true, "revoke, later 300cf/1 us ProxyError"},
        {TrafficLeakPrevention, TrafficLeakPrevention, Reason::ServiceError, kClient, false, "300e0/0"},
        {Connecting, Reconnecting, kFailed, kClient, false, "revoke"},
        {Connecting, Disconnected, kAsked, kClient, false, "revoke"},
        {Connecting, Disconnected, kFailed, kClient, false, "revoke, 300d0/0 [us] ProxyError"},
        {Connecting, Disconnected, kFailed, kExplicit, false, "revoke, 300d0/0 [us] ProxyError"},
        {Connecting, Disconnected, kFailed, kWiFi, false, "revoke, later 300d0/1 [us] ProxyError"},
    };
    // The message names the states and the scenario, because a failure would otherwise not tell
    // which row it belongs to.
    for (const auto& [before, now, reason, scenario, wasConnected, seen] : kCases)
        EXPECT_EQ(Enter({.state = now,
                         .stateReason = reason,
                         .scenario = scenario,
                         .stateWasConnected = wasConnected},
                        before),
                  seen)
            << GetName(before) << " to " << GetName(now) << ", " << GetName(scenario);
}

// A connection made at startup is announced depending on a setting, which is read anew for each
// event. Older balloons are revoked in either case.
TEST_F(ConnectionNotificationsTest, AnnouncesTheStartupConnectionOnlyIfEnabled) {
    const ConnectionInfo info{.state = State::Connected,
                              .scenario = Scenario::InitiateVpnConnectionAtStartup};
    Change([](auto& settings) { settings.appLaunchConnection.notify = false; });
    EXPECT_EQ(Enter(info), "revoke");
    Change([](auto& settings) { settings.appLaunchConnection.notify = true; });
    EXPECT_EQ(Enter(info), "revoke, 400ce/1 to us");
    // Settings that can't be read count as a disabled announcement, not as an error.
    LoseSettings();
    EXPECT_EQ(Enter(info), "revoke");
}

// The end-of-life balloon comes last, after the one for the state itself. The info with
// `isOptimalLocation` gives an empty location in the brackets, the other one gives "us".
TEST_F(ConnectionNotificationsTest, ShowsTheEndOfLifeAfterEveryStateChange) {
    connection->endOfLife = "soon";
    EXPECT_EQ(Enter({.state = State::Connecting, .isOptimalLocation = true, .splitTunneling = true}),
              "later 300d6/1 [] EndOfLife split");
    // With this failure "revoke" is missing from the next string, since the logic no longer gets
    // to RemoveByToastTag, yet both balloons still appear.
    screen->revocation = tuva::eUnexpected;  // must not prevent new balloons
    EXPECT_EQ(Enter({.state = State::Connected, .scenario = Scenario::ClientRequest}),
              "400ce/1 to us, 300d6/0 [us] EndOfLife");
}

// The balloon needs two things at once, blocked traffic and a dropped connection, and the two
// reports may come in either order.
TEST_F(ConnectionNotificationsTest, ShowsBlockedTrafficAfterRevokingOlderBalloons) {
    const auto drop = [&] { return Enter({.state = State::Reconnecting}); };
    const auto restore = [&] { return Enter({.state = State::Connected}); };
    EXPECT_EQ(drop(), "revoke");
    // The connection is down already, so the report itself brings up the balloon.
    EXPECT_EQ(Block(true), "300e0/0");
    EXPECT_EQ(Block(false), "");
    restore();

    // While connected, the report is only remembered; the drop that follows shows the balloon.
    EXPECT_EQ(Block(true), "");
    // The revocation has to come first: both use the same tag, so the other order would remove the
    // new balloon at once.
    EXPECT_EQ(drop(), "revoke, 300e0/0");
    restore();
    EXPECT_EQ(Block(false), "");

    // A report that arrives after the tunnel is restored must not show the balloon.
    drop();
    restore();
    EXPECT_EQ(Block(true), "");
}

// Tries each pair of attempt number 0 to 5 and reason 0 to 19 and collects the pairs that show
// something. Three reasons are announced at attempt 3 and four at attempt 4; the other reasons
// stay silent, and no reason appears twice. Lines with the same number follow the numeric order of
// the reasons, because that is the inner loop.
TEST_F(ConnectionNotificationsTest, ShowsOnlyOneReconnectionAttemptPerReason) {
    std::string seen;
    for (std::uint64_t number = 0; number <= 5; ++number)
        for (std::uint32_t reason = 0; reason <= 19; ++reason)
            if (const auto line = After(&IVpnConnectionEvents::OnReconnectionAttempt,
                                        ConnectionInfo{.stateReason = Reason{reason}},
                                        vpn_client_facade::ReconnectionAttempt{number});
                !line.empty())
                seen += std::to_string(number) + ": " + line + "\n";
    EXPECT_EQ(seen,
              "3: 300e1/0 SystemError\n3: 300e1/0 FireWallError\n3: 300e1/0 VirtualNetworkError\n"
              "4: 300e1/0 NetworkError\n4: 300e1/0 ServiceError\n4: 300e1/0 ProxyError\n"
              "4: 300e1/0 VpnAuthorizationError\n");
}

// Event 0 shows a balloon and event 1 doesn't.
TEST_F(ConnectionNotificationsTest, ShowsOnlyDnsAndRegionErrors) {
    EXPECT_EQ(After(&IVpnConnectionEvents::OnConnectionEvent, 0u), "300e2/0");
    EXPECT_EQ(After(&IVpnConnectionEvents::OnConnectionEvent, 1u), "");

    using enum vpn_client_facade::RequestKind;
    constexpr auto kError = &IInfraRequestErrorPublisherEvents::OnInfraRequestError;
    // Both the request kind and the code have to fit: code 6 counts for VpnConnection but not for
    // Regions, and code 5 doesn't count for VpnConnection. The location comes from the error, here
    // "xx", and not from a connection.
    EXPECT_EQ(After(kError, ErrorInfo{VpnConnection, 6, false, "xx"}), "300d0/0 [xx] RegionIsNotSupported");
    EXPECT_EQ(After(kError, ErrorInfo{VpnConnection, 5}), "");
    EXPECT_EQ(After(kError, ErrorInfo{Regions, 6}), "");
}

}  // namespace
}  // namespace bl::vpn_features
