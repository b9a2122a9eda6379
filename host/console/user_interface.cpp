/*
 * Plays the product's user interface as a process of the simulated machine. Start launches the
 * registered program, whose Main connects to the product, publishes the connection and waits until
 * Leave sets an event or the process is ended; Disconnect then takes the connection back. The
 * user's actions meet Main through mutex_, which guards connection_, refusal_ and starts_, and
 * through changed_, which announces their changes. Call borrows the connection to talk to the
 * product in the name of that process.
 */
#include "host/console/user_interface.h"

#include <algorithm>
#include <set>
#include <stdexcept>

#include "bl/notifications/ui_sessions.h"
#include "host/process/access_point.h"
#include "host/process/of_product.h"
#include "host/process/require.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/request.h"
#include "tuva/scope_end.h"
#include "tuva/windows/sessions.h"
#include "tuva/windows/sync.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using product_platform::IUiServiceLocatorProvider;
using product_platform::UiSessionId;
using tuva::result_t;

// Returns the quoted names with a leading space, such as "a" "b" or "a" from "b", and an empty
// text for a record of another type.
std::string DescribeRequest(const ost::SerializablePtr& question) {
    const auto quote = [](const ost::String& text) { return " \"" + ost::ToUtf8(text) + "\""; };
    if (const auto* const pair = question.As<ost::ItemPairRequest>())
        return quote(pair->first) + quote(pair->second);
    const auto* const one = question.As<ost::ItemRequest>();
    if (!one) return {};
    return quote(one->item) + (one->senderName.empty() ? "" : " from" + quote(one->senderName));
}

class Messages final : public Teller<ost::IOstrelMessageHandler> {
public:
    using Teller::Teller;

    result_t HandleMessage(ost::MessageClass messageClass, ost::MessageId id, std::int64_t,
                           ost::Blob& parameter, bool& decided) override {
        ost::SerializablePtr record;
        if (messageClass == ost::MessageClass::Questions) {
            ost::GetFromBlob(parameter, record);
            const std::string request = DescribeRequest(record);
            // An empty description means that the question isn't known here; then it's left
            // undecided, and nothing is told.
            decided = !request.empty();
            return decided ? Tell("Request" + request) : tuva::sOk;
        }
        // For other messages the record stays empty, so they pass without a word.
        if (id == ost::kProfileStateChanged) ost::GetFromBlob(parameter, record);
        if (const auto* const task = record.As<ost::cProfile>())
            return Tell("Task " + ost::ToUtf8(task->name) + ": " + std::string(Describe(task->state)));
        return tuva::sOk;
    }
};

}  // namespace

std::string_view Describe(ost::TaskState state) {
    // Without a default label, compilers can warn when a new state is missing here.
    switch (state) {
        case ost::TaskState::NeverRun:
            return "not run yet";
        case ost::TaskState::Starting:
            return "starting";
        case ost::TaskState::Running:
            return "running";
        case ost::TaskState::Stopped:
            return "stopped";
        case ost::TaskState::Completed:
            return "completed";
        case ost::TaskState::Failed:
            return "failed";
    }
    return "unknown";
}

// Belongs to one run of the process. The next run gets a new object, so comparing pointers tells
// runs apart.
struct UserInterface::Connection {
    winapi::DWORD process;
    UiSessionId session;
    tuva::InterfacePtr<ost::IOstrelTmFacade> facade;  // guarded by `mutex_` as soon as `connection_` is set
    tuva::windows::Event leave;
    std::vector<std::shared_ptr<void>> windows;
};

// Tracks the processes that use the `UserInterface`. Outlives it, because processes may begin to run after
// its destruction.
class UserInterface::Door {
public:
    // Returns null if closed. Releasing the result means leaving.
    std::shared_ptr<void> Enter(winapi::DWORD process) {
        // Checks and enters under one lock: a process is either in the set when Close ends its
        // members, or finds the door closed.
        std::scoped_lock lock(mutex_);
        if (closed_) return nullptr;
        inside_.insert(process);
        // Points to the Door without owning it; the deleter only signs the process out. The caller
        // has to keep the Door alive until then.
        return {this, [this, process](void*) {
                    std::scoped_lock leaving(mutex_);
                    inside_.erase(process);
                    left_.notify_all();
                }};
    }

