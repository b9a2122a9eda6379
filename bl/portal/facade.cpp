// Moves an anonymous registration to a customer's account: by token, by anonymous ID, or at the portal's
// request.
//
// A move consists of steps, which can run in parallel on threads of callers, the pipeline, and the portal.
// They release the lock while they call the portal or subscribers. The first step that knows the outcome
// stores it. Then no new step begins, and the last one to finish reports the outcome, once and after
// everything else.
#include "bl/portal/facade.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"
#include "bl/portal/messages.h"
#include "bl/portal/tolk.h"
#include "bl/portal/xmpp.h"
#include "tuva/host/portal_performers.h"
#include "tuva/windows/environment.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using namespace tolk;
using tuva::InterfacePtr;
using tuva::result_t;

using Subscribers = tuva::EventSource<ITolkFacadeEventsSubscription>;

enum class FacadeStatus : std::uint32_t {
    Idle = 0,
    LeavingForToken = 2,
    ByAnonymousId = 3,
    RegisteringByToken = 4,
    LeavingForPassword = 5,
    RegisteringByPassword = 6,
};
using enum FacadeStatus;

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, FacadeStatus status) {
    return out << static_cast<std::uint32_t>(status);
}

struct Outcome {
    enum Kind { Success, Failure, Stop } kind;
    result_t result = tuva::sOk;
    tuva::string16_t ownerId = {};
};

struct Move {
    FacadeStatus status = Idle;
    std::uint64_t number = 0;
    InterfacePtr<IDeanonymizationResultCallback> tokenCaller = {};
    InterfacePtr<IAnonymousIdDeanonymizationCallback> anonymousIdCaller = {};
    InterfacePtr<IDeanonymizationPerformer> performer = {};
    InterfacePtr<IOperationController> controller = {};  // of the performer; may be null
    tuva::string8_t rememberedId = {}, pushUserId = {};
    tuva::sensitive_string8_t token = {}, pushPassword = {};
    bool started = false;     // subscribers were notified
    bool skipsReset = false;  // the unacceptor will skip a reset
    int steps = 0;            // currently running
    std::optional<Outcome> outcome = {};
};

void CheckIsOk(result_t result, std::source_location where = std::source_location::current()) {
    tuva::Check(result, where);
    tuva::Check(result == tuva::sOk, where);
}

