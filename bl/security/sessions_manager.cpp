// Connects requests to the prompt host of their session, one at a time. A local session has a host only while
// it has requests. The host is another process that may hang, so never call it with `mutex_` held.
#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "bl/core/package.h"
#include "bl/crypto/operation.h"
#include "caller.h"
#include "prompt_host.h"
#include "tuva/host/authentication_services.h"
#include "tuva/host/threads.h"
#include "winapi/sessions.h"

namespace huxwend_common::secure_desktop {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;
using tuva::windows::Event;
using Host = InterfacePtr<ISecureDesktopSession>;
using Process = PromptHostProgram::Process;

constexpr std::uint32_t kLocalKeepAlive = 120'000, kRemoteKeepAlive = 3'600'000;  // ms

class SecureDesktopSession;
using Record = InterfacePtr<SecureDesktopSession>;

class SecureDesktopSessionsManager final
    : public tuva::Implements<ISecureDesktopSessionRegistry, ISecureDesktopSessions> {
public:
    static constexpr tuva::ClassId kClassId{0xCB314CFD};

    explicit SecureDesktopSessionsManager(tuva::IServiceLocator& locator);

    result_t Create(SessionId id, InterfacePtr<ISecureDesktopSession>& session) override;
    result_t RemoveSession(SessionId id) override;
    result_t RemoveSessions() override;
    result_t RegisterSession(ISecureDesktopSession* host,
                             InterfacePtr<ISecureDesktopSessionKeepAlive>& keepAlive) override;

    result_t Ping(SecureDesktopSession& record);
    result_t UnregisterSession(SecureDesktopSession& record);
    void OnSessionTimeout(SecureDesktopSession& record);
    void RemoveSessionRequest(SecureDesktopSession& record, const Event& request);

    tuva::ITracer* tracer() const { return tracer_.get(); }

private:
    void AddSessionRequest(SessionId id, const Event& request, Record& record);
    Host GetSecureDesktopSession(SecureDesktopSession& record, const Event& request);
    void EndSession(SecureDesktopSession& record, Host host);
    void CloseHost(SecureDesktopSession& record);

    // Called with `mutex_` held
    Record FindSession(SessionId id) const;
    Record AddSession(const Operation& operation, SessionId id);
    bool IsListed(const SecureDesktopSession& record) const;
    void KeepAlive(SecureDesktopSession& record);
    [[nodiscard]] Host Remove(SecureDesktopSession& record);

    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITimer> timer_;
    const std::shared_ptr<const ISecureDesktopHelpers> helpers_;
    const PromptHostProgram program_;
    std::mutex mutex_;
    std::vector<Record> sessions_;
};

using Manager = SecureDesktopSessionsManager;

class SecureDesktopSession final : public tuva::Implements<tuva::IRunnable, ISecureDesktopSessionKeepAlive> {
public:
    SecureDesktopSession(Manager& manager, SessionId id) : id(id), manager_(&manager) {}

    int Run() override { return manager_->OnSessionTimeout(*this), 0; }
    result_t Ping() override { return manager_->Ping(*this); }
    result_t UnregisterSession() override { return manager_->UnregisterSession(*this); }

    bool IsLocal() const { return !(id & kRemoteSession); }
    void WakeFirstRequest() const {
        if (!requests.empty()) std::ignore = requests.front()->Set();
    }

    const SessionId id;
    // Guarded by the manager's `mutex_`
    std::deque<const Event*> requests;  // events that wake them; only the first may use the host
    Host host;
    std::uint32_t hostProcessId = 0;
    Process hostProcess;  // set once the host has registered

private:
    const InterfacePtr<Manager> manager_;
};

// One request. Its destructor removes it from the queue.
class ScopedSecureDesktopSession final : public tuva::Implements<ISecureDesktopSession> {
public:
    explicit ScopedSecureDesktopSession(Manager& manager) : manager_(&manager) {
        tuva::Check(wakeUp.Create(false));
        Operation(manager.tracer(), kName, __func__).Trace("call");
    }
    ~ScopedSecureDesktopSession() override {
        const ScopedOperation operation(manager_->tracer(), kName, __func__);
        host.reset();
        if (record) manager_->RemoveSessionRequest(*record, wakeUp);
    }

    result_t RequestSecureDesktop(Reason reason, bool showOption, bool displayOption,
                                  const char16_t* additionalInfo, std::int32_t& verdict,
                                  std::int64_t& timeToLive) override {
        return Forward(__func__, &ISecureDesktopSession::RequestSecureDesktop, reason, showOption,
                       displayOption, additionalInfo, verdict, timeToLive);
    }
    result_t RequestSecureDesktopWithPassword(Reason reason, bool showOption, bool displayOption,
                                              const char16_t* additionalInfo,
                                              std::u16string_view keyboardToggle,
                                              tuva::any_struct_t& credentials, std::int32_t& verdict,
                                              std::int64_t& timeToLive) override {
        return Forward(__func__, &ISecureDesktopSession::RequestSecureDesktopWithPassword, reason, showOption,
                       displayOption, additionalInfo, keyboardToggle, credentials, verdict, timeToLive);
    }
    result_t RequestSecureDesktopWithAdminPassword(std::int32_t& verdict, bool displayOption) override {
        return Forward(__func__, &ISecureDesktopSession::RequestSecureDesktopWithAdminPassword, verdict,
                       displayOption);
    }
    result_t CancelSecureDesktop() override {
        return Forward(__func__, &ISecureDesktopSession::CancelSecureDesktop);
    }

