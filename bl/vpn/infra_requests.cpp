#include "infra_requests.h"

#include <map>

#include "bl/core/logic_callback.h"
#include "infra_request_scheduler.h"
#include "tuva/expect.h"
#include "tuva/host/vpn_results.h"
#include "vpn_client_facade.h"

namespace bl::vpn {
namespace {

using namespace std::chrono_literals;
using namespace vpn_client_facade;
using tuva::result_t;

constexpr std::uint32_t kSendingToVpnService = 0x440393A6;  // the feature that the user must have agreed to
constexpr std::chrono::milliseconds kMaxRequestDelay = 10min;
constexpr std::chrono::milliseconds kMaxRetriesPeriod = 24h;

// For traces.
struct RetryNames {
    RequestKind kind;
    const char* scheduler;
    const char* call;
};
constexpr RetryNames kRetryNames[] = {
    {RequestKind::Regions, "Locations", "requester_->GetRegions()"},
    {RequestKind::ProxyRegions, "ProxyLocations", "requester_->GetProxyRegions()"},
    {RequestKind::Profiles, "Profiles", "requester_->GetAvailableProfiles()"},
    {RequestKind::ProfileRegions, "ProfileLocations", "requester_->GetProfileRegions(profile)"},
    {RequestKind::Features, "Features", "requester_->GetFeatures()"},
    {RequestKind::KnownProblems, "KnownProblems", "requester_->GetProblems(params)"},
    {RequestKind::VpnProviderSettings, "VpnProviderSettings", "requester_->GetSettings(params)"},
};

// The provider in use has no such request.
bool IsTolerated(result_t refusal) {
    return refusal == eNotSupportedByVpnProvider || refusal == eUnknownVpnProvider ||
           refusal == eCantPerformRequest;
}

bool IsRetryable(result_t error) {
    return FacilityOf(error) == 2 || FacilityOf(error) == kNetworkFacility || error == tuva::eNetworkError;
}

}  // namespace

struct InfraRequests::Request {
    // Under the lock: whichever call of the client ends, the request may be made again.
    void End(Ticket ticket) {
        unanswered.erase(ticket);
        isInFlight = false;
    }

    const Kind kind;
    const Key key;
    std::atomic<bool> isRefused = false;

