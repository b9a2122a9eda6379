/*
 * Implements the console's `portal` commands, which show the portal's state, sign the product in
 * and out, and act as the portal towards the product. Some commands ask the product's own
 * interfaces, others change the portal client or server directly. Signing in and out can take
 * long, so `Calls` runs it on separate threads: a quick result is printed by the command, a late
 * one by the voice. When the host settles or stops, it must include these threads through
 * `SettleCalls` and `EndCalls`.
 */
#include "commands.h"

#include <list>

#include "bl/portal/automatic_registration.h"
#include "bl/portal/facade.h"
#include "bl/portal/messages.h"
#include "bl/portal/single_sign_on.h"
#include "bl/portal/status.h"
#include "bl/portal/tolk.h"
#include "host/console/console.h"
#include "host/framework/call.h"
#include "host/notifications/balloons.h"
#include "host/portal/portal_transport.h"
#include "host/process/require.h"
#include "host/process/words.h"
#include "tuva/guid.h"
#include "tuva/text.h"
#include "winapi/machine/clock.h"
#include "winapi/processes.h"

namespace host::portal {
namespace {

using namespace product_platform;
using tolk::ConnectionStatus;
using tuva::result_t;

// `Calls` gives this name to its threads and waits for them by the same name, so both uses must
// agree.
constexpr char16_t kCallThread[] = u"portal call";

std::string Describe(ConnectionStatus status) {
    constexpr const char* kTexts[] = {"not signed in", "signing in", "signed in, but disconnected",
                                      "connecting",    "connected",  "signing out"};
    // The status is the index, from 0 for "not signed in" to 5 for "signing out". The texts must
    // keep the order of the enum, and a new status needs a text here.
    return kTexts[static_cast<std::size_t>(status)];
}

std::string Describe(PortalStatus status) {
    if (status == PortalStatus::Connected) return "connected";
    return status == PortalStatus::Offered ? "offered" : "not offered";
}

// Some general codes have a special meaning in portal calls, such as `eUnexpected` for a product
// that is already signed in. Use this only for results of such calls.
std::string DescribeFailure(result_t result) {
    switch (result) {
        case PortalServer::eWrongCredentials:
            return "the login or the password is wrong";
        case PortalServer::eInvalidTicket:
            return "the portal doesn't accept these credentials";
        case tolk::eCaptchaRequired:
            return "the portal requires a captcha";
        case tolk::sSecretCodeRequired:
            return "the portal requires a secret code";
        case tuva::eUnexpected:
            return "the product is already signed in";
        case tuva::eNotReady:
            return "another sign-in or sign-out is in progress";
        case tuva::eOperationTimeout:
            return "the portal didn't respond in time";
        default:
            return PlainWords(result);
    }
}

void Show(Console& console, Arguments) {
    tuva::IServiceLocator& product = *console.host.locator;
    const auto tolk = tuva::Get<ITolk>(product);
    ConnectionStatus client{};
    Require(tolk->GetConnectionStatus(client), "the portal client can't be started");
    console.Say("Client:  " + Describe(client) +
                (console.host.Get<PortalClient>().isPaused() ? ", paused" : ""));
    tuva::string16_t login;
    tuva::string8_t userId;
    // Both queries must succeed. An empty login with a known user ID means an anonymous
    // registration, which is shown as "anonymous" and the ID.
    const bool known = Succeeded(tolk->GetAccountLogin(login)) && Succeeded(tolk->GetUserId(userId));
    const std::string name = login.empty() ? "anonymous" : Narrow(login);
    // Tells two reasons for a missing account apart: before or during registration there is
    // "none", while in the other states it is merely unknown.
    const bool unregistered =
        client == ConnectionStatus::Unregistered || client == ConnectionStatus::Registering;
    const std::string other = unregistered ? "none" : "unknown while disconnected";
    console.Say("Account: " + (known ? name + " (" + std::string(userId) + ")" : other));
    PortalStatus status{};
    Require(tuva::Get<ITolkStatus>(product)->GetTolkStatus(status));
    console.Say("Portal:  " + Describe(status));
    tuva::string8_t device;
    // A missing device ID is shown as "unknown" and doesn't fail the command.
    const result_t identified = tuva::Get<tolk::facade::IDeviceHardwareId>(product)->GetHardwareId(device);
    console.Say("Device:  " + (Succeeded(identified) ? std::string(device) : "unknown"));
}

// --- Actions of the portal ----------------------------------------------------------------------------

PortalClient& StartedClient(Console& console) {
    // Asking the product for the status makes it start its client, so the commands below don't act
    // on one that isn't set up. The status itself isn't used.
    ConnectionStatus status{};
    Require(tuva::Get<ITolk>(*console.host.locator)->GetConnectionStatus(status),
            "the portal client can't be started");
    return console.host.Get<PortalClient>();
}

// Receives the error if the command's registration fails.
struct Refusal final : tuva::Implements<ITolkRegistrationEvents> {
    result_t OnRegistered(bool) override { return tuva::sOk; }
    result_t OnRegistrationError(result_t error) override { return result.store(error), tuva::sOk; }
    // Atomic, because the event may arrive on another thread. It stays `sOk` if no error is
    // reported.
    std::atomic<result_t> result = tuva::sOk;
};

void RegisterAnonymously(Console& console, Arguments) {
    PortalClient& client = StartedClient(console);
    auto& events = console.host.Get<Events<ITolkRegistrationEvents>>();
    const auto refusal = tuva::Make<Refusal>();
    // Subscribes before the registration begins, so that an early error isn't missed.
    tuva::Check(events.Subscribe(refusal.get()));
    const result_t begun = client.RegisterAnonymously();
    // Errors arrive as events, so these must be delivered before the subscription ends. `begun` is
    // checked only after that, because a `Require` that throws here would leave the subscription
    // behind.
    client.AwaitEvents();
    tuva::Check(events.Unsubscribe(refusal.get()));

    Require(begun != tuva::eInvalidState, "the product is already registered, or is signing in or out");
    // A failure to begin counts first; otherwise the error from the event decides.
    const result_t result = Failed(begun) ? begun : refusal->result.load();
    Require(Succeeded(result), DescribeFailure(result));
    // Without an error, the registration may still be pending, for example while the portal is
    // offline.
    console.Say(client.isConnected() ? "The product is registered without an account."
                                     : "The product is waiting for the portal.");
}

void Push(Console& console, Arguments arguments) {
    Require(StartedClient(console).isConnected(), "the product isn't connected to the portal");
    PortalServer& server = console.host.Get<PortalServer>();
    const auto addresses = server.Read(&PortalSetup::addresses);
    Require(!addresses.empty(), "the portal has no address to send from");
    tuva::string16_t login;
    // A name that isn't valid UTF-8 ends up like an unknown account: there is no ticket, and the
    // command fails.
    const auto ticket = Succeeded(tuva::text::Utf8ToUtf16(arguments[1], login))
                            ? server.IssueOneTimePassword(login)
                            : std::nullopt;
    Require(ticket.has_value(), "the portal has no account " + arguments[1]);
    const bl::portal::RegisterAccountMessage message{
        .userId = ticket->userId, .oneTimePassword = tuva::string8_t(ticket->secret.view())};
    // Delivers the message as if it came from the portal's first address, with a new GUID for each
    // message.
    console.host.Get<PortalTransport>().Receive(tuva::FormatGuid(tuva::NewGuid()), addresses.front(),
                                                tuva::any_struct_t(message));
    console.Say("The portal has sent the message.");
}

void ChangeReach(Console& console, Arguments arguments) {
    PortalClient& client = StartedClient(console);
    if (arguments[0] == "online") {
        // `SetConnected` reports whether it could change the connection, so a useless `online` or
        // `offline` ends with an error.
        Require(client.SetConnected(true), "the client has no connection to restore");
        return console.Say("The portal is available again.");
    }
    Require(client.SetConnected(false), "the product isn't connected to the portal");
    // The connection is already down when the product hears of the error and of the unavailable
    // portal, so its reaction meets the new state.
    client.RaiseConnectionError(tuva::eNetworkError);
    client.RaiseInfrastructureUnavailable();
    console.Say("The portal is unavailable.");
}

// Prints the options when they arrive, which may be after the command has returned. It therefore
// shares the voice and doesn't keep the console.
class SignOnList final : public tuva::Implements<ISsoOptionsCallback> {
public:
    explicit SignOnList(Console& console) : voice_(console.voice), host_(console.host) {}

