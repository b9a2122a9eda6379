// Calls change the status immediately. Events and later statuses go through one queue. So when a sink is
// notified of a status, it is still the current one, unless another call has followed.
#include "host/portal/portal_client.h"

#include "host/framework/call.h"
#include "host/framework/store.h"
#include "host/portal/portal_operation.h"
#include "host/process/host.h"
#include "host/process/require.h"
#include "tuva/guid.h"
#include "tuva/host/json.h"
#include "winapi/time.h"

namespace host {

using tolk::facade::DovFacadeParameters;
using tuva::result_t;
using enum tolk::ConnectionStatus;

PortalClient::PortalClient(Host& host)
    : host_(host),
      server_(host.Get<PortalServer>()),
      sources_(std::apply([&]<class... S>(S*...) { return Sources(&host.Serve<S>()...); }, Sources())),
      alarm_(tuva::Make<Call>([this] {
          std::scoped_lock lock(mutex_);
          if (delayed_) Post(std::exchange(delayed_, nullptr));
      })),
      answerAlarm_(tuva::Make<Call>([this] {
          std::scoped_lock lock(mutex_);
          PostDueAnswers();
      })) {
    tuva::Check(host.pools->CreateThreadPool({.maximumThreads = 1}, thread_));
}

PortalClient::~PortalClient() {
    {
        std::scoped_lock lock(mutex_);
        paused_ = true;
    }
    AwaitEvents();
    std::ignore = host_.timer->CancelAndWait(alarm_.get());
    {
        std::scoped_lock lock(mutex_);
        answers_.clear();  // otherwise, their alarm would set itself again
    }
    std::ignore = host_.timer->CancelAndWait(answerAlarm_.get());
}

void PortalClient::Open() {
    if (parameters()) return;
    const auto parameters = Cast<DovFacadeParameters>(host_.services->GetStartSettings(tolk::kClientService));
    if (parameters.storagePath.empty())
        throw tuva::CheckResultFailedException(tuva::eNotInitialized) << "The portal client got no settings";

    std::scoped_lock lock(mutex_);
    if (parameters_) return;
    tuva::Check(LoadStore(parameters.storagePath, [&](std::string_view content) {
        PortalRegistration stored;
        DeserializeJson(*host_.locator, content, stored);
        tuva::GuidFromString(stored.userId);  // throws if invalid
        tuva::Check(stored.anonymous || !stored.login.empty());
        registration_ = std::move(stored);
        status_ = Connected;
        return true;
    }));
    parameters_ = parameters;
}

template <class Action>
result_t PortalClient::Locked(Action action) {
    std::scoped_lock lock(mutex_);
    return parameters_ ? tuva::Guarded(tuva::ModuleTracer(), action) : tuva::eNotInitialized;
}

// --- The queue ----------------------------------------------------------------------------------------

void PortalClient::Post(Step call) {
    queue_.push_back(std::move(call));
    WakeThread();
}

void PortalClient::WakeThread() {
    if (!paused_) tuva::Check(thread_->AddTask(tuva::Make<Call>([this] { Deliver(); }).get()));
}

void PortalClient::Deliver() {
    for (std::unique_lock lock(mutex_); !paused_ && !queue_.empty(); lock.lock()) {
        const Step call = std::move(queue_.front());
        queue_.pop_front();
        lock.unlock();
        std::ignore = tuva::Guarded(tuva::ModuleTracer(), call);
    }
}

void PortalClient::AwaitEvents() {
    std::ignore = thread_->WaitForAllTasks();
}

template <class E, class... Parameters, class... Arguments>
void PortalClient::Tell(result_t (E::*event)(Parameters...), Arguments... arguments) {
    Post([this, event, arguments...] { std::get<Events<E>*>(sources_)->Fire(event, arguments...); });
}

void PortalClient::Enter(tolk::ConnectionStatus status) {
    status_ = status;
    ++changes_;
    if (std::exchange(delayed_, nullptr)) std::ignore = host_.timer->Cancel(alarm_.get());
    Tell(&ITolkConnectionStatusEvent::OnConnectionStatusChanged, status);
}

void PortalClient::After(std::uint32_t milliseconds, Step step) {
    Step call = [this, changes = changes_, step = std::move(step)] {
        std::scoped_lock lock(mutex_);
        if (changes == changes_) step();
    };
    if (milliseconds == 0) return Post(std::move(call));
    delayed_ = std::move(call);
    tuva::Check(host_.timer->Set(alarm_.get(), milliseconds));
}

void PortalClient::Soon(Step step) {
    std::scoped_lock lock(mutex_);
    Post(std::move(step));
}

void PortalClient::Later(Step step) {
    std::scoped_lock lock(mutex_);
    answers_.emplace(winapi::GetTickCount64() + server_.Read(&PortalSetup::answerMs), std::move(step));
    PostDueAnswers();
}

void PortalClient::PostDueAnswers() {
    const std::uint64_t now = winapi::GetTickCount64();
    while (!answers_.empty() && answers_.begin()->first <= now)
        Post(std::move(answers_.extract(answers_.begin()).mapped()));
    if (answers_.empty()) return;
    tuva::Check(
        host_.timer->Set(answerAlarm_.get(), static_cast<std::uint32_t>(answers_.begin()->first - now)));
}

tuva::InterfacePtr<tolk::IOperationController> PortalClient::Operate(Step callBack) {
    const auto operation = tuva::Make<PortalOperation>(std::move(callBack));
    Later([operation] { operation->Finish(); });
    return operation;
}

result_t PortalClient::SetPaused(bool paused) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(mutex_);
        if (std::exchange(paused_, paused) == paused) return;
        if (pauseObserver_) pauseObserver_(paused);
        WakeThread();
    });
}

