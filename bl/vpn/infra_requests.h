// The facade's requests to the VPN servers. They're repeated if the answer is a transient failure or, except
// for known problems, if none arrives within five minutes.
//
// Locks are taken in this order: `callbackLock_`, the request's lock, the facade's `clientLock_`. The
// facade's general lock is never needed here. Sinks and timers refer to the facade weakly.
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
    // Argument of a request, depending on its kind.
    using Key = std::variant<std::monostate, tuva::string8_t, vpn_client_facade::KnownProblemsParams,
                             vpn_client_facade::ProviderSettingsParams>;

    explicit InfraRequests(VpnClientFacade& facade);
    ~InfraRequests();

    tuva::result_t Start(Kind kind, const Key& key = {});

    // Reasons are bits. `RemoveBlock` returns whether one of them was set.
    void Block(std::uint32_t reasons) { blockReasons_ |= reasons; }
    bool RemoveBlock(std::uint32_t reasons) { return blockReasons_.fetch_and(~reasons) & reasons; }

    // These functions follow the order of `kinds`. `Cancel` waits for a running retry. Unless the product is
    // stopping, it reports canceled requests as failed, because callers may be waiting for an answer.
    void Cancel(Kinds kinds);
    // First lets a current answer reach its subscribers. Afterwards nothing is sent or delivered.
    void CancelForStop(Kinds kinds);
    // Retries requests after transient failures, without further delay.
    void RetryNow(Kinds kinds);
    // Retries requests that weren't allowed before.
    void RetryRefused(Kinds kinds);

private:
    struct Request;
    struct Description;
    class Sink;
    using Client = tuva::IVpnServiceClient;
    using Operation = Client::Request;
    using Ticket = std::uint64_t;  // identifies a call to the client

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
    bool Cancel(Request& request);  // returns whether callers may be waiting
    void Publish(Kind kind, tuva::result_t error, bool retryScheduled);

    VpnClientFacade& facade_;
    std::atomic<std::uint32_t> blockReasons_ = 0;
    std::atomic<bool> stopped_ = false;
    std::mutex callbackLock_;  // held while an answer is delivered

    std::mutex listLock_;
    std::vector<std::unique_ptr<Request>> requests_;  // never removed, so each can be used without that lock
};

}  // namespace bl::vpn
