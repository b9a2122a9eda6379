// The process of the product's user interface, in the session of the machine's user. The console replaces its
// windows.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "bl/core/ui_session_id.h"
#include "host/console/voice.h"
#include "host/process/host.h"
#include "ostrel/tm_facade.h"

namespace winapi {
struct Program;
}

namespace host {

class UserInterface {
public:
    UserInterface(Host& host, std::shared_ptr<Voice> voice);
    ~UserInterface() { Close(); }

    // Starts the process as the user does. Throws std::runtime_error with the reason if the product refuses
    // it.
    void Start();
    void Leave();  // the user closes it, if it is running
    void Crash();  // the process crashes; the product may start it again
    void Close();  // permanently; no process can connect afterwards
    bool IsRunning() const { return connection() != nullptr; }

    // Calls the task manager as this process. Throws std::runtime_error if it isn't running.
    void Call(const std::function<void(ost::IOstrelTmFacade& tasks)>& calls) const;

    // Call this before the first start. `open` runs at each start, on any thread. Releasing its result closes
    // the window.
    using Window = std::function<std::shared_ptr<void>(product_platform::UiSessionId ui)>;
    void AddWindow(Window open) { windows_.push_back(std::move(open)); }

    // Sets what the user interface's program does as a prompt host. Call this before the product starts.
    using Routine = std::function<std::uint32_t(const winapi::Program& program)>;
    void SetPromptHost(Routine run) { promptHost_ = std::move(run); }

    // Offered to the product while the process is running.
    const tuva::InterfacePtr<ServiceLocator> services = tuva::Make<ServiceLocator>();

private:
    struct Connection;
    class Door;

    std::uint32_t Main(const winapi::Program& program);
    std::shared_ptr<Connection> Connect(const winapi::Program& program);
    void Disconnect(const std::shared_ptr<Connection>& ended);
    std::shared_ptr<Connection> connection() const;
    tuva::InterfacePtr<ost::IOstrelTmFacade> FacadeOf(
        const Connection& connection) const;  // null after disconnecting
    std::size_t starts() const;
    void AwaitStart(std::size_t startsBefore);
    void AwaitEnd(const std::shared_ptr<Connection>& ended);

    Host& host_;
    const std::shared_ptr<Voice> voice_;
    const std::shared_ptr<Door> door_;
    tuva::string16_t program_;
    std::vector<Window> windows_;
    Routine promptHost_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::shared_ptr<Connection> connection_;
    std::size_t starts_ = 0;  // completed, successfully or not
    std::string refusal_;     // why the last start failed
};

std::string_view Describe(ost::TaskState state);

}  // namespace host