    void Close() {
        std::unique_lock lock(mutex_);
        closed_ = true;
        // The mutex is held here, so End must not wait for the process to leave. The wait below
        // gives the mutex up and lets the deleters run.
        for (const winapi::DWORD process : inside_) winapi::Machine::Current().processes().End(process);
        left_.wait(lock, [this] { return inside_.empty(); });
    }

private:
    std::mutex mutex_;
    std::condition_variable left_;
    std::set<winapi::DWORD> inside_;
    bool closed_ = false;
};

UserInterface::UserInterface(Host& host, std::shared_ptr<Voice> voice)
    : host_(host), voice_(std::move(voice)), door_(std::make_shared<Door>()) {
    Require(host.environment->ExpandEnvironmentVars(kUiProgram, program_),
            "the product's variables can't be read");
    winapi::Machine::Current().processes().AddProgram(program_,
                                                      [this, door = door_](const winapi::Program& started) {
                                                          // The door is shared, but `this` is a plain pointer:
                                                          // after Close, the process returns 1 without
                                                          // touching it. `inside` lives until Main has
                                                          // returned, which is what Close waits for.
                                                          const auto inside = door->Enter(started.id);
                                                          return inside ? Main(started) : 1;
                                                      });
}

// --- The process --------------------------------------------------------------------------------------

std::uint32_t UserInterface::Main(const winapi::Program& program) {
    // Prompt hosts share the program's path and differ in their command line. They don't connect
    // and don't count as starts.
    if (IsPromptHost(program.commandLine)) return promptHost_ ? promptHost_(program) : 1;
    std::shared_ptr<Connection> connection;
    try {
        InService([&] { connection = Connect(program); });
    } catch (const std::exception& error) {
        std::scoped_lock lock(mutex_);
        refusal_ = PlainWords(error);
        // A refused start counts, too; otherwise AwaitStart would wait on instead of passing on
        // the reason.
        ++starts_;
        changed_.notify_all();
        return 1;
    }
    // The service notices the end of the process, whatever the cause.
    const tuva::AtScopeEnd end([&] { InService([&] { Disconnect(connection); }); });
    std::ignore = connection->leave.Wait();
    return 0;
}

std::shared_ptr<UserInterface::Connection> UserInterface::Connect(const winapi::Program& program) {
    const std::shared_ptr<Connection> connection(
        new Connection{program.id, product_platform::MakeUiSessionId(program.session, program.id)});
    Require(connection->leave.Create(true), "the user interface didn't start");

    const winapi::ScopedRpcCall call(program.id);
    auto& facade = connection->facade;
    Require(AccessPoint(host_).OpenTasks(nullptr, facade), "the product refused the user interface");
    constexpr ost::TmMessageSubscription kMessages[] = {{true, ost::MessageClass::Profiles},
                                                        {false, ost::MessageClass::Questions}};
    const auto messages = tuva::Make<Messages>(voice_);
    Require(facade->RegisterTmMessageHandlers(kMessages, messages.get()),
            "can't subscribe to the messages of the tasks");
    // Register the services before others learn of this user interface.
    if (const auto registry = tuva::TryGet<IUiServiceLocatorProvider>(*host_.locator))
        std::ignore = registry->Register(connection->session, services.get());
    Require(facade->RegisterClient(), "the product doesn't accept the user interface");
    for (const Window& open : windows_) connection->windows.push_back(open(connection->session));

    // Until here the connection was known to this thread only, so its facade needed no lock. The
    // values below change together, so AwaitStart can't see the new count with an old refusal.
    std::scoped_lock lock(mutex_);
    connection_ = connection;
    refusal_.clear();
    ++starts_;
    changed_.notify_all();
    return connection;
}

void UserInterface::Disconnect(const std::shared_ptr<Connection>& ended) {
    if (const auto registry = tuva::TryGet<IUiServiceLocatorProvider>(*host_.locator))
        std::ignore = registry->Unregister(ended->session);
    ended->windows.clear();
    std::unique_lock lock(mutex_);
    // Taken out under the mutex, because FacadeOf copies it on other threads, but released without
    // it: Connect needs the mutex for the next process.
    auto facade = std::exchange(ended->facade, {});
    lock.unlock();
    facade.reset();  // the product may start the next process from here
    lock.lock();
    if (connection_ == ended) connection_.reset();  // the next process may already be connected
    changed_.notify_all();
}

