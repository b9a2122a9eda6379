// Tunnels of the simulated VPN client.
#pragma once

#include <mutex>

#include "host/framework/call.h"
#include "host/vpn/vpn_client.h"
#include "tuva/exception.h"

namespace host {

class VpnTunnel;

// State that the client shares with its tunnels.
struct VpnWorld {
    // The only way to call the module: in order, and without the lock.
    void Post(std::function<void()> call) {
        tuva::Check(thread->AddTask(tuva::Make<Call>(std::move(call)).get()));
    }

    tuva::ITimer& timer;
    tuva::InterfacePtr<tuva::IThreadPool> thread;

    std::mutex mutex;  // guards the rest, and all tunnels
    VpnSetup setup;
    VpnOrders orders;
    VpnTunnel* newestTunnel = nullptr;
    std::vector<std::function<void()>> heldAnswers;
};

// The state of one connection. All functions require the world's lock.
class VpnTunnel : public std::enable_shared_from_this<VpnTunnel> {
public:
    using Events = tuva::InterfacePtr<tuva::IVpnServiceConnectionEvents>;

    VpnTunnel(std::shared_ptr<VpnWorld> world, const vpn_client_facade::ConnectionSettings& settings,
              Events events);

    tuva::result_t Connect();
    tuva::result_t BlockTraffic();
    void Disconnect(vesp::ConnectionStateReason reason);
    // Both return the resulting settings.
    const vpn_client_facade::ConnectionSettings& Update(
        const vpn_client_facade::ConnectionSettingsUpdate& update);
    const vpn_client_facade::ConnectionSettings& Update(
        const vpn_client_facade::SplitTunnelingSettings& split);
    void OnNetworkChange();
    // Ends without an event. The returned sink must be released without the lock.
    [[nodiscard]] Events End();

    bool Drop();
    void Raise(std::uint32_t event);

    const vpn_client_facade::ConnectionInfo& info() const { return info_; }

private:
    bool ChooseServers();
    void PlanAttempt();
    void Attempt();

    void Enter(vesp::ConnectionState state,
               vesp::ConnectionStateReason reason = vesp::ConnectionStateReason::ClientRequest);
    void Tell(std::function<tuva::result_t(tuva::IVpnServiceConnectionEvents&)> event);
    // Schedules the next step. Any change of state cancels it.
    void After(std::uint32_t milliseconds, std::function<void()> step);
    void CancelStep();

    const std::shared_ptr<VpnWorld> world_;
    vpn_client_facade::ConnectionSettings settings_;
    Events events_;  // null after `End`
    vpn_client_facade::ConnectionInfo info_{.state = vesp::ConnectionState::Disconnected};
    tuva::InterfacePtr<tuva::IRunnable> step_;
    std::uint64_t stepNumber_ = 0;  // detects canceled steps that the timer has already started
    std::uint64_t attempts_ = 0;    // since the tunnel was lost
};

}  // namespace host