    result_t OnSsoOptions(const tuva::vector_t<SsoOption>& options) override {
        if (!host_.isRunning()) return tuva::sOk;  // the list is empty because of the stop
        if (options.empty()) voice_->Show("The portal offers no single sign-on.");
        for (const auto& [id, isAvailable] : options)
            voice_->Show(id + (isAvailable ? "" : " (not available)"));
        return tuva::sOk;
    }

private:
    const std::shared_ptr<Voice> voice_;
    const Host& host_;
};

void ListSignOn(Console& console, Arguments) {
    Require(tuva::Get<ISsoOptionsAvailability>(*console.host.locator)
                ->GetAvailableSsoOptions(tuva::Make<SignOnList>(console).get()));
}

// --- Signing in and out -------------------------------------------------------------------------------

// Each call has its own thread: it may wait for five minutes, while the console moves the clock or stops the
// product.
class Calls {
public:
    explicit Calls(Host& host) : client_(host.Get<PortalClient>()) {
        // The pool is created in advance, so that `JoinDuringStop` has only to add its task.
        tuva::Check(host.pools->CreateThreadPool({}, joiner_));
    }

    // Returns the result, or nothing if the call must wait. Then `later` receives the result.
    std::optional<result_t> Run(std::function<result_t()> call, std::function<void(result_t)> later) {
        // Removes the calls that have finished since the last command. Their results have already
        // been reported.
        calls_.remove_if([this](Running& running) { return Outcome(running).has_value(); });
        // The thread keeps a reference to its entry. A list leaves the other entries in place when
        // one is added or removed, which a vector wouldn't.
        Running& running = calls_.emplace_back();
        Require(running.thread.Start([this, &running, call = std::move(call), later]() mutable {
            // The exchange destroys the call as soon as it has returned, and with it the password
            // and the interface that it holds.
            const result_t result = std::exchange(call, nullptr)();
            std::unique_lock lock(mutex_);
            running.result = result;
            // The result is stored and `awaited` is read under one lock, and `Outcome` does the
            // reverse under the same lock, so exactly one side reports. If the call ends first,
            // `Outcome` returns its result. If `Outcome` comes first, it finds nothing and clears
            // `awaited`, and the thread calls `later`.
            const bool awaited = running.awaited;
            // Unlocks first, so that `later` can take its time without blocking the console.
            lock.unlock();
            if (!awaited) later(result);
        }));
        winapi::SetThreadDescription(running.thread.handle().get(), kCallThread);

        const Deadline deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        // The call finishes or comes to wait here. The events delivered next may let it continue,
        // so it gets a second chance before `Outcome` decides. All three steps precede that
        // decision, because a result that comes later is printed separately.
        Settle(deadline);
        client_.AwaitEvents();
        Settle(deadline);
        return Outcome(running);
    }

