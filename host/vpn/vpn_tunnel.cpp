#include "vpn_tunnel.h"

#include "tuva/letter_case.h"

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

// Without a region it is the optimal server's. A region that is asked for as a whole has no city.
std::optional<Place> FindPlace(const VpnSetup& setup, std::string_view region, std::string_view id,
                               std::string_view optimal) {
    if (region.empty()) id = optimal;
    for (const VpnServer& server : setup.servers) {
        if (!region.empty() && !tuva::text::EqualsIgnoreCase(server.region, region)) continue;
        if (id.empty()) return Place{server.region, {}};
        if (server.id == id) return Place{server.region, server.city};
    }
    return std::nullopt;
}

}  // namespace

VpnTunnel::VpnTunnel(std::shared_ptr<VpnWorld> world, const ConnectionSettings& settings, Events events)
    : world_(std::move(world)), settings_(settings), events_(std::move(events)) {
    world_->newestTunnel = this;
}

VpnTunnel::Events VpnTunnel::End() {
    CancelStep();
    if (world_->newestTunnel == this) world_->newestTunnel = nullptr;
    return std::move(events_);
}

result_t VpnTunnel::Connect() {
    if (!IsDisconnected(info_.state) && !IsTrafficLeakPrevention(info_.state)) return tuva::eAlreadyExists;
    const bool exists = ChooseServers();
    Enter(State::Connecting);
    After(world_->setup.connectMs, [this, exists] {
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

void VpnTunnel::Update(const ConnectionSettingsUpdate& update) {
    settings_.outLocationRegion = update.outLocationRegion;
    settings_.outLocationId = update.outLocationId;
    settings_.proxyLocationRegion = update.proxyLocationRegion;
    settings_.proxyLocationId = update.proxyLocationId;
}

result_t VpnTunnel::BlockTraffic() {
    if (!IsConnected(info_.state)) return tuva::eInvalidState;
    Enter(State::TrafficLeakPrevention);
    return tuva::sOk;
}

// Also when it is down already: who asked waits for the event.
void VpnTunnel::Disconnect(Reason reason) {
    Enter(State::Disconnected, reason);
}

bool VpnTunnel::Drop() {
    if (!IsConnected(info_.state)) return false;
    Enter(State::Reconnecting, Reason::NetworkError);
    After(world_->setup.attemptMs, [this] { Attempt(1); });
    return true;
}

void VpnTunnel::Attempt(std::uint64_t number) {
    const ReconnectionAttempt attempt{
        .number = number,
        .cause = world_->setup.reconnectionCause,
        .problems = {.protocol = settings_.vpnProtocol, .vpnProvider = world_->orders.provider}};
    Tell([attempt](auto& events) { return events.OnReconnectionAttempt(attempt); });

    const VpnSetup& setup = world_->setup;
    if (number >= setup.attemptsNeeded) return Enter(State::Connected);
    if (number >= setup.attemptsAllowed) return Enter(State::Disconnected, Reason::NetworkError);
    After(setup.attemptMs, [this, number] { Attempt(number + 1); });
}

bool VpnTunnel::Carry(std::uint64_t bytesSent, std::uint64_t bytesReceived) {
    if (!IsConnected(info_.state)) return false;
    info_.bytesSent += bytesSent;
    info_.bytesReceived += bytesReceived;
    return true;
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
        const Events events = self->events_;
        lock.unlock();
        if (events) std::ignore = event(*events);
    });
}

void VpnTunnel::After(std::uint32_t milliseconds, std::function<void()> step) {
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
    if (const auto step = std::move(step_)) std::ignore = world_->timer.Cancel(step.get());
}

}  // namespace host
