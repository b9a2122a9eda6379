// What happens to the machine.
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

// "+2h", "+30m", "+10s"
winapi::Ticks100ns ParseDuration(std::string_view text) {
    std::int64_t number = 0;
    if (text.starts_with('+')) text.remove_prefix(1);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    const std::string_view unit(end, text.data() + text.size() - end);
    if (error == std::errc() && number > 0 && number <= 1'000'000) {
        if (unit == "d") return number * 24h;
        if (unit == "h") return number * 1h;
        if (unit == "m") return number * 1min;
        if (unit == "s") return number * 1s;
    }
    throw std::runtime_error("say how far, such as +2h, +30m or +1d");
}

// The product lives through all that falls due on the way. On a busy machine that takes long; but what waits
// for the clock itself is waited for only once.
void LiveThrough(Host& host, winapi::Ticks100ns time) {
    winapi::Clock& clock = winapi::Machine::Current().clock();
    bool settled = true;
    for (const winapi::Ticks100ns end = clock.Uptime() + time;;) {
        const std::chrono::milliseconds patience = settled ? 10s : 100ms;
        settled =
            host.Settle(patience) && host.framework->AwaitDue(std::chrono::steady_clock::now() + patience);
        const winapi::Ticks100ns now = clock.Uptime();
        if (now >= end) return;
        Require(!host.IsInterrupted(), "interrupted on the way");
        clock.Advance(std::min(winapi::NextDeadline().value_or(end), end) - now);
    }
}

struct Sleep {
    bool isDeep = false;  // from "suspend" to "wake"
};

void MoveClock(Console& console, Arguments arguments) {
    // Tasks keep their times in 32 bits, which run out a few years later.
    const auto latest = tuva::DateTime::FromEpochSeconds(4'102'444'800);
    winapi::Clock& clock = winapi::Machine::Current().clock();
    const winapi::Ticks100ns by = ParseDuration(arguments[0]);
    Require(clock.Now() + by.count() < latest.ticks(), "the clock ends with the year 2099");
    Host& host = console.host;
    if (by > 24h || host.Get<Sleep>().isDeep) return clock.Advance(by);
    LiveThrough(host, by);
}

void Suspend(Console& console, Arguments) {
    console.host.Get<Sleep>().isDeep = true;
    console.host.power->Fire(&tuva::ISystemPowerEvents::OnSystemSuspending);
}

void WakeUp(Console& console, Arguments) {
    console.host.Get<Sleep>().isDeep = false;
    console.host.power->Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
}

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
    if (Failed(tuva::Get<product_platform::IMachineId>(*console.host.locator)->GetMachineId(id)))
        throw std::runtime_error("the machine has no id");
    console.Say("The machine's id is " + Narrow(id) + ".");
}

void ChangeDisk(Console& console, Arguments arguments) {
    winapi::Machine::Current().disks().SetSerial(0, arguments[1]);
    console.Say("The disk is changed; the product notices at its next start.");
}

void UpgradeWindows(Console& console, Arguments arguments) {
    const std::uint32_t build = OptionNumber(arguments[1]);
    winapi::Machine::Current().facts().InstallBuild(build);
    console.Say("Windows has the build " + std::to_string(build) + " from the next reboot on.");
}

void SwitchDriver(Console& console, Arguments arguments) {
    const bool on = arguments[1] == "on";
    winapi::Machine::Current().services().SetStartType(
        kTunnelDriver, on ? winapi::SERVICE_DEMAND_START : winapi::SERVICE_DISABLED);
    console.Say(on ? "The tunnel driver starts on demand." : "The tunnel driver is disabled.");
}

// Where Windows keeps whether programs may learn the location.
constexpr char16_t kLocationKey[] =
    u"HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\location";

void AllowLocation(bool allow) {
    winapi::Machine::Current().registry().SetText(kLocationKey, u"Value", allow ? u"Allow" : u"Deny");
}

void Install() {
    if (!winapi::Machine::Current().registry().Exists(kLocationKey)) AllowLocation(true);
}

void SwitchLocation(Console& console, Arguments arguments) {
    const bool on = arguments[1] == "on";
    AllowLocation(on);
    console.Say(on ? "Programs may learn the location." : "No program may learn the location.");
}

constexpr Command kCommands[] = {
    {"clock", "+TIME", "moves the machine's clock", MoveClock,
     "By seconds, minutes, hours or days: +10s, +30m, +2h, +1d. Up to a day, all that falls due happens in\n"
     "its turn. More than that, or the time of a machine that sleeps, passes in one jump."},
    {"suspend", "", "the machine goes to sleep", Suspend},
    {"wake", "", "the machine wakes up", WakeUp},
    {"standby", "on|off", "the machine dozes in modern standby, or comes back from it", Doze},
    {"reboot", "", "stops the product and reboots the machine", Reboot, "As when the product asks for it."},
    {"machine", "", "says the machine's id", SayId, "It stays the same until the machine gets another disk."},
    {"machine", "disk SERIAL", "gives the machine another disk", ChangeDisk},
    {"machine", "windows BUILD", "upgrades Windows", UpgradeWindows,
     "Such as 22631, from the next reboot on. The product then checks its tunnel driver."},
    {"machine", "driver on|off", "disables the tunnel driver's service, or allows it", SwitchDriver},
    {"machine", "location on|off", "lets programs learn where the machine is, or not", SwitchLocation,
     "From the build 22000 on, Windows shows its Wi-Fi networks only to programs that may."},
};

}  // namespace

extern const Package kPackage{
    .install = Install,
    .serve = [](Host& host) { host.Serve<Events<tuva::IModernStandbyEvents>>(); },
    .subject = "Machine",
    .commands = kCommands,
};

}  // namespace host::machine
