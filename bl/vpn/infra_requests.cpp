/*
 * Sends requests to the VPN service's client, repeats them after failures or silence, and passes
 * the answers to the facade's subscribers. `Start` finds or creates the record for a kind and key,
 * checks permission, and lets `Charge` call the client with a new `Sink`, which later leads to
 * `Complete` or `Fail`. Retries after transient failures and repetitions after a timeout come back
 * through `Start`, so they pass the same checks. Each record has its own lock, which is never held
 * while an error is published or a running retry is awaited.
 */
#include "infra_requests.h"

#include <map>

#include "bl/core/logic_timer.h"
#include "infra_request_scheduler.h"
#include "tuva/expect.h"
#include "tuva/host/vpn_results.h"
#include "vpn_client_facade.h"

namespace bl::vpn {
namespace {

using namespace std::chrono_literals;
using namespace vpn_client_facade;
using tuva::result_t;

constexpr std::uint32_t kSendingToVpnService = 0x440393A6;  // feature that the agreements must allow
constexpr std::chrono::milliseconds kMaxRequestDelay = 10min;
// Counted from the first failure of a streak, not per call.
constexpr std::chrono::milliseconds kMaxRetriesPeriod = 24h;
constexpr std::uint32_t kPatienceMs = 300'000;  // time limit for an answer

// The current provider doesn't support the request.
bool IsTolerated(result_t refusal) {
    // `Charge` reports these refusals as success: no call is on record, and no error is published
    // or retried.
    return refusal == eNotSupportedByVpnProvider || refusal == eUnknownVpnProvider ||
           refusal == eCantPerformRequest;
}

// Applies to failures that the client reports through the sink. Those it returns at once are
// thrown by `Charge` and published without a retry.
bool IsRetryable(result_t error) {
    return FacilityOf(error) == 2 || FacilityOf(error) == kNetworkFacility || error == tuva::eNetworkError;
}

}  // namespace

struct InfraRequests::Request {
    // Requires the lock. Once any call to the client ends, the request can be sent again.
    void End(Ticket ticket) {
        unanswered.erase(ticket);
        isInFlight = false;
    }

    const Kind kind;
    const Key key;
    // Atomic, because `Start` and `RetryRefused` use it without the lock.
    std::atomic<bool> isRefused = false;

    std::mutex lock;                                   // guards the members below
    std::unique_ptr<InfraRequestScheduler> scheduler;  // created at the first failure
    std::unique_ptr<LogicTimer> patience;              // created at the first call
    bool isInFlight = false;
    // Includes superseded calls, because the client holds their sinks until they end.
    std::map<Ticket, Operation> unanswered;
    Ticket lastTicket = 0;
};

// Completes the request that made the call, whatever profile the answer names, and fires an event.
class InfraRequests::Sink final
    : public tuva::Implements<tuva::IRegionsResultSink, tuva::IProfilesResultSink, tuva::IFeaturesResultSink,
                              tuva::IKnownProblemsResultSink, tuva::IProviderSettingsResultSink> {
public:
    // A sink can outlive the facade, so the plain references may be used only while `owner_` is
    // locked.
    Sink(InfraRequests& requests, Request& request, Ticket ticket)
        : owner_(requests.facade_.GetWeakSelf()), requests_(requests), request_(request), ticket_(ticket) {}

    result_t OnResult(const ProfileRegions& answer) override {
        using Events = IRegionsRequesterEvents;
        // Three kinds share one client call and one type of answer, so only the request's kind
        // tells which event to fire.
        if (request_.kind == Kind::ProfileRegions)
            return Tell(&Events::OnProfileRegionsReceived, answer.profile, answer.regions);
        const bool areProxies = request_.kind == Kind::ProxyRegions;
        return Tell(areProxies ? &Events::OnProxyRegionsReceived : &Events::OnRegionsReceived,
                    answer.regions);
    }
    result_t OnResult(const Profiles& answer) override {
        return Tell(&IRegionsRequesterEvents::OnAvailableProfilesReceived, answer);
    }
    result_t OnResult(const Features& answer) override {
        return Tell(&IFeaturesRequesterEvents::OnFeaturesReceived, answer);
    }
    result_t OnResult(const std::optional<InfraProblem>& answer) override {
        return Tell(&IKnownProblemsRequesterEvents::OnKnownProblemsReceived, answer);
    }
    result_t OnResult(const ProviderSettingsList& answer) override {
        return Tell(&IVpnProviderSettingsRequesterEvents::OnSettingsReceived, answer);
    }
    result_t OnError(result_t error) override {
        return Deliver([&] { requests_.Fail(request_, ticket_, error); });
    }

private:
    result_t Tell(auto event, const auto&... answer) {
        return Deliver([&] {
            // Must come before the event: with `isInFlight` still set, a subscriber that starts
            // the request again would get `sFalse`.
            requests_.Complete(request_, ticket_);
            requests_.facade_.Tell(event, answer...);
        });
    }
    result_t Deliver(const auto& action) {
        const auto owner = owner_.lock();
        if (!owner) return tuva::sOk;
        return tuva::Guarded(owner->tracer(), [&] {
            // `CancelForStop` sets its flag under this lock, so it waits for a running delivery,
            // and later answers are dropped by the check below. `Complete` and `Fail` take the
            // request's lock inside `action`, so that one always comes second.
            std::scoped_lock callback(requests_.callbackLock_);
            if (!requests_.IsStopping()) action();
        });
    }

    const std::weak_ptr<LogicBase> owner_;
    InfraRequests& requests_;
    Request& request_;
    const Ticket ticket_;
};

struct InfraRequests::Description {
    // Calls an operation of the client, with the request's key if it takes one.
    template <auto kOperation, class... About>
    static result_t Ask(Client& client, const Key& key, Sink* sink, Operation& operation) {
        // `About` is the type that the key must hold. With another one `std::get` throws, and
        // `Start` returns an error. For profiles and features the pack is empty, and the key is
        // ignored.
        return (client.*kOperation)(std::get<About>(key)..., sink, operation);
    }

