/*
 * Connects the reputation network to the host and the console. The host gets the client and the
 * Wi-Fi verdicts as services, and the client is started with settings kept under its service name.
 * The "zeph" commands change the answers that these objects give, and the product reacts to them
 * as it would to the network. Before the stop, open Wi-Fi requests are canceled and then the
 * client is stopped.
 */
#include "host/process/package.h"

#include "bl/network/zeph.h"
#include "host/notifications/question_window.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "host/reputation/wifi_reputation.h"
#include "host/reputation/zeph_client.h"

namespace host::reputation {
namespace {

using product_platform::AskSwitchedZEPHSegmentRequest;
using Certificates = tuva::ICertificateReputationService;

void Serve(Host& host) {
    const tuva::InterfacePtr<Certificates> certificates(&host.Serve<ZephClient>());
    // The same object is registered under both keys, so general checks and those of the HTTP
    // client get the same answers.
    for (const std::uint32_t key : {Certificates::kGeneralKey, Certificates::kHttpClientKey})
        host.locator->Add(certificates, key);
    host.Serve<ZephWifiReputation>();
}

void DefineSettings(Host& host) {
    // Defines default-constructed settings. StartClient looks them up by the same name and casts
    // them to the same type, so the two have to change together.
    host.services->Define(Named(tuva::kZephClientService, tuva::any_struct_t(tuva::ZephClientSettings())));
}

void StartClient(Host& host) {
    host.Get<ZephClient>().Start(
        Cast<tuva::ZephClientSettings>(host.services->GetStartSettings(tuva::kZephClientService)));
}

void Show(Console& console) {
    ZephClient& client = console.host.Get<ZephClient>();
    tuva::ZephSegment segment;
    Require(client.GetSegment(segment));
    // The missing agreement is tested first, so the user learns the reason and not just that the
    // network is unavailable. A status of 0 means available.
    const char* const state = !client.IsAllowed()       ? "not available without the agreement \"Zeph\""
                              : client.GetStatus() == 0 ? "available"
                                                        : "not available";
    console.Say(std::string("The reputation network is ") + state + ", in the " +
                (segment.notification ? "national " : "") + "segment " + std::string(segment.name) + ".");
}

void Switch(Console& console, Arguments arguments) {
    // A bare "zeph" changes nothing and only shows the state. With an argument, the new state is
    // set first, so Show already reports it.
    if (!arguments.empty()) console.host.Get<ZephClient>().SetAvailable(arguments[0] == "on");
    Show(console);
}

// `arguments[0]` is the word "segment", so the name is at index 1. "zeph segment North national"
// has three arguments, which makes the segment national; "zeph segment North" has two and doesn't.
void MoveToSegment(Console& console, Arguments arguments) {
    Require(!arguments[1].empty(), "the name of a segment can't be empty");
    console.host.Get<ZephClient>().SetSegment({tuva::string8_t(arguments[1]), arguments.size() == 3});
    Show(console);
}

void RateNetwork(Console& console, Arguments arguments) {
    using Response = tuva::WiFiNetworkReputationResponse;
    // The two ratings a network can get: home and secure, or public and unsecure with the public
    // network listed as the reason.
    const Response home{.networkCategory = Response::kHome, .networkSecurity = Response::kSecure};
    const Response shared{.networkCategory = Response::kPublic,
                          .networkSecurity = Response::kUnsecure,
                          .networkSecurityList = {Response::kPublicNetwork}};
    // The name is at index 1, after "wifi", and the rating at index 2. The answer is stored by
    // network name, and the product receives it when it asks about that network.
    console.host.Get<ZephWifiReputation>().SetAnswer(arguments[1], arguments[2] == "home" ? home : shared);
    console.Say("The reputation network rates " + arguments[1] + " as a " + arguments[2] + " network.");
}

// A bare "answer" accepts the segment, and the request needs no change for that. More words are
// refused, so that "answer no" isn't taken for a yes.
void DescribeQuestion(Console& console) {
    console.Get<QuestionWindow>().Describe<AskSwitchedZEPHSegmentRequest>(
        [](const AskSwitchedZEPHSegmentRequest&) -> std::string {
            return "The reputation network has moved to a national segment (\"answer\" accepts it).";
        },
        [](AskSwitchedZEPHSegmentRequest&, Arguments words) {
            Require(words.empty(),
                    "expected \"answer\" without more words to accept the segment, or \"refuse\"");
        });
}

// The three entries share the name "zeph", so the handlers of the longer forms find "segment" or
// "wifi" in their first argument.
constexpr Command kCommands[] = {
    {"zeph", "[on|off]", "Show the reputation network's state, or turn it on or off", Switch},
    {"zeph", "segment NAME [national]", "Move the product to another segment of the reputation network",
     MoveToSegment,
     "The product asks the user before it accepts a national segment. A \"yes\" is valid for 183 days."},
    {"zeph", "wifi NAME public|home", "Set how the reputation network rates a Wi-Fi network", RateNetwork,
     "The product asks for the rating when the machine joins the network. If the rating is missing,\n"
     "\"zeph off\" and then \"zeph on\" make the product ask again."},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<tuva::ZephClientSettings, tuva::WiFiNetworkReputationRequest,
                              tuva::WiFiNetworkReputationResponse>,
    .serve = Serve,
    .defineSettings = DefineSettings,
    .afterStart = StartClient,
    .beforeStop =
        [](Host& host) {
            // While the network is silent, Wi-Fi requests end only by being canceled. This comes
            // before the client's stop, because the Wi-Fi service holds a reference to the client.
            host.Get<ZephWifiReputation>().CancelAll();
            host.Get<ZephClient>().Stop();
        },
    .subject = "Network",
    .commands = kCommands,
    .openConsole = DescribeQuestion,
};

}  // namespace host::reputation
