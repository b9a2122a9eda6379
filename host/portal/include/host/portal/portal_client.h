// A simulated client of the customer portal. Registers with the PortalServer, and stores the registration in
// a file.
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

    // Gets the settings and reads the registration, but only once. Throws on failure.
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

    // --- For the portal's other services. Steps run on the client's thread, in order with its events.
    void Soon(Step step);
    void Later(Step step);                                                  // when the portal's answer is due
    tuva::InterfacePtr<tolk::IOperationController> Operate(Step callBack);  // the same, but can be canceled
    PortalMoveResult LeaveAnonymousRegistration(std::string_view userId,
                                                const tuva::sensitive_string8_t& token);
    PortalMoveResult NameAnonymousRegistration(std::string_view anonymousId);

    // --- Controls for tests and users
    tuva::result_t RegisterAnonymously();  // doesn't wait for the result
    bool SetConnected(bool connected);     // between Registered and Connected; false if nothing changes
    void RaiseConnectionError(tuva::result_t error);
    void RaiseInfrastructureUnavailable();

    // --- State
    std::optional<tolk::facade::DovFacadeParameters> parameters() const;  // empty until `Open`
    std::optional<tolk::facade::DeviceInfo> device() const;               // at the last registration
    bool isConnected() const;
    bool isPaused() const;
    // The observer is called under the lock, before delayed events are delivered.
    void OnPause(std::function<void(bool paused)> observer);
    void AwaitEvents();  // except those that wait for the clock or `Resume`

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

    // These functions require the lock.
    void StartOnce();
    tuva::result_t BeginRegistration(PortalTicket ticket);
    void EndRegistration(const PortalTicket& ticket);
    tuva::result_t Leave();
    tuva::result_t CheckAnonymous() const;
    tuva::result_t Keep(const PortalRegistration& registration);
    void Enter(tolk::ConnectionStatus status);
    template <class E, class... Parameters, class... Arguments>
    void Tell(tuva::result_t (E::*event)(Parameters...), Arguments... arguments);
    // Schedules the next step, which runs under the lock. Any change of status cancels it.
    void After(std::uint32_t milliseconds, Step step);
    void Post(Step call);
    void PostDueAnswers();
    void WakeThread();

    Host& host_;
    PortalServer& server_;
    const Sources sources_;
    tuva::InterfacePtr<tuva::IThreadPool> thread_;  // fires all events
    const tuva::InterfacePtr<tuva::IRunnable> alarm_, answerAlarm_;

    mutable std::mutex mutex_;  // guards the rest
    std::optional<tolk::facade::DovFacadeParameters> parameters_;
    tolk::ConnectionStatus status_ = tolk::ConnectionStatus::Unregistered;
    PortalRegistration registration_;  // the latest one
    std::uint64_t changes_ = 0;        // number of status changes
    bool started_ = false;
    bool paused_ = false;
    std::deque<Step> queue_;
    Step delayed_;                                // `alarm_` adds it to the queue
    std::multimap<std::uint64_t, Step> answers_;  // by the tick at which they join the queue
    std::optional<tolk::facade::DeviceInfo> device_;
    std::function<void(bool)> pauseObserver_;
};

}  // namespace host