// --- The account --------------------------------------------------------------------------------------

result_t PortalClient::GetConnectionStatus(tolk::ConnectionStatus& status) {
    return Locked([&] { status = status_; });
}

result_t PortalClient::GetSettings(tolk::facade::FacadeSettings& settings) {
    return Locked([&] { settings = *parameters_; });
}

template <class Read>
result_t PortalClient::ReadAccount(Read read) {
    return Locked([&] { return status_ == Connected ? read(), tuva::sOk : tuva::eNotReady; });
}

result_t PortalClient::RefreshAccountInfo(std::uint32_t& first, std::uint32_t& second) {
    return ReadAccount([&] { first = second = 0; });  // simulated accounts never change
}

result_t PortalClient::GetAccountLogin(tuva::string16_t& login) {
    return ReadAccount([&] { login = registration_.login; });
}

result_t PortalClient::GetUserId(tuva::string8_t& guid) {
    return ReadAccount([&] { guid = registration_.userId; });
}

result_t PortalClient::GetAnonymousState(tolk::AnonymousState& state) {
    using enum tolk::AnonymousState;
    return ReadAccount([&] { state = registration_.anonymous ? Anonymous : NamedAccount; });
}

// --- Registering and unregistering --------------------------------------------------------------------

result_t PortalClient::Start() {
    return Locked([&] { StartOnce(); });
}

void PortalClient::StartOnce() {
    if (!std::exchange(started_, true) && status_ == Connected) Enter(Connected);
}

// Both functions ignore the login, which may be empty or outdated.
result_t PortalClient::RegisterByToken(std::u16string_view, std::string_view token) {
    return Locked(
        [&] { return BeginRegistration({PortalTicket::Kind::Token, {}, tuva::sensitive_string8_t(token)}); });
}

result_t PortalClient::RegisterByOneTimePassword(std::u16string_view, std::string_view userId,
                                                 std::string_view oneTimePassword) {
    return Locked([&] {
        return BeginRegistration({PortalTicket::Kind::OneTimePassword, tuva::string8_t(userId),
                                  tuva::sensitive_string8_t(oneTimePassword)});
    });
}

result_t PortalClient::RegisterAnonymously() {
    return Locked([&] { return BeginRegistration({PortalTicket::Kind::Anonymous}); });
}

result_t PortalClient::BeginRegistration(PortalTicket ticket) {
    StartOnce();
    if (status_ != Unregistered) return tuva::eInvalidState;
    Enter(Registering);
    Post([this] { TakeDevice(); });
    After(server_.Read(&PortalSetup::registerMs),
          [this, ticket = std::move(ticket)] { EndRegistration(ticket); });
    return tuva::sOk;
}

// If this fails, the registration still continues.
void PortalClient::TakeDevice() {
    tolk::facade::DeviceInfo device;
    tuva::Check(tuva::Get<tolk::facade::IDeviceInfoProvider>(*host_.locator)->GetDeviceInfo(device));
    std::scoped_lock lock(mutex_);
    device_ = std::move(device);
}

