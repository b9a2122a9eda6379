// A simulated client of the customer portal. It registers the product at the PortalServer, and keeps the
// registration in a file.
#pragma once

#include <deque>
#include <map>

#include "bl/portal/client_settings.h"
#include "bl/portal/identity.h"
#include "host/framework/events.h"
#include "host/portal/portal_server.h"
#include "tuva/host/portal_rest.h"
#include "tuva/host/threads.h"

namespace host {

class PortalClient final
    : public tuva::Implements<tolk::ITolkClient, tolk::IClientSettings, ITolkClientInfoProvider, ITolkControl,
                              tolk::IRestClientFactory> {
public:
    using Step = std::function<void()>;

    explicit PortalClient(Host& host);
    ~PortalClient() override;

    // Takes its settings and reads the registration, unless it has. Throws when either can't be had.
    void Open();

    tuva::result_t GetConnectionStatus(tolk::ConnectionStatus& status) override;
    tuva::result_t RefreshAccountInfo(std::uint32_t& first, std::uint32_t& second) override;
    tuva::result_t GetAccountLogin(tuva::string16_t& login) override;
    tuva::result_t GetUserId(tuva::string8_t& guid) override;
    tuva::result_t Reserved1() override { return tuva::eNotImplemented; }
    tuva::result_t Reserved2() override { return tuva::eNotImplemented; }
    tuva::result_t GetAnonymousState(tolk::AnonymousState& state) override;
    tuva::result_t RegisterByToken(std::u16string_view login, std::string_view token) override;
    tuva::result_t RegisterByOneTimePassword(std::u16string_view login, std::string_view userId,
                                             std::string_view oneTimePassword) override;
    tuva::result_t Unregister() override;
    tuva::result_t CancelRegistration() override;
    tuva::result_t Start() override;

    tuva::result_t GetSettings(tolk::facade::FacadeSettings& settings) override;

    tuva::result_t CreateRestClient(tuva::InterfacePtr<tolk::IRestClientAsync>& client) override;

    tuva::result_t Resume() override { return SetPaused(false); }
    tuva::result_t Pause() override { return SetPaused(true); }

    // --- For its other services. Steps run on its thread, in order with its events.
    void Soon(Step step);
    void Later(Step step);                                                  // when the portal's answer is due
    tuva::InterfacePtr<tolk::IOperationController> Operate(Step callBack);  // later, unless it is cancelled
    PortalMoveResult LeaveAnonymousRegistration(std::string_view userId,
                                                const tuva::sensitive_string8_t& token);
    PortalMoveResult NameAnonymousRegistration(std::string_view anonymousId);

    // --- What a test or a user makes happen
    tuva::result_t RegisterAnonymously();  // only begins
    bool SetConnected(bool connected);     // false unless that is a change between Connected and Registered
    void RaiseConnectionError(tuva::result_t error);
    void RaiseInfrastructureUnavailable();

    // --- What they see
    std::optional<tolk::facade::DovFacadeParameters> parameters() const;  // empty until it is open
    std::optional<tolk::facade::DeviceInfo> device() const;  // as it was at the last registration
    bool isConnected() const;
    bool isPaused() const;
    // It is called with the lock, so that it hears of a resumption before the events that have waited.
    void OnPause(std::function<void(bool paused)> observer);
    void AwaitEvents();  // until those have been delivered that wait for neither the clock nor Resume

private:
    using Sources = std::tuple<Events<ITolkConnectionStatusEvent>*, Events<ITolkRegistrationEvents>*,
                               Events<ITolkOwnerIdChangedEvent>*, Events<ITolkConnectionErrorEvent>*,
                               Events<ITolkInfrastructureUnavailableEvent>*>;

    template <class Action>
    tuva::result_t Locked(Action action);
    template <class Read>
    tuva::result_t ReadAccount(Read read);
    tuva::result_t SetPaused(bool paused);
    void Deliver();
    void TakeDevice();

    // These need the lock.
    void StartOnce();
    tuva::result_t BeginRegistration(PortalTicket ticket);
    void EndRegistration(const PortalTicket& ticket);
    tuva::result_t Leave();
    tuva::result_t CheckAnonymous() const;
    tuva::result_t Keep(const PortalRegistration& registration);
    void Enter(tolk::ConnectionStatus status);
    template <class E, class... Parameters, class... Arguments>
    void Tell(tuva::result_t (E::*event)(Parameters...), Arguments... arguments);
    // The one thing that happens next, with the lock, unless the status changes before.
    void After(std::uint32_t milliseconds, Step step);
    void Post(Step call);
    void PostDueAnswers();
    void WakeThread();

    Host& host_;
    PortalServer& server_;
    const Sources sources_;
    tuva::InterfacePtr<tuva::IThreadPool> thread_;  // the module is called from there alone
    const tuva::InterfacePtr<tuva::IRunnable> alarm_, answerAlarm_;

    mutable std::mutex mutex_;  // guards the rest
    std::optional<tolk::facade::DovFacadeParameters> parameters_;
    tolk::ConnectionStatus status_ = tolk::ConnectionStatus::Unregistered;
    PortalRegistration registration_;  // the last one
    std::uint64_t changes_ = 0;        // of the status
    bool started_ = false;
    bool paused_ = false;
    std::deque<Step> queue_;
    Step delayed_;                                // joins the queue at the alarm
    std::multimap<std::uint64_t, Step> answers_;  // by the tick at which they join it
    std::optional<tolk::facade::DeviceInfo> device_;
    std::function<void(bool)> pauseObserver_;
};

}  // namespace host