class TolkFacadeLogic final
    : public Logic<TolkFacadeLogic, ManagedByHost, WithPipeline,
                   Requires<IBalloonQueue, IXmppClient, IMyNorvaneAgreementUnacceptor>,
                   Uses<ITolkClient, IDeanonymizationPerformerFactory, IAnonymousIdPerformerFactory>,
                   Serves<IDeanonymizationPerformerCallback>, Publishes<ITolkFacade, Subscribers>,
                   Listens<ITolkConnectionStatusEvent, ITolkRegistrationEvents, ITolkConnectionErrorEvent,
                           ITolkOwnerIdChangedEvent, IXmppMessageHandler>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x2CD5E449};
    static constexpr char kName[] = "TolkFacadeLogic";

    explicit TolkFacadeLogic(Context context) : Logic(std::move(context)) {
        tuva::Check(Logic::Subscribe<ITolkConnectionStatusEvent>());
        tuva::Check(Logic::Subscribe<ITolkRegistrationEvents>());
        tuva::Check(Logic::Subscribe<ITolkConnectionErrorEvent>());
        tuva::Check(Logic::Subscribe<ITolkOwnerIdChangedEvent>());

        constexpr tuva::SerId kType = RegisterAccountMessage::kSerId;
        const InterfacePtr messages(&Get<IXmppClient>());
        tuva::Check(AddSubscription(
            messages->RegisterMessageHandler(kType, SinkOf<IXmppMessageHandler>()),
            [messages] { return messages->UnregisterMessageHandler(kType); }, IXmppMessageHandler::kIid,
            IXmppClient::kIid));
    }

    // --- Requests for a move

    result_t ProcessDeanonymization(std::string_view token,
                                    IDeanonymizationResultCallback* callback) override {
        TUVA_TRACE(tracer(), 700) << "ProcessDeanonymization";
        return Guarded([&] {
            Lock lock(generalLock_);
            if (move_.status != Idle || IsStopping()) return tuva::eNotReady;
            Begin({.status = LeavingForToken,
                   .tokenCaller = InterfacePtr(callback),
                   .token = tuva::sensitive_string8_t(token)});
            return Step(lock, [&] {
                const auto performer = CreatePerformer(lock);
                tuva::string8_t userId;
                CheckIsOk(Client().GetUserId(userId));
                StartPerformer(performer, userId);
            });
        });
    }

    result_t ProcessDeanonymizationByAnonymousId(std::string_view anonymousId,
                                                 IAnonymousIdDeanonymizationCallback* callback) override {
        TUVA_TRACE(tracer(), 700) << "ProcessDeanonymizationByAnonymousId";
        return Guarded([&] {
            Lock lock(generalLock_);
            if (move_.status != Idle || IsStopping()) return tuva::eNotReady;
            Begin({.status = ByAnonymousId, .anonymousIdCaller = InterfacePtr(callback)});
            return Step(lock, [&] { StartPerformer(CreatePerformer(lock), anonymousId); });
        });
    }

    result_t OnXmppMessage(const tuva::any_struct_t& message, IXmppResponder*) override {
        return Guarded([&] {
            Lock lock(generalLock_);
            if (!TakesPush()) return tuva::eNotReady;
            const FacadeStatus status = move_.status;
            const std::uint64_t number = move_.number;
            lock.unlock();
            const auto& push = tuva::Cast<RegisterAccountMessage>(message);

            result_t answer = tuva::sOk;
            bool wanted = false;
            const result_t thrown = Guarded([&] { answer = IsPushWanted(status, wanted); });
            lock.lock();
            if (Failed(thrown) && IsRunning() && move_.number == number)
                std::ignore = Step(lock, [&] { Fail(thrown); });
            if (!wanted) return Failed(thrown) ? thrown : answer;

            if (!TakesPush() || IsStopping()) return tuva::eNotReady;
            if (move_.status == Idle) Begin({.status = LeavingForPassword});
            return Step(lock, [&] {
                move_.pushUserId = push.userId;
                move_.pushPassword = tuva::sensitive_string8_t(push.oneTimePassword);
                TUVA_TRACE(tracer(), 700) << "Xmpp message received, userId: " << push.userId;
                lock.unlock();
                if (AnnounceStart()) CheckIsOk(Client().Unregister());
            });
        });
    }

    // --- Events of the performer

    result_t OnCompleted() override {
        return AfterPerformer([this](Lock&) {
            TUVA_TRACE(tracer(), 700) << "Deanonymization completed, facadeStatus is " << move_.status;
            if (move_.status == ByAnonymousId) Decide({Outcome::Success});
        });
    }

    result_t OnFailed(result_t result, std::optional<bool> mayRetry) override {
        return AfterPerformer([this, result, mayRetry](Lock& lock) {
            TUVA_TRACE(tracer(), 700) << "Deanonymization fail with result " << result;
            if (result == eMustUnregister) {
                // Only a token allows registering again.
                const bool goesOn = move_.status == LeavingForToken;
                lock.unlock();
                tuva::Check(Client().Unregister());
                if (!goesOn) Fail(result);
            } else if (mayRetry.value_or(false)) {
                Retry(lock, result);
            } else {
                TUVA_TRACE(tracer(), 700) << "Deanonymization can't be repeated";
                Fail(result);
            }
        });
    }

    // --- Events of the portal's client

    result_t OnConnectionStatusChanged(ConnectionStatus status) override {
        Lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << "connection connectionStatus changed to " << status << ", facadeStatus "
                                  << move_.status;
        if (!IsRunning() || IsStopping()) return tuva::sOk;
        return Step(lock, [&] {
            if (status == ConnectionStatus::Connected) OnConnected(lock);
            if (status == ConnectionStatus::Unregistered) OnUnregistered(lock);
        });
    }

    result_t OnOwnerIdChanged(std::u16string_view ownerId) override {
        Lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << "TolkOwnerIdChanged: " << ownerId << ", facadeStatus " << move_.status;
        if (IsRunning() && IsRegistering())
            return Step(lock, [&] { Decide({Outcome::Success, tuva::sOk, tuva::string16_t(ownerId)}); });
        TUVA_TRACE(tracer(), 500) << "TolkOwnerIdChanged unexpected, ignoring";
        return tuva::sOk;
    }

    result_t OnRegistered(bool) override { return tuva::sOk; }
    result_t OnRegistrationError(result_t error) override { return OnError("Registration error: ", error); }
    result_t OnConnectionError(result_t error) override { return OnError("Connection error: ", error); }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "Release callbacks if need";
        std::ignore = pipeline().CancelQueuedTasks();
        std::ignore = pipeline().Shutdown();
        Lock lock(generalLock_);
        return IsRunning() ? Step(lock, [&] { Decide({Outcome::Stop}); }) : tuva::sOk;
    }