    bool Settle(Deadline deadline) {
        return winapi::Machine::Current().clock().AwaitIdle(kCallThread, deadline);
    }

    // The stop wakes the threads, and waits for this task before it counts the module's objects.
    void JoinDuringStop() {
        // Clearing the list destroys the threads, which has to wait for their calls. This happens
        // on the pool's thread, so that the stop can go on and wake them.
        tuva::Check(joiner_->AddTask(tuva::Make<Call>([this] { calls_.clear(); }).get()));
    }

private:
    struct Running {
        std::optional<result_t> result;
        // True while the command may still return the result itself.
        bool awaited = true;
        tuva::windows::Thread thread;
    };

    std::optional<result_t> Outcome(Running& running) {
        std::scoped_lock lock(mutex_);
        // Asking also gives up the wait: from now on the thread reports a missing result through
        // `later`. Call this only when the command is done waiting.
        running.awaited = false;
        return running.result;
    }

    PortalClient& client_;
    std::mutex mutex_;  // guards data that a thread shares with the console
    std::list<Running> calls_;
    tuva::InterfacePtr<tuva::IThreadPool> joiner_;
};

void SignInOrOut(Console& console, Arguments arguments) {
    const bool in = arguments[0] == "login";
    // `logout` has no further arguments, so the login and the password are read only for `login`.
    const std::string login = in ? arguments[1] : "";
    const std::string done = in ? "The product is signed in as " + login + "." : "The product is signed out.";
    const auto describe = [in](result_t failure) {
        // The same general error has a clear cause when signing out, but not when signing in.
        return !in && failure == tuva::eUnspecifiedError ? "the product isn't connected to the portal"
                                                         : DescribeFailure(failure);
    };
    const auto result = console.host.Get<Calls>().Run(
        [in, login, password = tuva::sensitive_string8_t(in ? std::string_view(arguments[2]) : ""),
         portal = tuva::Get<ITolkConnect>(*console.host.locator)] {
            return in ? portal->ConnectToTolk(login, password.view()) : portal->DisconnectFromTolk();
        },
        [done, describe, voice = console.voice, &host = console.host](result_t late) {
            // A call that the stop has interrupted has no result worth printing.
            if (!host.isRunning()) return;
            late == tuva::sOk ? voice->Show(done) : voice->Warn("portal: " + describe(late));
        });
    // No result yet: the callback above prints it when it comes.
    if (!result) return console.Say("The product is waiting for the portal.");
    // Compares with `sOk`, because `sSecretCodeRequired` is no failure code, yet the product isn't
    // signed in.
    Require(*result == tuva::sOk, describe(*result));
    console.Say(done);
}

struct Statuses final : Teller<ITolkConnectionStatusEvent> {
    using Teller::Teller;
    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        return Tell("Portal client: " + Describe(status) + ".");
    }
};

}  // namespace