    Event wakeUp;
    Record record;
    Host host;

private:
    static constexpr char kName[] = "secure_desktop::ScopedSecureDesktopSession";

    template <class Call, class... Arguments>
    result_t Forward(const char* name, Call call, Arguments&... arguments) {
        const ScopedOperation operation(manager_->tracer(), kName, name);
        return operation.Run([&] { return host ? (host.get()->*call)(arguments...) : tuva::eInvalidState; });
    }

    const InterfacePtr<Manager> manager_;
};

void Cancel(tuva::ITracer* tracer, Host host) {
    if (host) std::ignore = tuva::Guarded(tracer, [&] { return host->CancelSecureDesktop(); });
}

bool IsCaller(std::uint32_t processId) {
    winapi::ULONG caller = 0;
    return winapi::I_RpcBindingInqLocalClientPID(nullptr, &caller) == 0 && caller == processId;
}

SecureDesktopSessionsManager::SecureDesktopSessionsManager(tuva::IServiceLocator& locator)
    : tracer_(tuva::Get<tuva::ITracer>(locator)),
      locator_(&locator),
      timer_(tuva::Get<tuva::ITimer>(locator)),
      helpers_(CreateSecureDesktopHelpers(locator)),
      program_(locator, tracer()) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
}

// --- List of sessions ---------------------------------------------------------------------------------

Record Manager::FindSession(SessionId id) const {
    const auto found =
        std::ranges::find_if(sessions_, [&](const Record& record) { return record->id == id; });
    Operation(tracer(), kSessionsManager, __func__)
        .Trace("sessionId = ", id, "; found = ", found != sessions_.end() ? "yes" : "no");
    return found != sessions_.end() ? *found : nullptr;
}

Record Manager::AddSession(const Operation& operation, SessionId id) {
    operation.Trace("add new session: session id = ", id);
    return sessions_.emplace_back(tuva::Make<SecureDesktopSession>(*this, id));
}

bool Manager::IsListed(const SecureDesktopSession& record) const {
    return std::ranges::count(sessions_, &record, &Record::get) != 0;
}

void Manager::KeepAlive(SecureDesktopSession& record) {
    tuva::Check(timer_->Set(&record, record.IsLocal() ? kLocalKeepAlive : kRemoteKeepAlive));
}

// The caller must keep a reference to the record, and cancel the host.
Host Manager::Remove(SecureDesktopSession& record) {
    Operation(tracer(), kSessionsManager, "RemoveSession").Trace("call");
    record.WakeFirstRequest();
    std::erase_if(sessions_, [&](const Record& listed) { return listed.get() == &record; });
    return std::move(record.host);
}

// Call this after Remove. The timer and the process stay until the host has handled its cancellation: if it
// hangs, the timeout terminates it.
void Manager::EndSession(SecureDesktopSession& record, Host host) {
    Cancel(tracer(), std::move(host));
    std::ignore = timer_->CancelAndWait(&record);
    CloseHost(record);
}

void Manager::CloseHost(SecureDesktopSession& record) {
    std::unique_lock lock(mutex_);
    const Process process = std::move(record.hostProcess);
    lock.unlock();
    if (process) program_.CloseHostProcess(process);
}

// --- Requests -----------------------------------------------------------------------------------------

result_t Manager::Create(SessionId id, InterfacePtr<ISecureDesktopSession>& session) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        const auto request = tuva::Make<ScopedSecureDesktopSession>(*this);
        AddSessionRequest(id, request->wakeUp, request->record);
        request->host = GetSecureDesktopSession(*request->record, request->wakeUp);
        session = request;
    });
}

void Manager::AddSessionRequest(SessionId id, const Event& request, Record& record) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    {
        std::scoped_lock lock(mutex_);
        record = FindSession(id);
        if (record) {
            operation.Trace("reuse session: session id = ", id);
        } else {
            record = AddSession(operation, id);
        }
        record->requests.push_back(&request);
        if (record->requests.size() == 1) return;
    }
    tuva::Check(request.Wait());
}

Host Manager::GetSecureDesktopSession(SecureDesktopSession& record, const Event& request) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    std::unique_lock lock(mutex_);
    if (!IsListed(record)) return nullptr;
    KeepAlive(record);
    if (record.host) return record.host;

    Process process;
    if (record.IsLocal()) {
        const tuva::windows::RevertToSelfScope asService;
        tuva::Check(request.Reset());  // still set if this request had to wait
        // Hold the lock, even while the product's extension is called: the host may register at once, and its
        // process ID must be known by then.
        process = program_.CreateHostProcess(asService.caller(), static_cast<std::uint32_t>(record.id),
                                             record.hostProcessId);
        operation.Trace("process attached to session: session id = ", record.id);
        lock.unlock();
        tuva::Check(request.Wait());
        lock.lock();
    }
    if (!IsListed(record) || !record.host) throw tuva::CheckResultFailedException(tuva::eUnexpected);
    record.hostProcess = std::move(process);
    return record.host;
}

