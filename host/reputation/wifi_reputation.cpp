/*
 * Answers the product's questions about Wi-Fi networks from a table of prepared responses.
 * `SendRequest` makes an `Operation` for each request and either ends it at once or, in silent
 * mode, keeps it until `CancelAll`. The callback is told later, by a task on the thread pool. The
 * mutex in `Answers` guards the table and also the service's own flags, its last request and its
 * unanswered operations.
 */
#include "host/reputation/wifi_reputation.h"

#include "host/framework/call.h"
#include "host/process/host.h"
#include "host/reputation/zeph_client.h"
#include "tuva/windows/sync.h"

namespace host {

using tuva::result_t;
using Callback = tuva::IZephWifiReputationCallback;
using Response = tuva::WiFiNetworkReputationResponse;

struct ZephWifiReputation::Answers {
    // Takes no lock, so the caller must hold `mutex`. A network without an entry gets a response
    // flagged `kNoVerdict`, not an error.
    Response Of(const tuva::string8_t& ssid) const {
        const auto known = bySsid.find(ssid);
        return known != bySsid.end() ? known->second : Response{.flags = Response::kNoVerdict};
    }

    std::mutex mutex;
    std::map<tuva::string8_t, Response> bySsid;
};

class ZephWifiReputation::Operation final : public tuva::Implements<tuva::IZephOperation> {
public:
    Operation(tuva::InterfacePtr<tuva::IThreadPool> pool, Callback& callback)
        : pool_(std::move(pool)), callback_(&callback) {
        tuva::Check(ended_.Create(false));
    }

    void Complete(const Response& response) {
        End([response](Callback& callback) { return callback.OperationCompleted(response); });
    }
    void Fail(result_t error) {
        End([error](Callback& callback) { return callback.OperationFailed(error); });
    }

    result_t Wait() override { return ended_.Wait(); }
    result_t WaitFor(std::uint32_t milliseconds) override {
        const result_t result = ended_.Wait(milliseconds);
        // `sFalse` here means that the time ran out; it is turned into an error code of its own.
        return result == tuva::sFalse ? tuva::eOperationTimeout : result;
    }
    void Cancel() override { Fail(tuva::eOperationCancelled); }

private:
    // Only the first call counts. Releases the callback, an object of the module, before waits end.
    void End(std::function<result_t(Callback&)> tell) {
        // The exchange lets exactly one caller through, so a `Cancel` after `Complete` has no
        // effect and the callback hears one result.
        if (ending_.exchange(true)) return;
        // The task holds a reference to the operation, which therefore outlives a caller that
        // drops it early.
        const auto task = tuva::Make<Call>([self = tuva::InterfacePtr(this), tell = std::move(tell)] {
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { return tell(*self->callback_); });
            self->callback_.reset();
            // Set last: whoever returns from a wait finds the callback already told and released.
            std::ignore = self->ended_.Set();
        });
        tuva::Check(pool_->AddTask(task.get()));
    }

    const tuva::InterfacePtr<tuva::IThreadPool> pool_;
    tuva::InterfacePtr<Callback> callback_;
    std::atomic<bool> ending_ = false;
    tuva::windows::Event ended_;
};

ZephWifiReputation::ZephWifiReputation(Host& host)
    : client_(host.Get<ZephClient>()), answers_(host.world.Get<Answers>()) {
    tuva::Check(host.pools->CreateThreadPool({}, pool_));
}

ZephWifiReputation::~ZephWifiReputation() {
    // Cancelling comes first, since it queues the last tasks; the wait then covers them too.
    CancelAll();
    std::ignore = pool_->WaitForAllTasks();
}

void ZephWifiReputation::SetAnswer(std::string_view ssid, const Response& answer) {
    std::scoped_lock lock(answers_.mutex);
    answers_.bySsid[tuva::string8_t(ssid)] = answer;
}

// Affects later requests only. Operations already held back stay unanswered until `CancelAll`,
// even when silence ends.
void ZephWifiReputation::SetSilent(bool silent) {
    std::scoped_lock lock(answers_.mutex);
    silent_ = silent;
}

std::optional<tuva::WiFiNetworkReputationRequest> ZephWifiReputation::lastRequest() const {
    std::scoped_lock lock(answers_.mutex);
    return lastRequest_;
}

void ZephWifiReputation::CancelAll() {
    std::scoped_lock lock(answers_.mutex);
    // Set under the same lock that `SendRequest` takes, so no operation can join `unanswered_`
    // after it has been emptied here.
    closed_ = true;
    for (const auto& operation : std::exchange(unanswered_, {})) operation->Cancel();
}

result_t ZephWifiReputation::SendRequest(const tuva::WiFiNetworkReputationRequest& request, std::uint32_t,
                                         Callback* callback, tuva::InterfacePtr<tuva::IZephOperation>& out) {
    if (!callback) return tuva::eInvalidArgument;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const auto operation = tuva::Make<Operation>(pool_, *callback);
        // Asked before locking, so the client's own mutex and the agreement service aren't used
        // under `answers_.mutex`.
        const bool available = client_.GetStatus() == 0;
        std::scoped_lock lock(answers_.mutex);
        // Handed out before the operation can end, so the caller gets it even when the request is
        // refused. Refusals reach the caller through the callback.
        out = operation;
        if (closed_) return operation->Cancel();
        if (!available) return operation->Fail(tuva::eNetworkError);
        lastRequest_ = request;
        if (silent_) return unanswered_.push_back(operation);
        operation->Complete(answers_.Of(request.networkDescriptor.ssid));
    });
}

}  // namespace host
