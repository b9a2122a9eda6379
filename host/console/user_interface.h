// The process of the product's user interface, in the session of the machine's user. The console speaks for
// it.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "bl/bridge/tm_facade.h"
#include "host/process/host.h"

namespace winapi {
struct Program;
}

namespace host {

class UserInterface {
public:
    // `tell` hears what happens and `show` what the user sees, on any thread.
    UserInterface(Host& host, std::function<void(std::string_view line)> tell,
                  std::function<void(std::string_view line)> show);
    ~UserInterface() { Leave(); }

    // The user starts it. Throws std::runtime_error with the reason when the product doesn't let it in.
    void Start();
    void Leave();  // the user ends it, if it runs
    void Crash();  // it dies; the product may start it again
    bool IsRunning() const { return connection() != nullptr; }

    // Calls the task manager as this process. Throws std::runtime_error when it doesn't run.
    void Call(const std::function<void(ost::IOstrelTmFacade& tasks)>& calls) const;

    // What it offers to the product while it runs.
    const tuva::InterfacePtr<ServiceLocator> services = tuva::Make<ServiceLocator>();

private:
    struct Connection;

    std::uint32_t Main(const winapi::Program& program);
    std::shared_ptr<Connection> Connect(const winapi::Program& program);
    void Disconnect(const std::shared_ptr<Connection>& ended);
    std::shared_ptr<Connection> connection() const;
    void AwaitStart();
    void AwaitEnd(const std::shared_ptr<Connection>& ended);

    Host& host_;
    const std::function<void(std::string_view)> tell_, show_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::shared_ptr<Connection> connection_;
    std::string refusal_;  // why the last start failed
};

std::string_view Describe(ost::TaskState state);

}  // namespace host
