// The emulated Windows machine.
//
// Only one machine exists at a time, and all threads share it. Tests create one, set it up through its parts
// (winapi/machine/*.h), move its clock, and make single calls fail.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/types.h"

namespace winapi {

class Accounts;
class Clock;
class Disks;
class Files;
class Memory;
class Modules;
class Network;
class Processes;
class Registry;
class Services;
class SystemFacts;
struct SecurityInfo;

enum class ClockMode {
    Held,     // time changes only when a test moves it, or the thread that made the machine calls Sleep
    Running,  // time follows the real clock
};

struct MachineOptions {
    std::filesystem::path root;  // empty: a temporary folder, removed with the machine
    ClockMode clock = ClockMode::Held;
};

// Makes calls of a function fail with `error` before they do anything. The function reports it in its usual
// form.
struct Fault {
    DWORD error = 0;
    int call = 1;                   // the call-th matching call from now that no earlier fault hits
    int times = 1;                  // number of calls to fail in a row
    std::string about = {};         // match only calls whose path, key, name or module contains this
    std::optional<DWORD> transfer;  // succeed instead, but transfer at most this many bytes
};

class Machine {
public:
    explicit Machine(const MachineOptions& options = {});
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    static Machine& Current();
    static bool Exists();
    // Returns a different number for each machine of this process, or 0 without a machine.
    static std::uint64_t Generation();
    // Returns a number that changes with EndOwnProcess and with each new machine.
    static std::uint64_t ProcessGeneration();

    Accounts& accounts();
    Clock& clock();
    Disks& disks();
    Files& files();
    Memory& memory();
    Modules& modules();
    Network& network();
    Processes& processes();
    Registry& registry();
    Services& services();
    SystemFacts& facts();

    // Marks the product's process as ended: PerProcess values are computed again.
    void EndOwnProcess();
    // Calls `EndOwnProcess`, ends all programs, drops named objects, logs off all users, runs delayed file
    // moves, applies an installed build of Windows, and restarts the uptime.
    void Reboot();

    void Fail(std::string_view function, Fault fault);
    // Runs `action` at the start of the function's call-th call from now.
    void Before(std::string_view function, std::function<void()> action, int call = 1);
    int Calls(std::string_view function) const;

    // Returns the security of a named event or mutex, such as "Global\X"; empty if there is none.
    SecurityInfo SecurityOf(std::u16string_view object) const;
    // Returns a line for each open handle, such as "Event Global\X, opened by CreateEventW".
    std::vector<std::string> OpenHandles() const;

    struct Parts;
    Parts& parts() { return *parts_; }

private:
    std::unique_ptr<Parts> parts_;
};

// A value that is computed on first use, and again when kGeneration returns another number.
template <class T, std::uint64_t (*kGeneration)()>
class PerGeneration {
public:
    template <class Make>
    T Get(Make make) {
        const auto generation = kGeneration();
        std::scoped_lock lock(mutex_);
        if (!value_ || generation_ != generation) {
            value_.reset();  // released first: it may hold a library that `make` loads again
            value_ = make();
            generation_ = generation;
        }
        return *value_;
    }

private:
    std::recursive_mutex mutex_;
    std::optional<T> value_;
    std::uint64_t generation_ = 0;
};

// A value that lasts as long as the product's process, so a restart of the service resets it.
template <class T>
using PerProcess = PerGeneration<T, &Machine::ProcessGeneration>;

}  // namespace winapi
