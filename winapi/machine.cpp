/*
 * Builds and tears down the single machine that emulated Windows calls work on, and publishes it
 * through a global pointer. Calls reach its parts through Parts(), which asks Current() and so
 * aborts when no machine lives. Two counters tell machines and emulated processes apart and go on
 * rising from one machine to the next. Destruction and reboot both end the programs before they
 * clear the state those programs could still use.
 */
#include "winapi/machine.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "kernel.h"

namespace winapi {
namespace {

std::atomic<Machine*> current = nullptr;
std::atomic<std::uint64_t> generation = 0;
// Keeps its value when a machine dies, while generation falls back to 0, so a later machine gets a
// new number.
std::atomic<std::uint64_t> machinesMade = 0;
std::atomic<std::uint64_t> processesBegun = 0;

std::filesystem::path MakeTemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "machine-XXXXXX").string();
    // mkdtemp writes the chosen name over the XXXXXX in place, so name holds the real folder
    // afterwards.
    if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    return name;
}

}  // namespace

// The Machine constructor raises machinesMade only after the parts exist, hence the + 1: the first
// machine gets 1 in both places. The comma expression creates the root folder before the store
// receives a path inside it.
Machine::Parts::Parts(const MachineOptions& options)
    : generation(machinesMade + 1),
      maker(std::this_thread::get_id()),
      root(options.root.empty() ? MakeTemporaryFolder() : options.root),
      temporaryRoot(options.root.empty()),
      store((std::filesystem::create_directories(root),
             temporaryRoot ? std::filesystem::path() : root / "machine.state"),
            notices.unheard),
      clock(options.clock),
      scheduler(clock),
      registry(MakeRegistryStore(store, clock)),
      files(MakeFileStore(root, store, clock)),
      modules(MakeModuleStore()),
      processes(MakeProcessStore(clock)) {}

// Only a folder made here is removed; a root named in the options keeps its files. The error_code
// overload keeps a failed removal from throwing out of the destructor.
Machine::Parts::~Parts() {
    if (!temporaryRoot) return;
    std::error_code ignored;
    std::filesystem::remove_all(root, ignored);
}

Machine::Machine(const MachineOptions& options) : parts_(std::make_unique<Parts>(options)) {
    if (current) {
        std::fputs("winapi: one machine lives at a time\n", stderr);
        std::abort();
    }
    generation = ++machinesMade;
    ++processesBegun;
    current = this;
    parts_->accounts.LogOn(u"User", 1);
}

// current stays set until programs, threads and handles are gone, because their cleanup may still
// call Current(). The parts are destroyed after this body, when current is already null.
Machine::~Machine() {
    EndPrograms();
    parts_->threads.JoinAll();
    // Objects that handles still hold may use the machine in their destructors.
    parts_->handles.TakeAll().clear();
    current = nullptr;
    generation = 0;
}

Machine& Machine::Current() {
    Machine* const machine = current;
    if (!machine) {
        std::fputs("winapi: a Windows call without a machine\n", stderr);
        std::abort();
    }
    return *machine;
}

bool Machine::Exists() {
    return current != nullptr;
}
std::uint64_t Machine::Generation() {
    return generation;
}
// The first machine gives 1, a call of its EndOwnProcess() makes that 2, and a second machine then
// gives 3.
std::uint64_t Machine::ProcessGeneration() {
    return Exists() ? processesBegun.load() : 0;
}

Machine::Parts& Parts() {
    return Machine::Current().parts();
}

Accounts& Machine::accounts() {
    return parts_->accounts;
}
Clock& Machine::clock() {
    return parts_->clock;
}
Disks& Machine::disks() {
    return parts_->disks;
}
Files& Machine::files() {
    return parts_->files;
}
Memory& Machine::memory() {
    return parts_->memory;
}
Modules& Machine::modules() {
    return parts_->modules;
}
Network& Machine::network() {
    return parts_->network;
}
Processes& Machine::processes() {
    return parts_->processes;
}
Registry& Machine::registry() {
    return parts_->registry;
}
Services& Machine::services() {
    return parts_->services;
}
SystemFacts& Machine::facts() {
    return parts_->facts;
}

void Machine::EndOwnProcess() {
    ++processesBegun;
}

void Machine::Reboot() {
    EndOwnProcess();
    EndPrograms();
    {
        std::scoped_lock lock(parts_->scheduler.mutex());
        parts_->named = {};
    }
    for (const auto& [session, who] : parts_->accounts.Sessions()) parts_->accounts.LogOff(session);
    RunDelayedMoves();
    parts_->facts.OnReboot();
    parts_->clock.RestartUptime();
}

void Machine::Fail(std::string_view function, Fault fault) {
    parts_->calls.Fail(function, std::move(fault));
}
void Machine::Before(std::string_view function, std::function<void()> action, int call) {
    parts_->calls.Before(function, std::move(action), call);
}
int Machine::Calls(std::string_view function) const {
    return parts_->calls.Calls(function);
}
std::vector<std::string> Machine::OpenHandles() const {
    return parts_->handles.List();
}

}  // namespace winapi
