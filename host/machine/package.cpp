// Commands that change the machine, such as its clock, power state, and disk.
#include "host/process/package.h"

#include <charconv>

#include "bl/product/machine_id.h"
#include "host/console/console.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "host/process/words.h"
#include "host/system/tunnel_driver.h"
#include "tuva/datetime.h"
#include "tuva/host/modern_standby.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/deadlines.h"
#include "winapi/machine/disks.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/services.h"
#include "winapi/machine/system.h"

namespace host::machine {
namespace {

using namespace std::chrono_literals;

// Accepts "+1d", "+2h", "+30m", and "+10s".
winapi::Ticks100ns ParseDuration(std::string_view text) {
    std::int64_t number = 0;
    if (text.starts_with('+')) text.remove_prefix(1);
    // Parsing stops at the first character that isn't a digit, and the rest must be exactly one
    // unit: "+30m" gives 30 and "m", while "+1.5h" leaves ".5h" and is refused.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    const std::string_view unit(end, text.data() + text.size() - end);
    // `from_chars` accepts a minus sign, so negative numbers are refused here. The upper limit
    // prevents an overflow: a million days are 8.64e17 ticks of 100 ns, which still fit into 64
    // bits.
    if (error == std::errc() && number > 0 && number <= 1'000'000) {
        if (unit == "d") return number * 24h;
        if (unit == "h") return number * 1h;
        if (unit == "m") return number * 1min;
        if (unit == "s") return number * 1s;
    }
    throw std::runtime_error("expected a duration, such as +2h, +30m, or +1d");
}

// Moves the clock from deadline to deadline, so that the product handles everything in order. A busy computer
// may need up to 10 seconds for that. If it takes longer, something may be waiting for the clock itself, so
// the next wait is short.
void LiveThrough(Host& host, winapi::Ticks100ns time) {
    winapi::Clock& clock = winapi::Machine::Current().clock();
    bool settled = true;
    // The end is fixed once, so time that passes during the waits counts toward it.
    for (const winapi::Ticks100ns end = clock.Uptime() + time;;) {
        const std::chrono::milliseconds patience = settled ? 10s : 100ms;
        // Both the host's work and the framework's due tasks must finish; the second wait is
        // skipped if the first fails.
        settled =
            host.Settle(patience) && host.framework->AwaitDue(std::chrono::steady_clock::now() + patience);
        const winapi::Ticks100ns now = clock.Uptime();
        // Checked after the wait, so that whatever is due at the end time itself is also given
        // time to run before the command returns.
        if (now >= end) return;
        Require(!host.IsInterrupted(), "interrupted before the clock reached the new time");
        // Goes to the next deadline, but never past the end. With 60 seconds to pass and a
        // deadline after 20, the clock advances by 20 seconds, the product reacts, and then the
        // remaining 40 follow, unless the reaction sets an earlier deadline.
        clock.Advance(std::min(winapi::NextDeadline().value_or(end), end) - now);
    }
}

struct Sleep {
    bool isDeep = false;  // set by "suspend", cleared by "wake"
};

void MoveClock(Console& console, Arguments arguments) {
    // Tasks store times in 32 bits, which overflow a few years later.
    const auto latest = tuva::DateTime::FromEpochSeconds(4'102'444'800);
    winapi::Clock& clock = winapi::Machine::Current().clock();
    const winapi::Ticks100ns by = ParseDuration(arguments[0]);
    // The limit is the first moment of 2100 in UTC and is itself excluded. It's checked before
    // anything moves, so a refused command leaves the clock as it was.
    Require(clock.Now() + by.count() < latest.ticks(), "the clock can't go beyond the year 2099");
    Host& host = console.host;
    // Exactly 24 hours still go from deadline to deadline; "+25h" jumps. During sleep even "+10s"
    // jumps, because a sleeping machine handles nothing on time.
    if (by > 24h || host.Get<Sleep>().isDeep) return clock.Advance(by);
    LiveThrough(host, by);
}

// Nothing is frozen here. The flag only makes later "clock" commands jump, while the event lets
// the product prepare for sleep.
void Suspend(Console& console, Arguments) {
    console.host.Get<Sleep>().isDeep = true;
    console.host.power->Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
}

// Clears the flag first, so the machine already counts as awake when the product reacts. Deadlines
// that passed during the sleep aren't replayed in order.
void WakeUp(Console& console, Arguments) {
    console.host.Get<Sleep>().isDeep = false;
    console.host.power->Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
}

// Leaves `Sleep` alone: in modern standby the machine keeps running, so "clock" still goes from
// deadline to deadline.
void Doze(Console& console, Arguments arguments) {
    using tuva::IModernStandbyEvents;
    console.host.Get<Events<IModernStandbyEvents>>().Fire(arguments[0] == "on"
                                                              ? &IModernStandbyEvents::OnStandbyEntered
                                                              : &IModernStandbyEvents::OnStandbyLeft);
}

void Reboot(Console& console, Arguments) {
    tuva::Check(console.host.serviceControl->RebootOs());
}

void SayId(Console& console, Arguments) {
    tuva::string16_t id;
    // The product's own component is asked, so the answer is the ID that the product works with,
    // not one computed here from the disk.
    if (Failed(tuva::Get<product_platform::IMachineId>(*console.host.locator)->GetMachineId(id)))
        throw std::runtime_error("the machine has no ID");
    console.Say("The machine's ID is " + Narrow(id) + ".");
}

// For the "machine" commands, the first argument is the word that selects the command, such as
// "disk", so the value follows at index 1. Only disk 0 is changed.
void ChangeDisk(Console& console, Arguments arguments) {
    winapi::Machine::Current().disks().SetSerial(0, arguments[1]);
    console.Say("The disk is replaced. The product notices this when it starts next time.");
}

void UpgradeWindows(Console& console, Arguments arguments) {
    const std::uint32_t build = OptionNumber(arguments[1]);
    // Only registers the build; the running system keeps its present one until the reboot.
    winapi::Machine::Current().facts().InstallBuild(build);
    console.Say("Windows will have build " + std::to_string(build) + " after the next reboot.");
}

void SwitchDriver(Console& console, Arguments arguments) {
    const bool on = arguments[1] == "on";
    // Changes only how the service may start. Nothing here starts the driver, or stops it if it's
    // already running.
    winapi::Machine::Current().services().SetStartType(
        kTunnelDriver, on ? winapi::SERVICE_DEMAND_START : winapi::SERVICE_DISABLED);
    console.Say(on ? "The tunnel driver starts on demand." : "The tunnel driver is disabled.");
}

// Windows stores here whether programs can access the location.
constexpr char16_t kLocationKey[] =
    u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\location";

// Shared by `Install` and `SwitchLocation`, so that both write the same value with the same words.
void AllowLocation(bool allow) {
    winapi::Machine::Current().registry().SetText(kLocationKey, u"Value", allow ? u"Allow" : u"Deny");
}

void Install() {
    // Writes the default only if the key doesn't exist yet. Otherwise, installing again would undo
    // an earlier "machine location off".
    if (!winapi::Machine::Current().registry().Exists(kLocationKey)) AllowLocation(true);
}

void SwitchLocation(Console& console, Arguments arguments) {
    const bool on = arguments[1] == "on";
    AllowLocation(on);
    console.Say(on ? "Programs can access the location." : "Programs can't access the location.");
}

// Several entries share the name "machine" and differ in the first word of their arguments; the
// one without arguments shows the ID.
constexpr Command kCommands[] = {
    {"clock", "+TIME", "Move the machine's clock forward", MoveClock,
     "Examples: \"clock +10s\", \"clock +30m\", \"clock +2h\", \"clock +1d\".\n"
     "Up to one day, everything that becomes due happens in order. Longer times, and all times while the "
     "machine\n"
     "sleeps, pass in one jump."},
    {"suspend", "", "Put the machine to sleep", Suspend},
    {"wake", "", "Wake the machine", WakeUp},
    {"standby", "on|off", "Enter or leave modern standby", Doze},
    {"reboot", "", "Stop the product and reboot the machine", Reboot,
     "The product can also request this by itself."},
    {"machine", "", "Show the machine's ID", SayId, "The ID stays the same until the disk is replaced."},
    {"machine", "disk SERIAL", "Replace the machine's disk", ChangeDisk,
     "Example: \"machine disk WD-WX11A99999\". The product ignores serial numbers that are too simple."},
    {"machine", "windows BUILD", "Upgrade Windows", UpgradeWindows,
     "Example: \"machine windows 22631\". After the next reboot, Windows has this build, and the product "
     "checks its\n"
     "tunnel driver."},
    {"machine", "driver on|off", "Enable or disable the tunnel driver's service", SwitchDriver},
    {"machine", "location on|off", "Allow or forbid programs to access the location", SwitchLocation,
     "Since build 22000, Windows shows Wi-Fi networks only to programs that can access the location."},
};

}  // namespace

// The standby events must be served here, because `Doze` gets them from the host to fire them.
extern const Package kPackage{
    .install = Install,
    .serve = [](Host& host) { host.Serve<Events<tuva::IModernStandbyEvents>>(); },
    .subject = "Machine",
    .commands = kCommands,
};

}  // namespace host::machine