void Manager::RemoveSessionRequest(SecureDesktopSession& record, const Event& request) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    TUVA_TRACE(tracer(), 700) << "session id = " << record.id;
    std::unique_lock lock(mutex_);
    const bool hadItsTurn = !record.requests.empty() && record.requests.front() == &request;
    std::erase(record.requests, &request);
    if (hadItsTurn) record.WakeFirstRequest();
    if (!record.requests.empty() || !record.IsLocal()) return;
    const bool listed = IsListed(record);
    Host host = Remove(record);
    lock.unlock();
    if (listed) return EndSession(record, std::move(host));
    CloseHost(record);
}

// --- Prompt hosts -------------------------------------------------------------------------------------

result_t Manager::RegisterSession(ISecureDesktopSession* host,
                                  InterfacePtr<ISecureDesktopSessionKeepAlive>& keepAlive) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        if (!host) return tuva::eInvalidArgument;
        const SessionId id = helpers_->GetSessionId(false);
        operation.Trace("registering secure desktop: session = ", id);
        Host other(host);  // later the previous host, which is released outside the lock
        std::scoped_lock lock(mutex_);
        Record record = FindSession(id);
        if (!record && !(id & kRemoteSession)) return operation.Trace("session not found"), tuva::eNotFound;
        if (!record) record = AddSession(operation, id);
        if (record->IsLocal() && !IsCaller(record->hostProcessId)) return tuva::eAccessDenied;
        KeepAlive(*record);
        std::swap(record->host, other);
        operation.Trace(" session count = ", record->requests.size());
        record->WakeFirstRequest();
        keepAlive = record;
        return tuva::sOk;
    });
}

result_t Manager::Ping(SecureDesktopSession& record) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        operation.Trace("session = ", record.id);
        std::scoped_lock lock(mutex_);
        if (IsListed(record)) return KeepAlive(record), tuva::sOk;
        operation.Trace("secure desktop session not found", record.id);
        return tuva::eNotFound;
    });
}

// The host exits by itself. Don't wait for its process, which is making this call.
result_t Manager::UnregisterSession(SecureDesktopSession& record) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        operation.Trace("unregistering secure desktop: session = ", record.id);
        std::unique_lock lock(mutex_);
        if (!IsListed(record))
            return operation.Trace("not found sessions: session id = ", record.id), tuva::eNotFound;
        Host host = Remove(record);
        lock.unlock();
        Cancel(tracer(), std::move(host));
        std::ignore = timer_->CancelAndWait(&record);
        return tuva::sOk;
    });
}

void Manager::OnSessionTimeout(SecureDesktopSession& record) {
    const Operation operation(tracer(), kSessionsManager, __func__);
    operation.Trace("session id = ", record.id);
    std::ignore = operation.Run([&] {
        if (!record.IsLocal())
            return operation.TraceAt(500, "Remote session timeout, session id = ", record.id);
        tuva::Check(tuva::Get<tuva::IProductExtensions>(*locator_)->OnPromptHostTimeout());
    });

    std::unique_lock lock(mutex_);
    Host host;
    if (record.requests.empty()) {
        host = Remove(record);
        std::ignore = timer_->Cancel(&record);  // a ping may have just restarted it
    } else {
        host = std::move(record.host);
        record.WakeFirstRequest();
    }
    const Process process = std::move(record.hostProcess);
    lock.unlock();
    Cancel(tracer(), std::move(host));
    if (process) program_.CloseHostProcess(process);
}

// --- Called by the hosting service --------------------------------------------------------------------

result_t Manager::RemoveSession(SessionId id) {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        operation.Trace("unregistering secure desktop for session: ", id);
        if (!std::in_range<std::uint32_t>(id))
            throw tuva::ResultCodeException(tuva::eBadCast, u"bad numeric conversion: positive overflow");
        std::unique_lock lock(mutex_);
        const Record record = FindSession(id);
        if (!record) return;
        Host host = Remove(*record);
        lock.unlock();
        EndSession(*record, std::move(host));
    });
}

result_t Manager::RemoveSessions() {
    const ScopedOperation operation(tracer(), kSessionsManager, __func__);
    return operation.Run([&] {
        for (std::unique_lock lock(mutex_); !sessions_.empty(); lock.lock()) {
            const Record record = sessions_.front();
            Host host = Remove(*record);
            lock.unlock();
            EndSession(*record, std::move(host));
        }
    });
}

}  // namespace
}  // namespace huxwend_common::secure_desktop

namespace bl::security {
using product_platform::ServiceObject;
extern const ServiceObject kSecureDesktopSessionsManager =
    ServiceObject::Of<huxwend_common::secure_desktop::SecureDesktopSessionsManager>();
}  // namespace bl::security
