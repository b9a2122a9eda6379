// The partner suite, and the product's connection to it.
#include "host/process/package.h"

#include <charconv>

#include "bl/agreements/agreements_service.h"
#include "bl/core/ui_session_id.h"
#include "bl/partner/base_product.h"
#include "bl/partner/hux_facade_events.h"
#include "bl/partner/hux_ui_control.h"
#include "host/console/console.h"
#include "host/partner/installation.h"
#include "host/partner/suite.h"
#include "host/process/require.h"
#include "portal_account.h"
#include "vpn_control.h"

namespace host::partner {
namespace {

constexpr std::chrono::seconds kPatience{10};

// The common start of the commands that need the suite. It waits before returning, so that they
// don't act in the middle of a connection attempt.
Suite& InstalledSuite(Console& console) {
    Require(IsInstalled(vx_product::id::Hux), "the suite isn't installed; \"products add Hux\" installs it");
    console.host.Settle(kPatience);  // the product may be connecting
    return console.host.world.Get<Suite>();
}

// Describes the suite as the product sees it.
std::string Describe(Console& console) {
    if (!IsInstalled(vx_product::id::Hux)) return "not installed";  // even if the product found Velto
    tuva::IServiceLocator& locator = *console.host.locator;
    const auto controller = tuva::Get<ICompatibleBaseProductController>(locator);
    BaseProductInfo info;
    const tuva::result_t found = controller->GetInfo(info);
    // These two failures are ordinary states with their own descriptions, so they must be handled
    // before `Require`, which treats any remaining failure as an error.
    if (found == tuva::eNotSupported) return "installed, but the two products aren't compatible";
    if (found == tuva::eNotFound) return "installed, but too old or incomplete";
    Require(found, "the suite's state can't be read");

    const std::string installed =
        "installed (" + std::string(info.productType + ", " + info.localization) + ")";
    tuva::InterfacePtr<vesp::IHuxFacade> facade;
    // Getting the facade is the test for a connection. Only without one do the checks below look
    // for a reason, and the first that applies is reported: a stopped service hides a missing
    // agreement.
    if (Succeeded(tuva::Get<vesp::IHuxFacadeProvider>(locator)->GetFacade(facade)))
        return installed + " and connected";
    // Compares with `sOk` instead of using `Succeeded`, because `sFalse` is a success code too and
    // would pass for a running service.
    if (controller->IsServiceRunning() != tuva::sOk)
        return installed + ", not connected: its service is stopped";
    if (!bl::agreements::IsEulaAccepted(locator))
        return installed + ", not connected: the license agreement isn't accepted";
    return installed + ", not connected";
}

// Waits first, so that the description shows the outcome of a change that the product is still
// handling, such as the stop in `StopSuite`.
void SayState(Console& console, Arguments) {
    console.host.Settle(kPatience);
    console.Say("The partner suite is " + Describe(console) + ".");
}

void StopSuite(Console& console, Arguments) {
    InstalledSuite(console).Stop();
    SayState(console, {});
}

void OpenWindow(Console& console, Arguments arguments) {
    const std::string& word = arguments[1];
    std::uint32_t window = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), window);
    // The whole word must be a number. "1x" stops before the x, so `end` isn't the end of the
    // word; "-1" and an empty word give an error, as does 4294967296, which exceeds 32 bits.
    Require(error == std::errc() && end == word.data() + word.size(),
            "expected the number of a window, such as 1");
    Suite& suite = InstalledSuite(console);
    // Without the agreement, the product doesn't connect to the suite.
    Require(bl::agreements::IsEulaAccepted(*console.host.locator), "the license agreement isn't accepted");
    Require(tuva::Get<vesp::IHuxUiControl>(*console.host.locator)->Navigate(window),
            "the suite doesn't respond");
    // Shows the number that reached the suite, not the one typed: `PartnerFacade::Navigate`
    // appends it to the log.
    console.Say("The partner suite opens window " + std::to_string(suite.log().windows.back()) + ".");
}

void SignSuiteIn(Console& console, Arguments arguments) {
    SignIn(console, InstalledSuite(console), arguments[1]);
}

void RegisterProduct(Console& console, Arguments) {
    // Called only for its check and its wait; the registration itself needs nothing from the
    // suite.
    InstalledSuite(console);
    RegisterWithOffer(console);
}

void Connect(Console& console, Arguments arguments) {
    // An empty region stands for a command without one.
    ConnectVpn(console, InstalledSuite(console), arguments.size() > 1 ? arguments[1] : "");
}

void Disconnect(Console& console, Arguments) {
    DisconnectVpn(console, InstalledSuite(console));
}

void AllowWiFiProtection(Console& console, Arguments arguments) {
    // Any word but "on" counts as "off".
    const bool allow = arguments[1] == "on";
    InstalledSuite(console).Change([&](SuiteSetup& setup) { setup.allowsWiFiProtection = allow; });
    // The product learns of the change by a notification. Waiting here lets it react before the
    // next command runs.
    console.host.Settle(kPatience);
    console.Say(std::string("The partner suite ") + (allow ? "allows" : "forbids") +
                " the product's Wi-Fi protection.");
}

