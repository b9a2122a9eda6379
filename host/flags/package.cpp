/*
 * Serves the flag table and its events to the host and adds console commands that list, show and
 * set flags. Changes go to FlagTable, but what is shown comes from the product's IFeatureFlags, so
 * the user sees what the module makes of a flag. FlagTable gets the events from the host in its
 * constructor, so both have to be served.
 */
#include "host/process/package.h"

#include "bl/features/feature_flags.h"
#include "host/console/console.h"
#include "host/flags/flag_table.h"
#include "host/process/require.h"

namespace host::flags {
namespace {

using namespace product_platform;

void Serve(Host& host) {
    host.Serve<Events<tuva::IHostFeatureFlagsEvents>>();
    host.Serve<FlagTable>();
}

// Shows the flag as the module sees it.
void SayFlag(Console& console, const std::string& name) {
    const auto flags = tuva::Get<IFeatureFlags>(*console.host.locator);
    const tuva::result_t enabled = flags->IsFeatureEnabled(name);
    // sFalse is a success code that means off, so it passes here.
    Require(enabled, "the product can't read its flags");
    const std::string state = enabled == tuva::sOk ? " is on" : " is off";
    tuva::string8_t value;
    if (Failed(flags->GetFeatureValue(name, value))) return console.Say(name + state + " and has no value.");
    // Other values aren't shown as switches: "0" gives `is off, with the value "0"`, but "1280"
    // gives just `has the value "1280"`.
    const bool isSwitch = enabled == tuva::sOk || value == "0" || value == "false";
    console.Say(name + (isSwitch ? state + ", with" : " has") + " the value \"" + std::string(value) + "\".");
}

void ListFlags(Console& console, Arguments) {
    // Holds one map for the whole loop, so a change made meanwhile can't invalidate it.
    const auto flags = console.host.Get<FlagTable>().flags();
    if (flags->empty()) console.Say("No flags are set.");
    for (const auto& [name, value] : *flags) SayFlag(console, name);
}

void SayOrSetFlag(Console& console, Arguments arguments) {
    const auto set = [&] { console.host.Get<FlagTable>().Set(arguments[0], arguments[1]); };
    // Guarded() turns an exception from Set() into a result that Require() can report.
    if (arguments.size() == 2)
        Require(tuva::Guarded(console.host.tracer.get(), set), "this change can't be saved");
    SayFlag(console, arguments[0]);
}

constexpr Command kCommands[] = {
    {"flag", "", "List the flags that are set", ListFlags},
    {"flag", "NAME [VALUE]", "Show a flag, or set it as the server would", SayOrSetFlag,
     "A flag is on if its value is 1 or true. The machine keeps the flags."},
};

struct FlagsTeller final : Teller<IFeatureFlagsEvents> {
    using Teller::Teller;
    tuva::result_t OnFeatureFlagsChanged() override { return Tell("Flags: changed."); }
};

}  // namespace

extern const Package kPackage{
    .serve = Serve,
    .subject = "Feature flags",
    .commands = kCommands,
    .listen = [](Console& console) { console.Listen<FlagsTeller>(); },
};

}  // namespace host::flags
