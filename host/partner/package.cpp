// The maker's security suite, and the product's connection to it.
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

Suite& InstalledSuite(Console& console) {
    Require(IsInstalled(vx_product::id::Hux), "the suite is not installed; \"products add Hux\" does that");
    console.host.Settle(kPatience);  // the product may be connecting
    return console.host.world.Get<Suite>();
}

// As the product sees it.
std::string Describe(Console& console) {
    if (!IsInstalled(vx_product::id::Hux)) return "not installed";  // the product may know another one
    tuva::IServiceLocator& locator = *console.host.locator;
    const auto controller = tuva::Get<ICompatibleBaseProductController>(locator);
    BaseProductInfo info;
    const tuva::result_t found = controller->GetInfo(info);
    if (found == tuva::eNotSupported) return "installed, but one of the two products refuses the other";
    if (found == tuva::eNotFound) return "installed, but too old or not finished";
    Require(found, "it can't be asked");

    const std::string installed =
        "installed (" + std::string(info.productType + ", " + info.localization) + ")";
    tuva::InterfacePtr<vesp::IHuxFacade> facade;
    if (Succeeded(tuva::Get<vesp::IHuxFacadeProvider>(locator)->GetFacade(facade)))
        return installed + " and connected";
    if (controller->IsServiceRunning() != tuva::sOk)
        return installed + ", not connected: its service is stopped";
    if (!bl::agreements::IsEulaAccepted(locator))
        return installed + ", not connected: the licence agreement is not accepted";
    return installed + ", not connected";
}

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
    Require(error == std::errc() && end == word.data() + word.size(),
            "say the number of a window, such as 1");
    Suite& suite = InstalledSuite(console);
    // Without it the product would wait in vain.
    Require(bl::agreements::IsEulaAccepted(*console.host.locator), "the licence agreement is not accepted");
    Require(tuva::Get<vesp::IHuxUiControl>(*console.host.locator)->Navigate(window),
            "the suite doesn't answer");
    console.Say("The partner suite shows its window " + std::to_string(suite.log().windows.back()) + ".");
}

void SignSuiteIn(Console& console, Arguments arguments) {
    SignIn(console, InstalledSuite(console), arguments[1]);
}

void RegisterProduct(Console& console, Arguments) {
    InstalledSuite(console);
    RegisterWithOffer(console);
}

void Connect(Console& console, Arguments arguments) {
    ConnectVpn(console, InstalledSuite(console), arguments.size() > 1 ? arguments[1] : "");
}

void Disconnect(Console& console, Arguments) {
    DisconnectVpn(console, InstalledSuite(console));
}

void AllowWiFiProtection(Console& console, Arguments arguments) {
    const bool allow = arguments[1] == "on";
    InstalledSuite(console).Change([&](SuiteSetup& setup) { setup.allowsWiFiProtection = allow; });
    console.host.Settle(kPatience);
    console.Say(std::string("The partner suite ") + (allow ? "allows" : "forbids") +
                " the product's Wi-Fi protection.");
}

void SayWhetherTheUserIsBusy(Console& console, Arguments arguments) {
    const vesp::UserImportantActivityInfo activity{
        static_cast<std::uint64_t>(product_platform::UiSessionId::Any), arguments[1] == "on"};
    Suite& suite = InstalledSuite(console);
    Require(suite.IsProductRegistered(), "the suite is not connected");
    Require(suite.CallProduct([&](vesp::IVespFacade& product) {
        return product.OnCompoundEvent(vesp::SuiteEvent::UserImportantActivity,
                                       tuva::any_struct_t(activity).view());
    }));
    console.Say(activity.hasActivity ? "The product won't disturb the user."
                                     : "The product may disturb the user.");
}

void SetBlocking(Console& console, Arguments arguments) {
    const std::string& what = arguments[1];
    const bool banners = what == "banners" || what == "both", tracking = what == "tracking" || what == "both";
    InstalledSuite(console).Change([&](SuiteSetup& setup) {
        setup.antiBanner = banners ? vesp::HuxAntiBannerState::Enabled : vesp::HuxAntiBannerState::Disabled;
        setup.antiTracking =
            tracking ? vesp::HuxAntiTrackingState::Block : vesp::HuxAntiTrackingState::Disabled;
    });
    console.host.Settle(kPatience);
    console.Say("The partner suite blocks " + (what == "both" ? "banners and tracking" : what) + ".");
}

struct ConnectionTeller final : Teller<vesp::IHuxVespFacadeConnectionEvents> {
    using Teller::Teller;
    tuva::result_t OnFacadeConnected(vesp::IHuxFacade*) override { return Tell("Partner suite: connected."); }
    tuva::result_t OnFacadeDisconnected() override { return Tell("Partner suite: disconnected."); }
};

constexpr Command kCommands[] = {
    {"partner", "", "says whether the security suite is installed and connected", SayState,
     "\"products add Hux\" installs and starts it."},
    {"partner", "stop", "stops the suite's service", StopSuite},
    {"partner", "open N", "opens a window of the suite", OpenWindow,
     "The product starts the suite's service for that, and waits for the connection."},
    {"partner", "account NAME", "signs the suite in to the customer portal", SignSuiteIn,
     "The product offers that account, unless it is signed in or has ever used it."},
    {"partner", "register", "signs the product in with the suite's account", RegisterProduct},
    {"partner", "connect [REGION]", "the suite turns the VPN on, and waits for it", Connect,
     "Such as \"partner connect us\"; where no region is named, it is the optimal one."},
    {"partner", "disconnect", "the suite turns it off", Disconnect},
    {"partner", "wifi on|off", "the suite allows or forbids the Wi-Fi protection", AllowWiFiProtection,
     "That counts while the suite is connected."},
    {"partner", "blocks banners|tracking|both|nothing", "what the suite blocks on web pages", SetBlocking,
     "The product's VPN follows it while the suite is connected, where the VPN provider can."},
    {"partner", "busy on|off", "the suite says that the user is busy, or no longer", SayWhetherTheUserIsBusy,
     "Balloons wait meanwhile, unless they are forced."},
};

void NoteReboot(Host& host) {
    if (host.serviceControl->afterStop() == ServiceControl::AfterStop::Reboot)
        host.world.Get<Suite>().NoteReboot();
}

}  // namespace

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
