/*
 * Prints the state of the product, one labelled line per fact. ShowStatus asks a helper for each
 * value, and the helpers look up services in the host's locator. Where a service may be absent,
 * they use TryGet and put a phrase in place of the value, so that one gap doesn't cost the other
 * lines.
 */
#include "bl/core/lifecycle.h"
#include "bl/notifications/ui_sessions.h"
#include "bl/product/product_information.h"
#include "console.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "vpn.h"

namespace host {
namespace {

std::string ProductOf(Host& host) {
    // The locator is only dereferenced while the host runs. A stopped host and a missing service
    // both end as null.
    const auto product =
        host.isRunning() ? tuva::TryGet<IProductInformationProvider>(*host.locator) : nullptr;
    if (!product) return "unknown until it runs";
    tuva::string16_t name, version, type;
    tuva::Check(product->GetProductName(name));
    tuva::Check(product->GetProductVersion(version));
    tuva::Check(product->GetProductType(type));
    return std::string(tuva::text::Utf16ToUtf8(name + u" " + version + u" (" + type + u")"));
}

std::string LifecycleOf(Host& host) {
    if (!host.isRunning()) return "not running";
    const auto bl = tuva::TryGet<product_platform::IBl>(*host.locator);
    if (!bl) return "running, without its lifecycle";
    // Stopping is tested first, so a product that is stopped while being set up shows as
    // "stopping".
    return bl->IsStopping() ? "stopping" : bl->IsInitMode() ? "being set up" : "started";
}

void SayUiSessions(Console& console) {
    tuva::vector_t<product_platform::UiSessionInfo> sessions;
    // Without a provider the list stays empty and reads as "none". A failed call is ignored, so
    // that the rest of the status still appears.
    if (const auto provider = tuva::TryGet<pp::IUiSessionsProvider>(*console.host.locator))
        std::ignore = provider->GetUiSessions(sessions);
    if (sessions.empty()) console.Say("UI:       none");
    for (const auto& ui : sessions)
        console.Say("UI:       session " + tuva::ToString(WindowsSessionOf(ui.guiId)) + ", process " +
                    tuva::ToString(ui.uiProcessId) + ", user " + ui.userSid);
}

std::string LanguageOf(Host& host) {
    return std::string(tuva::GetEnvironmentString(host.environment.get(), "Localization"));
}

void ShowStatus(Console& console, Arguments) {
    Host& host = console.host;
    // The labels are padded to ten columns, as in SayUiSessions, so that the values line up.
    console.Say("Product:  " + ProductOf(host));
    console.Say("State:    " + LifecycleOf(host));
    console.Say("Language: " + LanguageOf(host));
    console.Say("Logics:   " + std::to_string(host.CountLogics()));
    console.Say("VPN:      " + DescribeVpn(host));
    SayUiSessions(console);
    if (!console.startFailure.empty()) console.Say("Missing:  " + console.startFailure);
}

}  // namespace

extern const Command kStatus{"status", "", "what the product is and does", &ShowStatus};

}  // namespace host