void SayWhetherTheUserIsBusy(Console& console, Arguments arguments) {
    const vesp::UserImportantActivityInfo activity{
        static_cast<std::uint64_t>(product_platform::UiSessionId::Any), arguments[1] == "on"};
    Suite& suite = InstalledSuite(console);
    // Without a product `CallProduct` would fail as well, but with a bare result code instead of
    // this message.
    Require(suite.IsProductRegistered(), "the suite isn't connected");
    // `CallProduct` returns only after the call has finished. The lambda can therefore capture
    // `activity` by reference and pass a view of a temporary, as long as the product's handler
    // keeps neither.
    Require(suite.CallProduct([&](vesp::IVespFacade& product) {
        return product.OnCompoundEvent(vesp::SuiteEvent::UserImportantActivity,
                                       tuva::any_struct_t(activity).view());
    }));
    console.Say(activity.hasActivity ? "The product won't disturb the user."
                                     : "The product may disturb the user.");
}

void SetBlocking(Console& console, Arguments arguments) {
    const std::string& what = arguments[1];
    // "both" sets both flags. "nothing" sets neither, so both features become disabled, which
    // differs from the initial `Unsupported`: the product then sees features that exist but are
    // off.
    const bool banners = what == "banners" || what == "both", tracking = what == "tracking" || what == "both";
    InstalledSuite(console).Change([&](SuiteSetup& setup) {
        setup.antiBanner = banners ? vesp::HuxAntiBannerState::Enabled : vesp::HuxAntiBannerState::Disabled;
        setup.antiTracking =
            tracking ? vesp::HuxAntiTrackingState::Block : vesp::HuxAntiTrackingState::Disabled;
    });
    console.host.Settle(kPatience);
    console.Say("The partner suite blocks " + (what == "both" ? "banners and tracking" : what) + ".");
}

// Prints changes of the connection as they happen. The facade is ignored, since only the fact
// matters here; `kPackage` attaches this to the console.
struct ConnectionTeller final : Teller<vesp::IHuxVespFacadeConnectionEvents> {
    using Teller::Teller;
    tuva::result_t OnFacadeConnected(vesp::IHuxFacade*) override { return Tell("Partner suite: connected."); }
    tuva::result_t OnFacadeDisconnected() override { return Tell("Partner suite: disconnected."); }
};

// The handlers count the word after "partner" as argument 0: in "partner open 3", `arguments[1]`
// is "3". A handler that reads an optional word must check the size first, as `Connect` does.
constexpr Command kCommands[] = {
    {"partner", "", "Show whether the partner suite is installed and connected", SayState,
     "\"products add Hux\" installs and starts it."},
    {"partner", "stop", "Stop the suite's service", StopSuite},
    {"partner", "open N", "Open a window of the suite", OpenWindow,
     "If necessary, the product starts the suite's service and waits for the connection."},
    {"partner", "account NAME", "Sign the suite in to the customer portal", SignSuiteIn,
     "The product then offers to use the same account, unless it is signed in or has used that account "
     "before."},
    {"partner", "register", "Sign the product in with the suite's account", RegisterProduct},
    {"partner", "connect [REGION]", "Connect the VPN, as the suite would", Connect,
     "Example: \"partner connect us\". Without a region, an existing connection stays; otherwise the VPN\n"
     "connects to the optimal region."},
    {"partner", "disconnect", "Disconnect the VPN, as the suite would", Disconnect},
    {"partner", "wifi on|off", "Allow or forbid Wi-Fi protection, as the suite would", AllowWiFiProtection,
     "This applies while the suite is connected."},
    {"partner", "blocks banners|tracking|both|nothing", "Set what the suite blocks on web pages", SetBlocking,
     "While the suite is connected, the VPN blocks nothing itself. After \"partner stop\", new connections\n"
     "block the same, if the VPN provider supports it."},
    {"partner", "busy on|off", "Report whether the user is busy, as the suite would", SayWhetherTheUserIsBusy,
     "Balloons wait until the user is no longer busy, except ghosts and forced ones."},
};

// Only a reboot lets the next `Boot` start the suite again. After any other stop the machine keeps
// running, so a suite that was stopped by command stays stopped.
void NoteReboot(Host& host) {
    if (host.serviceControl->afterStop() == ServiceControl::AfterStop::Reboot)
        host.world.Get<Suite>().NoteReboot();
}

}  // namespace

// The `extern` is needed because a constant at namespace scope would otherwise be private to this
// file. `beforeStart` and `beforeStop` work as a pair: `Boot` acts once, and `NoteReboot` arms it
// again.
extern const Package kPackage{
    .serve = ServeCredentials,
    .beforeStart = [](Host& host) { host.world.Get<Suite>().Boot(); },
    .beforeStop = NoteReboot,
    .settle = [](Host& host, Deadline deadline) { return host.world.Get<Suite>().AwaitIdle(deadline); },
    .subject = "Partner suite",
    .commands = kCommands,
    .listen =
        [](Console& console) {
            console.Listen<ConnectionTeller>();
            TellOfOffers(console);
        },
};

}  // namespace host::partner