private:
    using Lock = std::unique_lock<decltype(generalLock_)>;

    ITolkClient& Client() { return Get<ITolkClient>(); }

    // --- Steps. Functions with a `lock` parameter are called with the lock held, and may release it.

    bool IsRunning() const { return move_.status != Idle && !move_.outcome; }
    bool IsRegistering() const {
        return move_.status == RegisteringByToken || move_.status == RegisteringByPassword;
    }
    bool TakesPush() const {
        return move_.status == Idle || (IsRunning() && move_.status == LeavingForToken);
    }

    void Begin(Move move) {
        move_ = std::move(move);
        move_.number = ++moves_;
    }

    // Runs a step of the current move. If the action throws, the move fails with the returned error.
    template <class Action>
    result_t Step(Lock& lock, Action action) {
        ++move_.steps;
        const result_t thrown = Guarded(action);
        if (!lock) lock.lock();
        if (Failed(thrown)) Fail(thrown);
        if (--move_.steps == 0 && move_.outcome) Finish(lock);
        return thrown;
    }

    // Called only by steps:
    void Decide(Outcome outcome) {
        std::scoped_lock lock(generalLock_);
        if (!move_.outcome) move_.outcome = std::move(outcome);
    }
    void Fail(result_t result) { Decide({Outcome::Failure, result}); }

    // Runs the action in the pipeline, unless its move has ended by then.
    result_t AfterPerformer(std::function<void(Lock&)> action) {
        return Guarded([&] {
            std::scoped_lock pushing(generalLock_);
            return PushSequentialTask([this, number = move_.number, action] {
                Lock lock(generalLock_);
                if (!IsRunning() || move_.number != number) return;
                std::ignore = Step(lock, [&] {
                    move_.controller.reset();
                    action(lock);
                });
            });
        });
    }

    // --- Starting

    bool IsGdpr() const {
        const bool gdpr = tuva::GetEnvironmentString(context().environment.get(), "%UseGDPR%") == "1";
        TUVA_TRACE(tracer(), 700) << "Is gdpr:" << gdpr;
        return gdpr;
    }

    // Returns false if the outcome is already decided.
    bool AnnounceStart() {
        Lock lock(generalLock_);
        if (!IsRunning()) return false;
        move_.started = true;
        lock.unlock();
        Subscribers::Fire(&ITolkFacadeEvents::OnOperationStarted);
        auto* const unacceptor = IsGdpr() ? &Get<IMyNorvaneAgreementUnacceptor>() : nullptr;
        lock.lock();  // `skipsReset` and the unacceptor change together
        if (unacceptor) {
            std::ignore = unacceptor->SkipNextReset();
            move_.skipsReset = true;
        }
        return IsRunning();
    }

    InterfacePtr<IDeanonymizationPerformer> CreatePerformer(Lock& lock) {
        const bool byToken = move_.status == LeavingForToken;
        const tuva::sensitive_string8_t token = move_.token;
        lock.unlock();
        InterfacePtr<IDeanonymizationPerformer> performer;
        tuva::Check(byToken ? Get<IDeanonymizationPerformerFactory>().CreatePerformer(&Client(), token.view(),
                                                                                      performer)
                            : Get<IAnonymousIdPerformerFactory>().CreatePerformer(&Client(), performer));
        tuva::Check(performer != nullptr);
        return performer;
    }

    void StartPerformer(const InterfacePtr<IDeanonymizationPerformer>& performer, std::string_view id) {
        Lock lock(generalLock_);
        move_.performer = performer;
        move_.rememberedId = id;
        lock.unlock();
        if (!AnnounceStart()) return;
        InterfacePtr<IOperationController> controller;
        if (const result_t result = performer->Start(id, this, controller); Failed(result)) {
            TUVA_TRACE(tracer(), 300) << "Can't create performer: " << result;
            return Fail(result);
        }
        lock.lock();
        if (move_.performer == performer)
            move_.controller = std::move(controller);  // otherwise, a retry was faster
    }

    void Retry(Lock& lock, result_t failure) {
        const tuva::string8_t id = move_.rememberedId;
        if (id.empty()) {
            TUVA_TRACE(tracer(), 300) << "Unable to retry deanonimization because remembered userId is empty";
            return Fail(failure);
        }
        if (IsStopping()) return;
        if (move_.status == LeavingForToken && move_.token.empty()) {
            TUVA_TRACE(tracer(), 300)
                << "Unable to repeat deanonimization because deanonimized token is empty";
            return Fail(failure);
        }
        if (move_.status != LeavingForToken && move_.status != ByAnonymousId) return Fail(failure);
        const auto performer = CreatePerformer(lock);
        TUVA_TRACE(tracer(), 700) << "Retrying deanonimization";
        StartPerformer(performer, id);
    }

    // Returns the answer to the portal if `wanted` is false.
    result_t IsPushWanted(FacadeStatus facadeStatus, bool& wanted) {
        ConnectionStatus status{};
        if (const result_t result = TUVA_TRY(tracer(), Client().GetConnectionStatus(status)); Failed(result))
            return result;
        TUVA_TRACE(tracer(), 700) << "Connection status on xmpp message: " << status
                                  << ", facade status: " << facadeStatus;
        if (status == ConnectionStatus::Connected) {
            AnonymousState state{};
            tuva::Check(Client().GetAnonymousState(state));
            TUVA_TRACE(tracer(), 700)
                << "Anonymous state on xmpp message: " << static_cast<std::uint32_t>(state);
            if (state == AnonymousState::NamedAccount) return tuva::sOk;
            if (state != AnonymousState::Anonymous) {
                TUVA_TRACE(tracer(), 300) << "Unexpected anonymous state";
            }
        } else if (status == ConnectionStatus::Unregistered) {
            TUVA_TRACE(tracer(), 300) << "Unexpected connection status - Unregistered";
        } else {
            return tuva::eNotReady;
        }
        wanted = true;
        return tuva::sOk;
    }

    // --- Continuing

    void OnConnected(Lock& lock) {
        const bool registering = IsRegistering();
        lock.unlock();
        AnonymousState state{};
        tuva::Check(Client().GetAnonymousState(state));
        std::uint32_t first = 0, second = 0;
        if (registering) tuva::Check(Client().RefreshAccountInfo(first, second));
    }

    // Changes the status before each call to the client, because the answer may arrive before the call
    // returns.
    void OnUnregistered(Lock& lock) {
        if (IsRegistering()) return FailIfCancelled(lock);
        move_.skipsReset = false;  // the skip is used up
        if (move_.status == LeavingForToken) {
            move_.status = RegisteringByToken;
            const tuva::sensitive_string8_t token = move_.token;
            lock.unlock();
            tuva::Check(Client().RegisterByToken({}, token.view()));
        } else if (move_.status == LeavingForPassword) {
            move_.status = RegisteringByPassword;
            const tuva::string8_t userId = move_.pushUserId;
            const tuva::sensitive_string8_t password = move_.pushPassword;
            lock.unlock();
            TUVA_TRACE(tracer(), 700)
                << "Unregistered before registering by xmpp message, userId: " << userId;
            tuva::Check(Client().RegisterByOneTimePassword({}, userId, password.view()));
        }
    }

    // If another component cancels the registration, there is no error event.
    void FailIfCancelled(Lock& lock) {
        lock.unlock();
        ConnectionStatus now{};
        if (Succeeded(Client().GetConnectionStatus(now)) && now == ConnectionStatus::Unregistered)
            Fail(tuva::eOperationCancelled);
    }

    result_t OnError(const char* kind, result_t error) {
        Lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << kind << error << ", facadeStatus " << move_.status;
        if (!IsRunning()) return tuva::sOk;
        TUVA_TRACE(tracer(), 700) << "Tolk error " << error << ", facadeStatus " << move_.status;
        return Step(lock, [&] { Fail(error); });
    }

    // --- Ending. No new move can start until everyone is notified.

    void Finish(Lock& lock) {
        const Move move = move_;  // releases the callbacks outside the lock
        const Outcome& outcome = *move.outcome;
        lock.unlock();
        // A running performer could still complete the move.
        if (move.controller) {
            TUVA_TRACE(tracer(), 700) << "Cancel controller call";
            std::ignore = move.controller->Cancel();
        }
        if (outcome.kind == Outcome::Success) std::ignore = Guarded([&] { TellSuccess(move); });
        if (outcome.kind == Outcome::Failure) {
            std::ignore = Guarded([&] { TellFailure(move); });
            std::ignore = Guarded([&] { CancelHalfDoneRegistration(); });
        }
        if (outcome.kind != Outcome::Stop && move.started)
            Subscribers::Fire(&ITolkFacadeEvents::OnOperationFinished, outcome.result);

        std::scoped_lock resetting(generalLock_);  // so that the next move's skip isn't canceled
        TUVA_TRACE(tracer(), 800) << "Resetting facade state";
        if (move.skipsReset) std::ignore = Get<IMyNorvaneAgreementUnacceptor>().CancelSkipNextReset();
        move_ = {};
    }

    void TellSuccess(const Move& move) {
        const auto trace = [&](const char* text, result_t result) {
            if (Failed(result)) {
                TUVA_TRACE(tracer(), 300) << text << result;
            }
        };
        if (move.status == RegisteringByPassword) NotifyAboutConnectionByXmpp(move.outcome->ownerId);
        if (move.tokenCaller)
            trace("Login to another account failed: ", move.tokenCaller->OnSucceeded(move.outcome->ownerId));
        if (move.anonymousIdCaller)
            trace("DeanonymizationSuccess result = ", move.anonymousIdCaller->OnSucceeded());
    }

    void TellFailure(const Move& move) const {
        const result_t result = move.outcome->result;
        if (move.tokenCaller) std::ignore = TUVA_TRY(tracer(), move.tokenCaller->OnFailed(result));
        if (move.anonymousIdCaller)
            std::ignore = TUVA_TRY(tracer(), move.anonymousIdCaller->OnFailed(result));
    }

    void CancelHalfDoneRegistration() {
        ConnectionStatus status{};
        if (Succeeded(Client().GetConnectionStatus(status)) && status != ConnectionStatus::Unregistered &&
            status != ConnectionStatus::Connected)
            std::ignore = Client().CancelRegistration();
    }

    void NotifyAboutConnectionByXmpp(const tuva::string16_t& accountId) {
        TUVA_TRACE(tracer(), 700) << "NotifyAboutConnectionByXmpp accountId '" << accountId << "'";
        const Balloon balloon{.notificationId = ConnectedByXmpp::kNotificationId,
                              .params = tuva::any_struct_t(ConnectedByXmpp{accountId}),
                              .toast = {.tag = "FacadeLogic.ConnectByXmpp"}};
        tuva::Check(Get<IBalloonQueue>().PushBalloon(balloon, nullptr));
    }

    // Guarded by `generalLock_`:
    Move move_;
    std::uint64_t moves_ = 0;
};

}  // namespace

extern const LogicRegistryRecord kTolkFacade = LogicRegistryRecord::Of<TolkFacadeLogic>();

}  // namespace bl::portal