    Kind kind;
    result_t (*ask)(Client& client, const Key& key, Sink* sink, Operation& operation);
    const char* scheduler;  // for traces, like the next one
    const char* repetition;
};

const InfraRequests::Description& InfraRequests::Describe(Kind kind) {
    using D = Description;
    // Static, because retry callbacks keep a reference to their row. Each kind needs a row, since
    // the search result is dereferenced without a check.
    static constexpr D kDescriptions[] = {
        {Kind::Regions, D::Ask<&Client::RequestProfileRegions, tuva::string8_t>, "Locations",
         "requester_->GetRegions()"},
        {Kind::ProxyRegions, D::Ask<&Client::RequestProfileRegions, tuva::string8_t>, "ProxyLocations",
         "requester_->GetProxyRegions()"},
        {Kind::Profiles, D::Ask<&Client::RequestAvailableProfiles>, "Profiles",
         "requester_->GetAvailableProfiles()"},
        {Kind::ProfileRegions, D::Ask<&Client::RequestProfileRegions, tuva::string8_t>, "ProfileLocations",
         "requester_->GetProfileRegions(profile)"},
        {Kind::Features, D::Ask<&Client::RequestFeatures>, "Features", "requester_->GetFeatures()"},
        {Kind::KnownProblems, D::Ask<&Client::RequestProblems, KnownProblemsParams>, "KnownProblems",
         "requester_->GetProblems(params)"},
        {Kind::VpnProviderSettings, D::Ask<&Client::RequestProviderSettings, ProviderSettingsParams>,
         "VpnProviderSettings", "requester_->GetSettings(params)"},
    };
    return *std::ranges::find(kDescriptions, kind, &D::kind);
}

InfraRequests::InfraRequests(VpnClientFacade& facade) : facade_(facade) {}
InfraRequests::~InfraRequests() = default;

tuva::ITracer* InfraRequests::tracer() const {
    return facade_.tracer();
}

bool InfraRequests::IsStopping() const {
    return stopped_ || facade_.IsStopping();
}

// Requests of one kind with different keys are separate, each with its own retries and time limit.
// The reference stays valid when the vector grows, because the vector holds pointers.
InfraRequests::Request& InfraRequests::FindOrAdd(Kind kind, const Key& key) {
    std::scoped_lock lock(listLock_);
    for (const auto& request : requests_)
        if (request->kind == kind && request->key == key) return *request;
    return *requests_.emplace_back(std::make_unique<Request>(kind, key));
}

// Copies the pointers, so that callers can work without the list's lock, which `Start` takes
// itself.
std::vector<InfraRequests::Request*> InfraRequests::Select(Kinds kinds) {
    std::vector<Request*> selected;
    std::scoped_lock lock(listLock_);
    for (const Kind kind : kinds)
        for (const auto& request : requests_)
            if (request->kind == kind) selected.push_back(request.get());
    return selected;
}

// --- Sending ------------------------------------------------------------------------------------------

result_t InfraRequests::Start(Kind kind, const Key& key) {
    if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
    try {
        Request& request = FindOrAdd(kind, key);
        // Remembered for `RetryRefused`. A refusal isn't published as an error; the caller just
        // gets `eProhibited`.
        request.isRefused = !MayLeave(kind);
        return request.isRefused ? tuva::eProhibited : Charge(request);
    } catch (...) {
        const result_t error = tuva::handle_current_exception(tracer());
        if (!IsStopping()) Publish(kind, error, /*retryScheduled=*/false);
        return error;
    }
}

bool InfraRequests::MayLeave(Kind kind) {
    auto& agreements = facade_.Get<licensing::agreements::IFeatureAllowedChecker>();
    // Anything but a clear yes refuses the request, even a failed check.
    if (agreements.IsFeatureAllowed(kSendingToVpnService) != tuva::sOk) {
        TUVA_TRACE(tracer(), 500) << "GDPR: sending data to VpnService is not allowed";
        return false;
    }
    // These requests reveal when the provider is back, and which others there are.
    if (kind == Kind::KnownProblems || kind == Kind::VpnProviderSettings) return true;
    if ((blockReasons_ & VpnProviderIsDisabled) == 0) return true;
    TUVA_TRACE(tracer(), 500) << "Infra request [" << GetName(kind) << "] blocked. Vpn provider is disabled";
    return false;
}

// Holds the lock while calling the client, because the answer must find the call on record.
result_t InfraRequests::Charge(Request& request) {
    std::scoped_lock lock(request.lock);
    // The stop may already have processed this request.
    if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
    // An equal request is still waiting for its answer, so the client isn't called again.
    if (request.isInFlight) return tuva::sFalse;

    const std::string_view name = GetName(request.kind);
    TUVA_TRACE(tracer(), 700) << "Charge [" << name << "] request";
    const auto client = facade_.GetClient();
    if (!request.patience)
        request.patience = std::make_unique<LogicTimer>(facade_.Get<tuva::ITimer>(), facade_.GetWeakSelf(),
                                                        [this, &request] { Repeat(request); });
    request.patience->Set(kPatienceMs);
    const Ticket ticket = ++request.lastTicket;
    const auto sink = tuva::Make<Sink>(*this, request, ticket);
    Operation operation;
    const result_t result = Describe(request.kind).ask(*client, request.key, sink.get(), operation);
    if (Failed(result)) request.patience->Cancel();
    if (IsTolerated(result)) {
        TUVA_TRACE(tracer(), 700) << "[" << name << "] request supposedly legally failed with rc = "
                                  << ResultToString(result);
    } else if (Failed(result)) {
        // Unwinds to `Start`, which publishes the error after this lock is released.
        throw tuva::CheckResultFailedException(result)
            << "[" << name << "] request failed with rc = " << ResultToString(result);
    } else if (operation) {
        request.unanswered.emplace(ticket, std::move(operation));
        request.isInFlight = true;
    }
    return tuva::sOk;
}

// --- Answers and failures. The client's threads call Complete and Fail, under `callbackLock_` ----------

void InfraRequests::Complete(Request& request, Ticket ticket) {
    std::scoped_lock lock(request.lock);
    TUVA_TRACE(tracer(), 700) << GetName(request.kind) << " request successfully completed";
    request.End(ticket);
    if (request.patience) request.patience->Cancel();
    // Drops a pending retry and ends the streak, so the next transient failure is retried within
    // 50 ms again.
    if (request.scheduler) request.scheduler->Reset();
}

void InfraRequests::Fail(Request& request, Ticket ticket, result_t error) {
    bool retryScheduled = false;
    // Without a timer there is no retry, but the failure is still published.
    std::ignore = tuva::Guarded(tracer(), [&] {
        std::scoped_lock lock(request.lock);
        request.End(ticket);
        // A newer call keeps its time limit.
        if (request.patience && ticket == request.lastTicket) request.patience->Cancel();
        if (!request.scheduler) CreateScheduler(request);
        // The error is checked first, so permanent failures don't count as attempts. Example: a
        // network error after a success is attempt 1 and is retried in 25 to 50 ms; if that call
        // fails too, the next one follows in 1.25 to 2.5 s.
        retryScheduled = IsRetryable(error) && request.scheduler->TryToScheduleRequest();
    });
    TUVA_TRACE(tracer(), 500) << "[" << GetName(request.kind)
                              << "] request failed with rc = " << ResultToString(error) << " | "
                              << (retryScheduled ? "Schedule" : "Don't schedule") << " new request";
    Publish(request.kind, error, retryScheduled);
}

// Requires the request's lock. Because the retry goes through `Start`, nothing is sent if the
// product is stopping, the request is now forbidden, or an equal one is in flight.
void InfraRequests::CreateScheduler(Request& request) {
    const Description& kind = Describe(request.kind);
    auto repeat = MakeCallback(facade_.GetWeakSelf(), [this, &request, &kind] {
        std::ignore =
            tuva::TraceFailure(tuva::ModuleTracer(), Start(request.kind, request.key), kind.repetition);
    });
    request.scheduler =
        std::make_unique<InfraRequestScheduler>(*facade_.context().locator, tracer(), kind.scheduler,
                                                std::move(repeat), kMaxRequestDelay, kMaxRetriesPeriod);
}

// Runs when the time limit expires. `Cancel` has to come before `Start`: it clears `isInFlight`,
// which would make `Charge` return `sFalse`. It also drops the scheduler, so the new call begins a
// new streak.
void InfraRequests::Repeat(Request& request) {
    // KnownInfraProblemsProvider requests known problems again when needed.
    const bool isStillWanted = request.kind != Kind::KnownProblems;
    if (Cancel(request) && !IsStopping())
        Publish(request.kind, tuva::eOperationTimeout, /*retryScheduled=*/isStillWanted);
    if (isStillWanted) std::ignore = Start(request.kind, request.key);
}

// Swallows the publisher's failures, so that none escapes from the `catch` block in `Start`.
void InfraRequests::Publish(Kind kind, result_t error, bool retryScheduled) {
    std::ignore = tuva::Guarded(tracer(), [&] {
        return facade_.Get<vesp::IInfraRequestErrorPublisher>().PublishError(
            {.request = kind, .error = tuva::Code(error), .retryScheduled = retryScheduled});
    });
}

// --- Canceling and retrying ---------------------------------------------------------------------------

bool InfraRequests::Cancel(Request& request) {
    std::unique_lock lock(request.lock);
    // Everything is taken out under the lock, because another thread may start the request again
    // right after the unlock. That call gets its own scheduler and timer, which the steps below
    // don't touch.
    const auto scheduler = std::move(request.scheduler);
    const auto patience = std::move(request.patience);
    const auto unanswered = std::exchange(request.unanswered, {});
    // Callers may also be waiting between retries: after one failure nothing is in flight, but
    // there is one attempt, so this is true. After a success both are cleared, and nothing is
    // reported.
    const bool wasAwaited =
        std::exchange(request.isInFlight, false) || (scheduler && scheduler->HasAttempts());
    lock.unlock();  // a running retry needs the lock

    if (scheduler) scheduler->Stop();
    for (const auto& [ticket, operation] : unanswered) {
        const result_t result = operation->Cancel();
        TUVA_TRACE(tracer(), 700) << "Cancel request, rc: " << result;
    }
    return wasAwaited;
}

void InfraRequests::Cancel(Kinds kinds) {
    for (Request* request : Select(kinds))
        if (Cancel(*request) && !IsStopping())
            Publish(request->kind, tuva::eOperationCancelled, /*retryScheduled=*/false);
}

void InfraRequests::CancelForStop(Kinds kinds) {
    {
        std::scoped_lock callback(callbackLock_);
        stopped_ = true;
    }
    // A concurrent `Start` that passed its first check either has its call on record by now, and
    // it's canceled here, or it gets the request's lock later and is turned away in `Charge`.
    Cancel(kinds);
}

void InfraRequests::RetryNow(Kinds kinds) {
    for (Request* request : Select(kinds)) {
        std::scoped_lock lock(request->lock);
        // Must be read before `Reset`, which clears the attempts. Requests that were answered or
        // never failed are skipped.
        if (!request->scheduler || !request->scheduler->HasAttempts()) continue;
        // Example: a request that waits up to ten minutes after its fourth failure is now sent
        // within 50 ms, and its 24 hours begin anew.
        request->scheduler->Reset();
        // Otherwise `Charge` would turn the retry away. The old call stays in `unanswered`, so a
        // late answer still counts, and `Cancel` can still end it.
        request->isInFlight = false;  // the old call may hang on the lost network
        if (tuva::Expect(tracer(), request->scheduler->TryToScheduleRequest(),
                         "request.scheduler->TryToScheduleRequest()"))
            TUVA_TRACE(tracer(), 800) << GetName(request->kind) << " request scheduled";
    }
}

void InfraRequests::RetryRefused(Kinds kinds) {
    // `Start` checks the permission again, so a request that is still forbidden just stays marked.
    for (Request* request : Select(kinds))
        if (request->isRefused) std::ignore = Start(request->kind, request->key);
}

}  // namespace bl::vpn
