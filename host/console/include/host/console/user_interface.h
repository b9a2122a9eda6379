// The process of the product's user interface, in the session of the machine's user. The console speaks for
// it.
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

    // The user starts it. Throws std::runtime_error with the reason when the product doesn't let it in.
    void Start();
    void Leave();  // the user ends it, if it runs
    void Crash();  // it dies; the product may start it again
    void Close();  // for good: also one that the product is just starting ends, and no later one connects
    bool IsRunning() const { return connection() != nullptr; }

    // Calls the task manager as this process. Throws std::runtime_error when it doesn't run.
    void Call(const std::function<void(ost::IOstrelTmFacade& tasks)>& calls) const;

    // Before its first start. A window is opened at each start, on any thread, and closed by letting go of
    // the answer.
    using Window = std::function<std::shared_ptr<void>(product_platform::UiSessionId ui)>;
    void AddWindow(Window open) { windows_.push_back(std::move(open)); }

    // Before the product starts: what the same program does when it is started as a prompt host.
    using Routine = std::function<std::uint32_t(const winapi::Program& program)>;
    void SetPromptHost(Routine run) { promptHost_ = std::move(run); }

    // What it offers to the product while it runs.
    const tuva::InterfacePtr<ServiceLocator> services = tuva::Make<ServiceLocator>();

private:
    struct Connection;
    class Door;

    std::uint32_t Main(const winapi::Program& program);
    std::shared_ptr<Connection> Connect(const winapi::Program& program);
    void Disconnect(const std::shared_ptr<Connection>& ended);
    std::shared_ptr<Connection> connection() const;
    tuva::InterfacePtr<ost::IOstrelTmFacade> FacadeOf(
        const Connection& connection) const;  // null after its end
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
    std::size_t starts_ = 0;  // that are over, well or not
    std::string refusal_;     // why the last of them failed
};

std::string_view Describe(ost::TaskState state);

}  // namespace host