// --- The user's actions -------------------------------------------------------------------------------

std::shared_ptr<UserInterface::Connection> UserInterface::connection() const {
    std::scoped_lock lock(mutex_);
    return connection_;
}

tuva::InterfacePtr<ost::IOstrelTmFacade> UserInterface::FacadeOf(const Connection& connection) const {
    std::scoped_lock lock(mutex_);
    // Null once Disconnect has taken the facade, even though the connection may still be
    // published.
    return connection.facade;
}

std::size_t UserInterface::starts() const {
    std::scoped_lock lock(mutex_);
    return starts_;
}

// The process may have ended again afterwards.
void UserInterface::AwaitStart(std::size_t startsBefore) {
    std::unique_lock lock(mutex_);
    // Compares counts, because connection_ may be empty again by now: from 2, either a success or
    // a refusal makes 3.
    changed_.wait(lock, [&] { return starts_ > startsBefore; });
    Require(refusal_.empty(), refusal_);
}

void UserInterface::AwaitEnd(const std::shared_ptr<Connection>& ended) {
    std::unique_lock lock(mutex_);
    // A successor's connection ends the wait, too. The caller's pointer keeps the old object
    // alive, so a new one can't have the same address.
    changed_.wait(lock, [&] { return connection_ != ended; });
}

void UserInterface::Start() {
    RequireRunning(host_);
    Require(!IsRunning(), "the user interface is already running");
    // Read before the launch, or a process that connects at once would be missed.
    const std::size_t before = starts();
    tuva::windows::AccessToken user;
    Require(tuva::windows::GetSessionUserToken(winapi::Machine::Current().accounts().Console(), user),
            "no user is logged on");
    const winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
    winapi::PROCESS_INFORMATION process;
    if (!winapi::CreateProcessAsUserW(user.get(), program_.c_str(), nullptr, nullptr, nullptr, winapi::FALSE,
                                      0, nullptr, nullptr, &startup, &process))
        Require(tuva::windows::ResultCodeFromLastError(), "the user interface didn't start");
    const tuva::windows::Handle handles[] = {tuva::windows::Handle(process.hProcess),
                                             tuva::windows::Handle(process.hThread)};
    AwaitStart(before);
}

void UserInterface::Leave() {
    const auto running = connection();
    if (!running) return;
    if (const auto facade = FacadeOf(*running)) std::ignore = facade->UnregisterClient();
    // Main would go on waiting if the event can't be set, so the process is ended instead.
    if (Failed(running->leave.Set())) winapi::Machine::Current().processes().End(running->process);
    AwaitEnd(running);
}

void UserInterface::Close() {
    Leave();
    // Leave reaches only the connected process. The door also ends prompt hosts and turns away
    // later starts.
    door_->Close();
}

void UserInterface::Crash() {
    const auto running = connection();
    if (!running) throw std::runtime_error("the user interface isn't running");
    auto& processes = winapi::Machine::Current().processes();
    // Both numbers have to be taken before the end, since the product may relaunch the program
    // while Disconnect releases the facade.
    const std::size_t launches = processes.Launches().size(), before = starts();
    processes.End(running->process, 1);
    AwaitEnd(running);
    const auto all = processes.Launches();
    const auto isOwn = [&](const winapi::Program& program) {
        return program.path == std::u16string_view(program_) && !IsPromptHost(program.commandLine);
    };
    // Such a relaunch is listed by now, because AwaitEnd returns after that release. Entries from
    // index `launches` on are new. Prompt hosts don't raise starts_, so waiting for one might not
    // end.
    if (std::any_of(all.begin() + launches, all.end(), isOwn)) AwaitStart(before);
}

void UserInterface::Call(const std::function<void(ost::IOstrelTmFacade&)>& calls) const {
    const auto running = connection();
    const auto facade = running ? FacadeOf(*running) : nullptr;
    // Comes before the check of the facade, so a stopped product is named as the cause instead of
    // a missing user interface.
    RequireRunning(host_);
    Require(facade != nullptr, "this command needs the user interface; \"ui on\" starts it");
    const winapi::ScopedRpcCall call(running->process);
    calls(*facade);
}

}  // namespace host
