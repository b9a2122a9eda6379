/*
 * Sets what the product does in insecure networks, and puts its protection state, its question and
 * its balloons into words. Protect tries the change on a copy of the settings to have it approved,
 * then applies it to the stored settings and prints the state that results. For the question, Ask
 * gives the text, Answer writes the user's words into the decision, and SwitchesOff picks out the
 * answer that ends protection. DescribeQuestionAndBalloons registers these functions when the
 * console opens.
 */
#include "protection.h"

#include "bl/vpn_features/product_settings.h"
#include "bl/wifi/insecure_wifi_decision.h"
#include "bl/wifi/printable_name.h"
#include "bl/wifi/protection_balloons.h"
#include "bl/wifi/protection_state.h"
#include "host/notifications/balloons.h"
#include "host/notifications/question_window.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "host/security/approval.h"
#include "networks.h"
#include "tuva/host/settings_modifier.h"

namespace host::wifi {
namespace {

using namespace bl::wifi;
using vesp::ProductSettings;
using vesp::ProductSettingsClsid;
using vesp::VpnAutoConnectAction;

constexpr std::chrono::seconds kPatience{10};
// Serves as the pattern that Answer checks and as the hint in the question and the error, so all
// three stay in step.
constexpr char kAnswers[] = "start|ignore [remember]";

std::string Describe(const WiFiProtectionStateInfo& info) {
    // Every state other than Enable reads as stopped, with the name of the reason: "Protection is
    // stopped by settings".
    return info.state == ProtectionState::Enable
               ? "Protection is running"
               : "Protection is stopped " + std::string(GetName(info.reason));
}

struct ProtectionTeller final : Teller<IWiFiProtectionStateEvents> {
    using Teller::Teller;
    tuva::result_t OnProtectionStateChanged(const WiFiProtectionStateInfo& info) override {
        return Tell("Wi-Fi: " + Describe(info) + ".");
    }
};

// "off" clears only the main switch and keeps the rule for new networks as it was. The other words
// turn on both the switch and the rule; "connect" is the case left over at the end.
void Choose(const std::string& word, vesp::DozadIdorederizSettings& settings) {
    settings.enabled = word != "off";
    if (!settings.enabled) return;
    settings.newNetworkRule.enabled = true;
    settings.newNetworkRule.action = word == "notify" ? VpnAutoConnectAction::NotifyOnly
                                     : word == "ask"  ? VpnAutoConnectAction::Ask
                                                      : VpnAutoConnectAction::Connect;
    settings.auxNetworks = {0, 1, 2, 3, 4};  // every InsecureReason
}

void Protect(Console& console, Arguments arguments) {
    Host& host = console.host;
    RequireRunning(host);
    // Used twice: on a copy, to show what needs approval, and later on the stored settings. It
    // must therefore set values outright and not build on an earlier run.
    const auto change = [&](ProductSettings& settings) { Choose(arguments[1], settings.dozadIdorederiz); };
    tuva::any_struct_t wanted{ProductSettings()};
    std::uint32_t revision = 0;
    Require(host.services->GetServiceSettings2(ProductSettingsClsid, wanted, revision),
            "the settings can't be read");
    // Changes only the local copy. Nothing is saved until the approval below has succeeded.
    change(tuva::Cast<ProductSettings>(wanted));
    // A refusal ends the command here, so the old settings stay in force.
    RequireApprovedChange(console, wanted);
    // A network may have been added while the user was asked.
    Require(tuva::ModifyServiceSettings<ProductSettings>(*host.services, ProductSettingsClsid, change),
            "this change can't be saved");
    // Gives the product time to react, so that the state printed next is the new one. If the time
    // runs out, the state at that moment is printed.
    host.Settle(kPatience);
    console.Say(DescribeProtection(console) + ".");
}

// The product gives the reason NoPassword for weak passwords, too.
std::string Describe(InsecureReason reason) {
    return reason == InsecureReason::NoPassword ? "no strong password" : WordFlaw(GetName(reason));
}

std::string Ask(const InsecureWiFiDecision& question) {
    return "Start the VPN in " + PrintableName(question.ssid) + ", which is insecure (" +
           Describe(InsecureReason{question.reason}) + ")? (answer " + kAnswers + ")";
}

void Answer(InsecureWiFiDecision& question, Arguments words) {
    // Must come first: the pattern demands a first word, so words[0] exists below. Of the two
    // words it lets through, "start" becomes 0 and "ignore" 1; a second word can only be
    // "remember".
    Require(Fits(kAnswers, words), std::string("this question expects: answer ") + kAnswers);
    question.userChoice = words[0] == "start" ? 0 : 1;
    question.remember = words.size() > 1;
}

// This answer ends the protection in this network.
bool SwitchesOff(Arguments words) {
    // "start remember" doesn't count, and neither does a plain "ignore", which settles only the
    // current question.
    return Fits("ignore remember", words);
}

template <class Params>
void DescribeConnected(Balloons& balloons, const char* kind) {
    // The lambda may run after this function has returned, so it copies the pointer. The callers
    // pass string literals, which exist as long as the program.
    balloons.Describe<Params>([kind](const Params& params) {
        return "connected to " + std::string(params.location) + " in the " + kind + " network " +
               PrintableName(params.ssid);
    });
}

}  // namespace

std::string DescribeProtection(Console& console) {
    // Without a running product there's no service to ask, so the text is empty.
    if (!console.host.isRunning()) return {};
    WiFiProtectionStateInfo info;
    Require(tuva::Get<IWiFiProtectionState>(*console.host.locator)->GetProtectionState(info));
    return Describe(info);
}

void DescribeQuestionAndBalloons(Console& console) {
    console.Get<QuestionWindow>().Describe<InsecureWiFiDecision>(Ask, Answer, SwitchesOff);
    Balloons& balloons = console.Get<Balloons>();
    balloons.Describe<InsecureNetworkParams>(
        [](const auto& params) { return PrintableName(params.ssid) + " is insecure"; });
    balloons.Describe<ImpossibleVpnConnectionParams>(
        [](const auto& params) { return "the VPN can't connect in " + PrintableName(params.ssid); });
    DescribeConnected<VpnOnInsecureWiFiParams>(balloons, "insecure");
    DescribeConnected<VpnOnUserDefinedWiFiParams>(balloons, "remembered");
}

void TellOfProtection(Console& console) {
    console.Listen<ProtectionTeller>();
}

// Protect reads its word without checking the count, so it relies on this pattern to require one.
// kMayPrompt is set because the approval can ask for a password.
const Command kProtect{"wifi",
                       "protect off|notify|ask|connect",
                       "Set what the product does in insecure networks",
                       Protect,
                       "\"ask\" shows a question. Answer it with \"answer start\" or \"answer ignore\".\n"
                       "Add \"remember\" to use the answer for this network from then on; \"set\" lists the "
                       "remembered networks.\n"
                       "If the product has a password, \"answer ignore remember\" needs it.",
                       kMayPrompt};

}  // namespace host::wifi
