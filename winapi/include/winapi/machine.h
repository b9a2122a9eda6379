// The emulated Windows machine behind the layer.
//
// One machine lives at a time and serves all threads. A test makes one, sets it up through its parts
// (winapi/machine/*.h), moves its clock, and makes single calls fail.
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
    Held,     // time moves when the test moves it
    Running,  // time follows the real clocks
};

struct MachineOptions {
    std::filesystem::path root;  // empty: a temporary folder, removed at the end
    ClockMode clock = ClockMode::Held;
};

// Makes calls of one function fail with `error`, in the function's own form and before anything happened.
struct Fault {
    DWORD error = 0;
    int call = 1;                   // the call-th call from now that matches
    int times = 1;                  // and so many in a row
    std::string about = {};         // only calls whose path, key, name or module contains this
    std::optional<DWORD> transfer;  // instead of failing, move only so many bytes and succeed
};

class Machine {
public:
    explicit Machine(const MachineOptions& options = {});
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    static Machine& Current();
    static bool Exists();
    // Another number for every machine that ever lived in this process; 0 when there is none.
    static std::uint64_t Generation();
    // The same for the product's process: another one after EndOwnProcess, and on the next machine.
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

    // The product's process has ended: the next one knows nothing of what it kept.
    void EndOwnProcess();
    // Ends that and all programs, drops named objects, runs the delayed file moves and starts a new uptime.
    void Reboot();

    void Fail(std::string_view function, Fault fault);
    // Runs `action` at the head of the call-th call of the function from now.
    void Before(std::string_view function, std::function<void()> action, int call = 1);
    int Calls(std::string_view function) const;

    // Of a named event or mutex, such as "Global\X"; empty without one.
    SecurityInfo SecurityOf(std::u16string_view object) const;
    // One line for every handle that is still open: "Event Global\X, opened by CreateEventW".
    std::vector<std::string> OpenHandles() const;

    struct Parts;
    Parts& parts() { return *parts_; }

private:
    std::unique_ptr<Parts> parts_;
};

// A value that is worked out once, and again when kGeneration answers another number.
template <class T, std::uint64_t (*kGeneration)()>
class PerGeneration {
public:
    template <class Make>
    T Get(Make make) {
        const auto generation = kGeneration();
        std::scoped_lock lock(mutex_);
        if (!value_ || generation_ != generation) {
            value_.reset();  // it may hold a library that is to be loaded anew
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

// What the product keeps for the life of its process: after a restart of the service it asks again.
template <class T>
using PerProcess = PerGeneration<T, &Machine::ProcessGeneration>;

}  // namespace winapi