// A constant at namespace scope is private to its source file by default; `extern` makes the
// commands visible to others.
extern const Command kShow{"portal", "",
                           "Show the portal client, the account, the portal's status, and the device", Show};
extern const Command kSignInOrOut{
    "portal", "login USER PASSWORD | logout", "Sign the product in or out", SignInOrOut,
    "Signing in accepts the portal's agreements, and signing out revokes them.\n"
    "The accounts are in portal.json in the product's data folder. Without this file, the only account is\n"
    "ann with the password open-sesame."};
extern const Command kRegisterAnonymously{"portal", "anonymous",
                                          "Register the product without an account, as the portal would",
                                          RegisterAnonymously};
extern const Command kPush{"portal", "push USER",
                           "Tell the product to switch to an account, as the portal would", Push,
                           "Only a product that is registered without an account does so."};
extern const Command kReach{"portal", "offline|online", "Make the portal unavailable or available",
                            ChangeReach};
extern const Command kListSignOn{"portal", "sso", "List the portal's single sign-on options", ListSignOn,
                                 "The product keeps the list for one day."};

void DescribeBalloons(Console& console) {
    // These texts appear in parentheses when a balloon pops up, such as "(signed in as ann)". The
    // failure balloon uses the same words as the commands.
    Balloons& balloons = console.Get<Balloons>();
    balloons.Describe<TolkAutoRegistered>(
        [](const TolkAutoRegistered& record) { return "signed in as " + Narrow(record.login); });
    balloons.Describe<ConnectedByXmpp>(
        [](const ConnectedByXmpp& record) { return "switched to the account " + Narrow(record.accountId); });
    balloons.Describe<TolkConnectionFailure>(
        [](const TolkConnectionFailure& record) { return DescribeFailure(record.error); });
}

void TellOfPortal(Console& console) {
    console.Listen<Statuses>();
    // The callback stays with the client, so it holds the voice and not the console.
    console.host.Get<PortalClient>().OnPause([voice = console.voice](bool paused) {
        voice->Tell(paused ? "Portal client: paused." : "Portal client: resumed.");
    });
}

bool SettleCalls(Host& host, Deadline deadline) {
    // Waits on the same `Calls` object that `SignInOrOut` uses, so calls left over from earlier
    // commands are included.
    return host.Get<Calls>().Settle(deadline);
}

void EndCalls(Host& host) {
    host.Get<Calls>().JoinDuringStop();
}

}  // namespace host::portal
