/*
 * Implements "status", which reads the state of the host and prints it line by line. Expand fills
 * in the product's own environment variables, and LifecycleOf reduces several queries to one
 * phrase.
 */
#include "bl/core/lifecycle.h"
#include "console.h"
#include "tuva/text.h"

namespace host {
namespace {

std::string Expand(Host& host, std::u16string_view text) {
    tuva::string16_t expanded;
    std::ignore = host.environment->ExpandEnvironmentVars(text, expanded);
    return std::string(tuva::text::Utf16ToUtf8(expanded));
}

// The host is asked first, so the locator is used only while it runs. Stopping is tested before
// setup and wins if both hold.
std::string LifecycleOf(Host& host) {
    if (!host.isRunning()) return "not running";
    const auto bl = tuva::TryGet<product_platform::IBl>(*host.locator);
    if (!bl) return "running, without its lifecycle";
    return bl->IsStopping() ? "stopping" : bl->IsInitMode() ? "being set up" : "started";
}

}  // namespace

// `extern` gives the constant external linkage, which a const at namespace scope lacks by default.
extern const Command kStatus{
    "status", "", "what the product is and does", [](Console& console, std::span<const std::string>) {
        Host& host = console.host;
        console.Say("Product:  " + Expand(host, u"%ProductName% %ProductVersion% (%ProductType%)"));
        console.Say("State:    " + LifecycleOf(host));
        console.Say("Language: " + Expand(host, u"%Localization%"));
        console.Say("Logics:   " + std::to_string(host.CountLogics()));
        if (!console.startFailure.empty()) console.Say("Missing:  " + console.startFailure);
    }};

}  // namespace host
