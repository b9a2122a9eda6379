// The product's name, version, language, and state.
#include "host/process/package.h"

#include "bl/core/lifecycle.h"
#include "bl/notifications/product_states.h"
#include "bl/product/product_information.h"
#include "host/console/console.h"
#include "host/process/words.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace host::product {

// Declared here without a header, so the signature and namespace must match the definition in
// installation.cpp.
void Install();
extern const Command kLocale, kShortcuts, kParameter, kOtherProducts;

namespace {

// Localization has to be one of the names in LocalizationList, which is separated by semicolons.
// Install adds values that differ per machine, such as the installation date and the IDs.
constexpr Variable kVariables[] = {
    {u"ZorlSysInfo", u"C:\\ProgramData\\NorvaneLab\\Logs\\sysinfo.xml"},
    {u"WebView2PathWin7", u"C:\\Program Files\\Product\\WebView2\\Win7"},
    {u"WebView2PathWin10", u"C:\\Program Files\\Product\\WebView2\\Win10"},
    {u"ZephConfigFileName", u"zeph_config.xml"},
    {u"ZephConfigPackedFileName", u"zeph_config.xms"},

    {u"ProductType", u"vesp"},
    {u"ProductName", u"Norvane VPN"},
    {u"ProductVersion", u"21.26.1.404"},
    {u"ProductStatus", u"release"},
    {u"ZivaId", u"0"},
    {u"SourceID", u"0"},
    {u"PcType", u"0"},
    {u"CategoryAlias", u""},
    {u"DWELRegion", u"US"},
    {u"InstallResult", u"0"},
    {u"Localization", u"en-US"},
    {u"LocalizationList", u"en-US;de;fr"},
    {u"LocalizationAuto", u"1"},
};

std::string ProductOf(Console& console) {
    Host& host = console.host;
    // The service is requested only while the product runs; a stopped product and a missing
    // service both end in the same answer.
    const auto product =
        host.isRunning() ? tuva::TryGet<IProductInformationProvider>(*host.locator) : nullptr;
    if (!product) return "unknown until the product runs";
    tuva::string16_t name, version, type;
    tuva::Check(product->GetProductName(name));
    tuva::Check(product->GetProductVersion(version));
    tuva::Check(product->GetProductType(type));
    return Narrow(name + u" " + version + u" (" + type + u")");
}

std::string LifecycleOf(Console& console) {
    Host& host = console.host;
    if (!host.isRunning()) return "not running";
    const auto bl = tuva::TryGet<product_platform::IBl>(*host.locator);
    if (!bl) return "running, but its core is missing";
    // Stopping is tested first, so it wins if the product is stopped while still being set up.
    return bl->IsStopping() ? "stopping" : bl->IsInitMode() ? "being set up" : "started";
}

// The names stay empty while the product doesn't run, which gives an empty text instead of an
// error.
std::string RaisedStates(Console& console) {
    Host& host = console.host;
    tuva::vector_t<tuva::string8_t> names;
    if (const auto states =
            host.isRunning() ? tuva::TryGet<product_platform::IProductStateProvider>(*host.locator) : nullptr)
        tuva::Check(states->GetStates(names));
    return std::string(tuva::text::Join(names, ", "));
}

// Reads the host's environment instead of asking the product, so the language is known even while
// the product is stopped.
std::string LanguageOf(Console& console) {
    return std::string(tuva::GetEnvironmentString(console.host.environment.get(), "Localization"));
}

// Copies commands that other files define, so it can't be constexpr and is filled during dynamic
// initialization. That works for commands built from constants, which are initialized earlier; one
// that needs code at run time might still be empty here.
const Command kCommands[] = {kLocale, kShortcuts, kParameter, kOtherProducts};

constexpr StatusLine kStatus[] = {
    {"Product", ProductOf, 10},
    {"State", LifecycleOf, 20},
    {"Alerts", RaisedStates, 25},
    {"Language", LanguageOf, 30},
    {"Logics", [](Console& console) { return std::to_string(console.host.CountLogics()); }, 40},
};

}  // namespace

// Without extern, constexpr would make the package local to this file, and no other file could
// link to it. It refers to the arrays above, which exist for the whole run of the program.
extern const Package kPackage{
    .variables = kVariables,
    .install = Install,
    .subject = "Product",
    .commands = kCommands,
    .status = kStatus,
};

}  // namespace host::product
