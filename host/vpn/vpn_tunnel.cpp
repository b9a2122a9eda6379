/*
 * Runs the state machine of one simulated connection. Every change of state goes through `Enter`,
 * which cancels the planned step and then posts the event, so a follow-up step must be planned
 * after it. `After` delays steps with the timer and takes the world's lock when they run; the
 * other functions expect their caller to hold it. `Tell` hands events to the pool's thread, which
 * calls the sink without the lock. After a loss, `PlanAttempt` and `Attempt` alternate until the
 * setup's limits are reached, and pause while there is no network.
 */
#include "vpn_tunnel.h"

#include "tuva/letter_case.h"
#include "winapi/machine.h"
#include "winapi/machine/network.h"

namespace host {
namespace {

using namespace vpn_client_facade;
using tuva::result_t;
using tuva::string8_t;
using State = vesp::ConnectionState;
using Reason = vesp::ConnectionStateReason;

struct Place {
    string8_t region, city;
};

// Without a region, finds the optimal server. The city is empty if only a region is requested.
std::optional<Place> FindPlace(const VpnSetup& setup, std::string_view region, std::string_view id,
                               std::string_view optimal) {
    // The optimal server matters only without a region. Region "ch" with no ID gives the first
    // server in CH and no city, while the ID "ch-brn" also gives the city. If both the region and
    // the optimal ID are empty, the first server's region is taken.
    if (region.empty()) id = optimal;
    for (const VpnServer& server : setup.servers) {
        if (!region.empty() && !tuva::text::EqualsIgnoreCase(server.region, region)) continue;
        if (id.empty()) return Place{server.region, {}};
        if (server.id == id) return Place{server.region, server.city};
    }
    return std::nullopt;
}

bool HasNetwork() {
    return winapi::Machine::Current().network().reach() == winapi::Network::Reach::Internet;
}

}  // namespace

VpnTunnel::VpnTunnel(std::shared_ptr<VpnWorld> world, const ConnectionSettings& settings, Events events)
    : world_(std::move(world)), settings_(settings), events_(std::move(events)) {
    world_->newestTunnel = this;
}

// An older tunnel may end after a newer one was created, so it removes only its own registration.
// Events that are posted but not yet delivered find `events_` empty and are dropped.
VpnTunnel::Events VpnTunnel::End() {
    CancelStep();
    if (world_->newestTunnel == this) world_->newestTunnel = nullptr;
    return std::move(events_);
}

result_t VpnTunnel::Connect() {
    // Connecting is possible from a disconnected tunnel or one that blocks traffic; otherwise the
    // connection already exists.
    if (!IsDisconnected(info_.state) && !IsTrafficLeakPrevention(info_.state)) return tuva::eAlreadyExists;
    // The places are chosen before the state changes, so `info` has them while connecting. A
    // missing place is reported only after the delay.
    const bool exists = ChooseServers();
    Enter(State::Connecting);
    After(world_->setup.connectMs, [this, exists] {
        // The network and the setup are checked when the delay ends, so changes in the meantime
        // count. A missing network takes precedence over the configured failure, and that over a
        // missing place.
        if (!HasNetwork()) return Enter(State::Disconnected, Reason::NetworkError);
        if (const auto failure = world_->setup.connectFailure) return Enter(State::Disconnected, *failure);
        if (!exists) return Enter(State::Disconnected, Reason::RegionIsNotSupported);
        Enter(State::Connected);
    });
    return tuva::sOk;
}

bool VpnTunnel::ChooseServers() {
    const VpnSetup& setup = world_->setup;
    const auto exit =
        FindPlace(setup, settings_.outLocationRegion, settings_.outLocationId, setup.optimalServer);
    if (!exit) return false;
    info_.locationRegion = exit->region;
    info_.locationCity = exit->city;
    if (!settings_.hasProxyLocation) return true;

    const auto proxy =
        FindPlace(setup, settings_.proxyLocationRegion, settings_.proxyLocationId, setup.optimalProxyServer);
    if (!proxy) return false;
    info_.proxyLocationRegion = proxy->region;
    info_.proxyLocationCity = proxy->city;
    return true;
}

const ConnectionSettings& VpnTunnel::Update(const ConnectionSettingsUpdate& update) {
    settings_.outLocationRegion = update.outLocationRegion;
    settings_.outLocationId = update.outLocationId;
    settings_.proxyLocationRegion = update.proxyLocationRegion;
    settings_.proxyLocationId = update.proxyLocationId;
    settings_.userDnsUrl = update.userDnsUrl;
    return settings_;
}

const ConnectionSettings& VpnTunnel::Update(const SplitTunnelingSettings& split) {
    settings_.splitTunneling = split;
    // Default settings mean no split tunneling, and are stored as a missing value.
    if (split == SplitTunnelingSettings()) settings_.splitTunneling.reset();
    return settings_;
}

result_t VpnTunnel::BlockTraffic() {
    if (!IsConnected(info_.state)) return tuva::eInvalidState;
    Enter(State::TrafficLeakPrevention);
    return tuva::sOk;
}

// Also fires the event if the tunnel is already down, because the caller waits for it.
void VpnTunnel::Disconnect(Reason reason) {
    Enter(State::Disconnected, reason);
}

bool VpnTunnel::Drop() {
    if (!IsConnected(info_.state)) return false;
    // `Enter` must come before `PlanAttempt`, because it would cancel the attempt.
    Enter(State::Reconnecting, Reason::NetworkError);
    attempts_ = 0;
    PlanAttempt();
    return true;
}

void VpnTunnel::OnNetworkChange() {
    // Reconnecting without a planned step means that the network was missing. If an attempt is
    // already planned, another notification must not restart its delay.
    const bool waits = info_.state == State::Reconnecting && !step_;
    if (!HasNetwork()) {
        // A connected tunnel is dropped. One that is already reconnecting just pauses and keeps
        // its count of attempts.
        if (!Drop() && info_.state == State::Reconnecting) CancelStep();
    } else if (waits) {
        PlanAttempt();
    }
}

void VpnTunnel::PlanAttempt() {
    CancelStep();
    if (HasNetwork()) After(world_->setup.attemptMs, [this] { Attempt(); });
}

void VpnTunnel::Attempt() {
    const ReconnectionAttempt attempt{
        .number = ++attempts_,
        .cause = world_->setup.reconnectionCause,
        .problems = {.protocol = settings_.vpnProtocol, .vpnProvider = world_->orders.provider}};
    Tell([attempt](auto& events) { return events.OnReconnectionAttempt(attempt); });

    const VpnSetup& setup = world_->setup;
    // Success is checked first. If 3 attempts are needed and 3 allowed, the third connects; if 4
    // are needed, the third disconnects.
    if (attempts_ >= setup.attemptsNeeded) return Enter(State::Connected);
    if (attempts_ >= setup.attemptsAllowed) return Enter(State::Disconnected, Reason::NetworkError);
    PlanAttempt();
}

void VpnTunnel::Raise(std::uint32_t event) {
    Tell([event](auto& events) { return events.OnConnectionEvent(event); });
}

void VpnTunnel::Enter(State state, Reason reason) {
    CancelStep();
    info_.state = state;
    info_.stateReason = reason;
    Tell([state, reason, text = world_->setup.endOfLifeText](auto& events) {
        return events.OnStateChanged(state, reason, text);
    });
}

void VpnTunnel::Tell(std::function<result_t(tuva::IVpnServiceConnectionEvents&)> event) {
    world_->Post([self = shared_from_this(), event = std::move(event)] {
        std::unique_lock lock(self->world_->mutex);
        // The sink is copied under the lock but called without it, so it can call the connection
        // from its handler, and `End` can run meanwhile without destroying it.
        const Events events = self->events_;
        lock.unlock();
        if (events) std::ignore = event(*events);
    });
}

void VpnTunnel::After(std::uint32_t milliseconds, std::function<void()> step) {
    // The weak reference keeps a planned step from prolonging the tunnel's life. If the step gets
    // number 5 and is canceled while its callback waits for the lock, `stepNumber_` is 6 by then,
    // and the step is skipped.
    step_ = tuva::Make<Call>([weak = weak_from_this(), number = ++stepNumber_, step = std::move(step)] {
        const auto self = weak.lock();
        if (!self) return;
        std::scoped_lock lock(self->world_->mutex);
        if (number == self->stepNumber_) step();
    });
    tuva::Check(world_->timer.Set(step_.get(), milliseconds));
}

void VpnTunnel::CancelStep() {
    ++stepNumber_;
    // The timer's answer can be ignored, because the new number already disables a step that has
    // started.
    if (const auto step = std::move(step_)) std::ignore = world_->timer.Cancel(step.get());
}

}  // namespace host
