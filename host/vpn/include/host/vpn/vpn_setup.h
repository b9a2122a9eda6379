// Settings of the simulated VPN: its servers, their responses, and failures.
#pragma once

#include "tuva/host/vpn_service.h"
#include "tuva/structure.h"

namespace host {

struct VpnServer {
    tuva::string8_t region;
    tuva::string8_t id;
    tuva::string8_t city;
    tuva::vector_t<tuva::string8_t> profiles = {"DefaultProfile"};
    std::uint32_t type = 0;  // 1: ultra-reliable
    bool infraFlag = false;  // the partner suite is offered regions whose servers all have this flag
    TUVA_RECORD(VpnServer, 0x56504E01, region, id, city, profiles, type, infraFlag)
};

struct VpnProviderOffer {
    tuva::string8_t locale;  // empty: for locales without their own offers
    vpn_client_facade::VpnProvider provider{};
    bool flag = false;
    bool salesDisabled = false;
    TUVA_RECORD(VpnProviderOffer, 0x56504E02, locale, provider, flag, salesDisabled)
};

// The outcome of all requests of one kind.
struct VpnRequestFate {
    tuva::result_t refusal = tuva::sOk;  // a failure: returned by the request itself
    tuva::result_t error = tuva::sOk;    // a failure: delivered instead of the response
    bool held = false;                   // delivers nothing until VpnClient::AnswerHeldRequests
    TUVA_RECORD(VpnRequestFate, 0x56504E03, refusal, error, held)
};

struct VpnResults {
    tuva::result_t prepareProtocol = tuva::sOk;
    tuva::result_t prepareToConnect = tuva::sOk;
    tuva::result_t applySettingsUpdate = tuva::sOk;
    tuva::result_t setSplitTunneling = tuva::sOk;
    TUVA_RECORD(VpnResults, 0x56504E04, prepareProtocol, prepareToConnect, applySettingsUpdate,
                setSplitTunneling)
};

struct VpnSetup {
    tuva::vector_t<VpnServer> servers = {
        {"DE", "de-fra", "Frankfurt am Main", {"DefaultProfile", "MultihopProxy"}, 1, true},
        {"FR", "fr-par", "Paris", {"DefaultProfile"}},
        {"NL", "nl-ams", "Amsterdam", {"DefaultProfile", "MultihopProxy", "Torrent"}},
        {"US", "us-nyc", "New York", {"DefaultProfile", "Streaming"}, 0, true},
        {"US", "us-lax", "Los Angeles", {"DefaultProfile"}, 0, true},
    };
    tuva::string8_t optimalServer = "de-fra";
    tuva::string8_t optimalProxyServer = "nl-ams";

    std::uint32_t connectMs = 800;
    std::optional<vesp::ConnectionStateReason> connectFailure;  // if set, connecting fails
    // The attempt that restores a dropped tunnel, unless fewer are allowed.
    std::uint32_t attemptsNeeded = 2;
    std::uint32_t attemptsAllowed = 5;
    std::uint32_t attemptMs = 2000;
    vpn_client_facade::ReconnectionCause reconnectionCause{};  // reported with each attempt
    tuva::string8_t endOfLifeText;
    VpnResults results;

    tuva::vector_t<tuva::string8_t> features = {"ad-block", "anti-tracking"};
    std::optional<vpn_client_facade::InfraProblem> knownProblem;
    tuva::vector_t<VpnProviderOffer> providers = {{"", vpn_client_facade::VpnProvider::SdWanGlobal},
                                                  {"", vpn_client_facade::VpnProvider::Pango}};
    VpnRequestFate regionsRequests, profilesRequests, featuresRequests, problemsRequests, providersRequests;

    TUVA_RECORD(VpnSetup, 0x56504E00, servers, optimalServer, optimalProxyServer, connectMs, connectFailure,
                attemptsNeeded, attemptsAllowed, attemptMs, reconnectionCause, endOfLifeText, results,
                features, knownProblem, providers, regionsRequests, profilesRequests, featuresRequests,
                problemsRequests, providersRequests)
};

// Reads a JSON file with these members. Missing members stay unchanged, except optional ones, which are
// cleared. A missing file changes nothing. Throws std::runtime_error on failure.
void ReadVpnSetup(tuva::IServiceLocator& locator, const tuva::string16_t& path, VpnSetup& setup);

}  // namespace host
