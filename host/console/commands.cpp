// The commands that every product has.
#include <charconv>
#include <stdexcept>

#include "bl/core/lifecycle.h"
#include "console.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr Command kHelp{
    "help", "", "lists the commands", [](Console& console, Arguments) {
        for (const Command* command : AllCommands()) {
            const std::string usage = std::string(command->name) + " " + command->arguments;
            console.Say("  " + usage + std::string(usage.size() < 24 ? 24 - usage.size() : 1, ' ') +
                        command->help);
        }
    }};

constexpr Command kStop{"stop", "", "stops the product and ends", [](Console& console, Arguments) {
                            console.Stop();
                            console.Say("The product has stopped, and nothing of it is left.");
                        }};

constexpr Command kRestart{
    "restart", "", "stops the product and starts it again",
    [](Console& console, Arguments) { tuva::Check(console.host.serviceControl->RestartService()); }};
constexpr Command kReboot{
    "reboot", "", "the same, with a reboot of the machine",
    [](Console& console, Arguments) { tuva::Check(console.host.serviceControl->RebootOs()); }};

constexpr Command kEvents{"events", "[off]", "shows what happens, as it happens",
                          [](Console& console, Arguments arguments) {
                              const std::string wanted = arguments.empty() ? "on" : arguments[0];
                              if (wanted != "on" && wanted != "off")
                                  throw std::runtime_error("say on or off");
                              console.showEvents = wanted == "on";
                          }};

constexpr Command kSuspend{"suspend", "", "the machine goes to sleep",
                           [](Console& console, Arguments) { console.host.Suspend(); }};
constexpr Command kWake{"wake", "", "and wakes up",
                        [](Console& console, Arguments) { console.host.WakeUp(); }};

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

constexpr Command kClock{"clock", "+2h", "moves the machine's clock", [](Console&, Arguments arguments) {
                             if (arguments.size() != 1) throw std::runtime_error("say how far, such as +2h");
                             winapi::Machine::Current().clock().Advance(ParseDuration(arguments[0]));
                         }};

}  // namespace

extern const Command kAsk, kAnswer, kRefuse, kExit, kOtherProducts;
extern const Command kMachine;
extern const Command kLocale, kShortcuts;
extern const Command kEula, kBalloon, kSilent;
extern const Command kConnect, kDisconnect;
extern const Command kStatus, kUi, kTasks, kTask;

std::span<const Command* const> AllCommands() {
    // clang-format off
    static constexpr const Command* kAll[] = {
        &kHelp, &kStatus, &kEvents,
        &kUi, &kTasks, &kTask,
        &kAsk, &kAnswer, &kRefuse, &kExit,
        &kOtherProducts,
        &kLocale, &kShortcuts,
        &kEula, &kBalloon, &kSilent,
        &kConnect, &kDisconnect,
        &kMachine,
        &kSuspend, &kWake, &kClock,
        &kRestart, &kReboot,
        &kStop,
    };
    // clang-format on
    return kAll;
}

}  // namespace host