    std::mutex lock;                                   // guards the rest
    std::unique_ptr<InfraRequestScheduler> scheduler;  // from the first failure
    bool isInFlight = false;
    // Also calls that nobody waits for any more: the client holds their sinks until they are cancelled.
    std::map<Ticket, Operation> unanswered;
    Ticket lastTicket = 0;
};

// Leads an answer to the request that asked, whatever the answer calls itself.
template <class Answer, tuva::InterfaceId Id, class Tell>
class InfraRequests::Sink<tuva::IVpnResultSink<Answer, Id>, Tell> final
    : public tuva::Implements<tuva::IVpnResultSink<Answer, Id>> {
public:
    Sink(InfraRequests& requests, Request& request, Ticket ticket, Tell tell)
        : owner_(requests.facade_.GetWeakSelf()),
          requests_(requests),
          request_(request),
          ticket_(ticket),
          tell_(tell) {}

    result_t OnResult(const Answer& answer) override {
        return WhileOwnerLives([&] { requests_.OnResult(request_, ticket_, [&] { tell_(answer); }); });
    }
    result_t OnError(result_t error) override {
        return WhileOwnerLives([&] { requests_.OnError(request_, ticket_, error); });
    }

private:
    result_t WhileOwnerLives(const auto& action) {
        const auto owner = owner_.lock();
        return owner ? tuva::Guarded(owner->tracer(), action) : tuva::sOk;
    }

    const std::weak_ptr<LogicBase> owner_;
    InfraRequests& requests_;
    Request& request_;
    const Ticket ticket_;
    const Tell tell_;
};

InfraRequests::InfraRequests(VpnClientFacade& facade) : facade_(facade) {}
InfraRequests::~InfraRequests() = default;

tuva::ITracer* InfraRequests::tracer() const {
    return facade_.tracer();
}

bool InfraRequests::IsStopping() const {
    return stopped_ || facade_.IsStopping();
}

InfraRequests::Request& InfraRequests::FindOrAdd(Kind kind, const Key& key) {
    std::scoped_lock lock(listLock_);
    for (const auto& request : requests_)
        if (request->kind == kind && request->key == key) return *request;
    return *requests_.emplace_back(std::make_unique<Request>(kind, key));
}

std::vector<InfraRequests::Request*> InfraRequests::Select(Kinds kinds) {
    std::vector<Request*> selected;
    std::scoped_lock lock(listLock_);
    for (const Kind kind : kinds)
        for (const auto& request : requests_)
            if (request->kind == kind) selected.push_back(request.get());
    return selected;
}

// --- Asking -------------------------------------------------------------------------------------------

result_t InfraRequests::Start(Kind kind, const Key& key) {
    if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
    try {
        Request& request = FindOrAdd(kind, key);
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
    if (agreements.IsFeatureAllowed(kSendingToVpnService) != tuva::sOk) {
        TUVA_TRACE(tracer(), 500) << "GDPR: sending data to VpnService is not allowed";
        return false;
    }
    // These two tell when the provider is back, and which others there are.
    if (kind == Kind::KnownProblems || kind == Kind::VpnProviderSettings) return true;
    if ((facade_.blockReasons_ & VpnProviderIsDisabled) == 0) return true;
    TUVA_TRACE(tracer(), 500) << "Infra request [" << GetName(kind) << "] blocked. Vpn provider is disabled";
    return false;
}

// The lock is held while the client is called: its answer must find the call on record.
result_t InfraRequests::Charge(Request& request) {
    std::scoped_lock lock(request.lock);
    // The stop may have come past this request meanwhile.
    if (!TUVA_EXPECT(tracer(), !IsStopping())) return tuva::eInvalidState;
    if (request.isInFlight) return tuva::sFalse;

    const std::string_view name = GetName(request.kind);
    TUVA_TRACE(tracer(), 700) << "Charge [" << name << "] request";
    ++request.lastTicket;
    Operation operation;
    const result_t result = AskClient(request, operation);
    if (IsTolerated(result)) {
        TUVA_TRACE(tracer(), 700) << "[" << name << "] request supposedly legally failed with rc = "
                                  << ResultToString(result);
    } else if (Failed(result)) {
        throw tuva::CheckResultFailedException(result)
            << "[" << name << "] request failed with rc = " << ResultToString(result);
    } else if (operation) {
        request.unanswered.emplace(request.lastTicket, std::move(operation));
        request.isInFlight = true;
    }
    return tuva::sOk;
}

template <class Interface, class Tell>
tuva::InterfacePtr<Interface> InfraRequests::MakeSink(Request& request, Tell tell) {
    return tuva::Make<Sink<Interface, Tell>>(*this, request, request.lastTicket, tell);
}

// For each kind the client's operation, and the event that its answer becomes.
result_t InfraRequests::AskClient(Request& request, Operation& operation) {
    const auto client = facade_.GetClient();
    const auto telling = [this](auto event) {
        return [this, event](const auto& answer) { facade_.Tell(event, answer); };
    };
    const auto askRegions = [&](const tuva::string8_t& profile, auto tell) {
        const auto sink = MakeSink<tuva::IRegionsResultSink>(request, tell);
        return client->RequestProfileRegions(profile, sink.get(), operation);
    };
    switch (request.kind) {
        case Kind::Regions:
            return askRegions("DefaultProfile", [this](const ProfileRegions& answer) {
                facade_.Tell(&IRegionsRequesterEvents::OnRegionsReceived, answer.regions);
            });
        case Kind::ProxyRegions:
            return askRegions("MultihopProxy", [this](const ProfileRegions& answer) {
                facade_.Tell(&IRegionsRequesterEvents::OnProxyRegionsReceived, answer.regions);
            });
        case Kind::ProfileRegions:
            return askRegions(std::get<tuva::string8_t>(request.key), [this](const ProfileRegions& answer) {
                facade_.Tell(&IRegionsRequesterEvents::OnProfileRegionsReceived, answer.profile,
                             answer.regions);
            });
        case Kind::Profiles: {
            const auto sink = MakeSink<tuva::IProfilesResultSink>(
                request, telling(&IRegionsRequesterEvents::OnAvailableProfilesReceived));
            return client->RequestAvailableProfiles(sink.get(), operation);
        }
        case Kind::Features: {
            const auto sink = MakeSink<tuva::IFeaturesResultSink>(
                request, telling(&IFeaturesRequesterEvents::OnFeaturesReceived));
            return client->RequestFeatures(sink.get(), operation);
        }
        case Kind::KnownProblems: {
            const auto sink = MakeSink<tuva::IKnownProblemsResultSink>(
                request, telling(&IKnownProblemsRequesterEvents::OnKnownProblemsReceived));
            return client->RequestProblems(std::get<KnownProblemsParams>(request.key), sink.get(), operation);
        }
        case Kind::VpnProviderSettings: {
            const auto sink = MakeSink<tuva::IProviderSettingsResultSink>(
                request, telling(&IVpnProviderSettingsRequesterEvents::OnSettingsReceived));
            return client->RequestProviderSettings(std::get<ProviderSettingsParams>(request.key), sink.get(),
                                                   operation);
        }
        default:
            return tuva::eInvalidArgument;
    }
}

// --- Answers and failures, on the client's threads ----------------------------------------------------

template <class Tell>
void InfraRequests::OnResult(Request& request, Ticket ticket, Tell tell) {
    std::scoped_lock callback(callbackLock_);
    if (IsStopping()) return;
    {
        std::scoped_lock lock(request.lock);
        TUVA_TRACE(tracer(), 700) << GetName(request.kind) << " request successfully completed";
        request.End(ticket);
        if (request.scheduler) request.scheduler->Reset();
    }
    tell();
}

void InfraRequests::OnError(Request& request, Ticket ticket, result_t error) {
    std::scoped_lock callback(callbackLock_);
    if (IsStopping()) return;
    bool retryScheduled = false;
    // Without a timer there is no retry, but those who wait still hear of the failure.
    std::ignore = tuva::Guarded(tracer(), [&] {
        std::scoped_lock lock(request.lock);
        request.End(ticket);
        if (!request.scheduler) CreateScheduler(request);
        retryScheduled = IsRetryable(error) && request.scheduler->TryToScheduleRequest();
    });
    TUVA_TRACE(tracer(), 500) << "[" << GetName(request.kind)
                              << "] request failed with rc = " << ResultToString(error) << " | "
                              << (retryScheduled ? "Schedule" : "Don't schedule") << " new request";
    Publish(request.kind, error, retryScheduled);
}

void InfraRequests::CreateScheduler(Request& request) {
    const RetryNames& names = *std::ranges::find(kRetryNames, request.kind, &RetryNames::kind);
    auto repeat = MakeCallback(facade_.GetWeakSelf(), [this, &request, call = names.call] {
        std::ignore = tuva::TraceFailure(tuva::ModuleTracer(), Start(request.kind, request.key), call);
    });
    request.scheduler =
        std::make_unique<InfraRequestScheduler>(*facade_.context().locator, tracer(), names.scheduler,
                                                std::move(repeat), kMaxRequestDelay, kMaxRetriesPeriod);
}

void InfraRequests::Publish(Kind kind, result_t error, bool retryScheduled) {
    std::ignore = tuva::Guarded(tracer(), [&] {
        return facade_.Get<vesp::IInfraRequestErrorPublisher>().PublishError(
            {.request = kind, .error = tuva::Code(error), .retryScheduled = retryScheduled});
    });
}

// --- Cancelling and hurrying --------------------------------------------------------------------------

void InfraRequests::Cancel(Kinds kinds) {
    for (Request* request : Select(kinds)) {
        std::unique_lock lock(request->lock);
        const auto scheduler = std::move(request->scheduler);
        const auto unanswered = std::exchange(request->unanswered, {});
        request->isInFlight = false;
        lock.unlock();  // a retry that is running needs it

        if (scheduler) scheduler->Stop();
        for (const auto& [ticket, operation] : unanswered) {
            const result_t result = operation->Cancel();
            TUVA_TRACE(tracer(), 700) << "Cancel request, rc: " << result;
        }
    }
}

void InfraRequests::CancelForStop(Kinds kinds) {
    {
        std::scoped_lock callback(callbackLock_);
        stopped_ = true;
    }
    Cancel(kinds);
}

void InfraRequests::RetryNow(Kinds kinds) {
    for (Request* request : Select(kinds)) {
        std::scoped_lock lock(request->lock);
        if (!request->scheduler || !request->scheduler->HasAttempts()) continue;
        request->scheduler->Reset();
        request->isInFlight = false;  // that call may hang on the network that was
        if (tuva::Expect(tracer(), request->scheduler->TryToScheduleRequest(),
                         "request.scheduler->TryToScheduleRequest()"))
            TUVA_TRACE(tracer(), 800) << GetName(request->kind) << " request scheduled";
    }
}

void InfraRequests::RetryRefused(Kinds kinds) {
    for (Request* request : Select(kinds))
        if (request->isRefused) std::ignore = Start(request->kind, request->key);
}

}  // namespace bl::vpn