void PortalClient::EndRegistration(const PortalTicket& ticket) {
    const tuva::string16_t lastOwner = registration_.ownerId;
    const result_t result = server_.Redeem(ticket, [this](const auto& granted) { return Keep(granted); });
    if (Failed(result)) {
        Tell(&ITolkRegistrationEvents::OnRegistrationError, result);
        return Enter(Unregistered);
    }
    Enter(Connecting);
    After(0, [this, lastOwner] {
        Enter(Connected);
        Tell(&ITolkRegistrationEvents::OnRegistered, !registration_.anonymous);
        if (registration_.ownerId != lastOwner)
            Tell(&ITolkOwnerIdChangedEvent::OnOwnerIdChanged, registration_.ownerId);
    });
}

result_t PortalClient::Keep(const PortalRegistration& registration) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const tuva::anydescrptr_t record{&registration, &tuva::DescriptorOf<PortalRegistration>()};
        tuva::Check(SaveStore(parameters_->storagePath, WriteObjectAsJson(*host_.locator, record)));
        registration_ = registration;
    });
}

result_t PortalClient::CancelRegistration() {
    return Locked([&] {
        if (status_ == Registering) Enter(Unregistered);
    });
}

result_t PortalClient::Unregister() {
    return Locked([&] { return Leave(); });
}

result_t PortalClient::Leave() {
    StartOnce();
    if (status_ != Registered && status_ != Connecting && status_ != Connected) return tuva::eInvalidState;
    if (const result_t deleted = DeleteStore(parameters_->storagePath); Failed(deleted)) return deleted;
    Enter(Unregistering);
    After(server_.Read(&PortalSetup::unregisterMs), [this] { Enter(Unregistered); });
    return tuva::sOk;
}

// --- From an anonymous registration to an account -----------------------------------------------------

result_t PortalClient::CheckAnonymous() const {
    if (status_ != Connected) return tuva::eNotReady;
    return registration_.anonymous ? tuva::sOk : PortalServer::eUnknownId;
}

PortalMoveResult PortalClient::LeaveAnonymousRegistration(std::string_view userId,
                                                          const tuva::sensitive_string8_t& token) {
    std::scoped_lock lock(mutex_);
    if (const result_t result = CheckAnonymous(); Failed(result)) return {result};
    if (userId != registration_.userId) return {PortalServer::eUnknownId};
    if (!server_.IsGood({PortalTicket::Kind::Token, {}, token})) return {PortalServer::eInvalidTicket};
    const PortalMoveResult planned = server_.TakeMoveResult();
    return Failed(planned.result) ? planned : PortalMoveResult{Leave()};
}

PortalMoveResult PortalClient::NameAnonymousRegistration(std::string_view anonymousId) {
    std::scoped_lock lock(mutex_);
    if (const result_t result = CheckAnonymous(); Failed(result)) return {result};
    const std::optional<PortalRegistration> named = server_.FindClaim(anonymousId);
    if (!named) return {PortalServer::eUnknownId};
    if (const PortalMoveResult planned = server_.TakeMoveResult(); Failed(planned.result)) return planned;
    if (const result_t kept = Keep(*named); Failed(kept)) return {kept};
    Tell(&ITolkOwnerIdChangedEvent::OnOwnerIdChanged, named->ownerId);
    return {};
}

// --- Controls and state -------------------------------------------------------------------------------

bool PortalClient::SetConnected(bool connected) {
    std::scoped_lock lock(mutex_);
    if (status_ != (connected ? Registered : Connected)) return false;
    Enter(connected ? Connected : Registered);
    return true;
}

void PortalClient::RaiseConnectionError(result_t error) {
    std::scoped_lock lock(mutex_);
    Tell(&ITolkConnectionErrorEvent::OnConnectionError, error);
}

void PortalClient::RaiseInfrastructureUnavailable() {
    std::scoped_lock lock(mutex_);
    Tell(&ITolkInfrastructureUnavailableEvent::OnTolkInfrastructureUnavailable);
}

std::optional<DovFacadeParameters> PortalClient::parameters() const {
    std::scoped_lock lock(mutex_);
    return parameters_;
}

std::optional<tolk::facade::DeviceInfo> PortalClient::device() const {
    std::scoped_lock lock(mutex_);
    return device_;
}

bool PortalClient::isConnected() const {
    std::scoped_lock lock(mutex_);
    return status_ == Connected;
}

bool PortalClient::isPaused() const {
    std::scoped_lock lock(mutex_);
    return paused_;
}

void PortalClient::OnPause(std::function<void(bool)> observer) {
    std::scoped_lock lock(mutex_);
    pauseObserver_ = std::move(observer);
}

}  // namespace host
