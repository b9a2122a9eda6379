// The facade's requests to the VPN servers. Only one request of each kind and key is in flight at a time. It
// is repeated if it fails for a transient reason, or isn't answered within five minutes.
//
// Locks nest in this order: the callback lock, that of one request, the facade's for its client. The facade's
// general lock is never needed here. Sinks and timers hold the facade weakly.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <variant>
#include <vector>

#include "bl/vpn/facade.h"
#include "tuva/trace.h"

namespace bl::vpn {

class VpnClientFacade;

class InfraRequests {
public:
    using Kind = vpn_client_facade::RequestKind;
    using Kinds = std::span<const Kind>;
    // What a request of its kind asks about: nothing, a profile, or these.
    using Key = std::variant<std::monostate, tuva::string8_t, vpn_client_facade::KnownProblemsParams,
                             vpn_client_facade::ProviderSettingsParams>;

    explicit InfraRequests(VpnClientFacade& facade);
    ~InfraRequests();

    tuva::result_t Start(Kind kind, const Key& key = {});

    // The reasons are bits. Removing answers whether one of them was there.
    void Block(std::uint32_t reasons) { blockReasons_ |= reasons; }
    bool RemoveBlock(std::uint32_t reasons) { return blockReasons_.fetch_and(~reasons) & reasons; }

    // These visit the requests kind by kind. Cancelling waits for a retry that is running.
    void Cancel(Kinds kinds);
    // Lets an answer that is being delivered reach its subscribers first. Nothing leaves or arrives
    // afterwards.
    void CancelForStop(Kinds kinds);
    // Those that wait for a retry don't wait any longer.
    void RetryNow(Kinds kinds);
    // Those that were not allowed to leave try it again.
    void RetryRefused(Kinds kinds);

private:
    struct Request;
    struct Description;  // of a kind
    class Sink;
    using Client = tuva::IVpnServiceClient;
    using Operation = Client::Request;
    using Ticket = std::uint64_t;  // of one call of the client

    static const Description& Describe(Kind kind);

    tuva::ITracer* tracer() const;
    bool IsStopping() const;
    Request& FindOrAdd(Kind kind, const Key& key);
    std::vector<Request*> Select(Kinds kinds);

    bool MayLeave(Kind kind);
    tuva::result_t Charge(Request& request);
    void Complete(Request& request, Ticket ticket);
    void Fail(Request& request, Ticket ticket, tuva::result_t error);
    void CreateScheduler(Request& request);
    void Repeat(Request& request);
    bool Cancel(Request& request);  // whether it was in flight
    void Publish(Kind kind, tuva::result_t error, bool retryScheduled);

    VpnClientFacade& facade_;
    std::atomic<std::uint32_t> blockReasons_ = 0;
    std::atomic<bool> stopped_ = false;
    std::mutex
        callbackLock_;  // held while subscribers are told: one answer at a time, and none after the stop

    std::mutex listLock_;
    std::vector<std::unique_ptr<Request>> requests_;  // never removed, so they are used without that lock
};

}  // namespace bl::vpn
