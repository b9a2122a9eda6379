/*
 * Sends the agreement statistics once from a timer and reports the result to an optional
 * completion. StatisticSendTask is the service object; it owns the timer and forwards its calls to
 * Sending, which holds the state and is what the timer runs. Stop is final: a later Start is
 * refused, and a run that hasn't passed its check does nothing. The lock covers the state, but not
 * the send or the completion.
 */
#include "bl/agreements/statistic_send_task.h"

#include "bl/agreements/agreements_manager.h"
#include "bl/core/package.h"
#include "diagnostics.h"
#include "tuva/host/threads.h"

namespace licensing::agreements {
namespace {

using tuva::result_t;

constexpr std::uint32_t kDelayMs = 100;

// Everything that the timer's call needs. The timer holds this object, because the completion may release the
// task during the call.
class Sending final : public tuva::Implements<tuva::IRunnable> {
public:
    Sending(tuva::IServiceLocator& locator, const void* task) : own_(locator), task_(task) {}

    void TraceCreation() const {
        AGREEMENTS_TRACE(own_.tracer.get(), 700)
            << "Agreement statistic send task created at address " << task_;
    }

    result_t Start(tuva::ITimer& timer, tuva::InterfacePtr<ITaskCompletion> completion) {
        TraceCall("Start");
        std::scoped_lock lock(lock_);  // held during Set, so that Cancel comes after it
        // The old completion moves into the parameter, which outlives the lock. So its release
        // can't run code under the lock.
        std::swap(completion_, completion);
        return stopped_ ? tuva::eInvalidState : timer.Set(this, kDelayMs);
    }

    void Stop(tuva::ITimer& timer) {
        TraceCall("Stop");
        {
            std::scoped_lock lock(lock_);
            // Set before Cancel: a later Start sees the flag, and an earlier one has already set
            // the timer, so Cancel finds it.
            stopped_ = true;
        }
        std::ignore = timer.Cancel(this);
    }

    int Run() override {
        std::unique_lock lock(lock_);
        if (stopped_) return 0;  // the timer had already begun
        // The send may take long, and Start and Stop need the lock meanwhile.
        lock.unlock();

        TraceCall("TimerCallback");
        const result_t result = Guard(own_.tracer.get(), "StatisticSendTask::TimerCallback", [&] {
            // Fetched for each run, so a missing manager fails only the send, not the creation of
            // the task.
            const auto manager =
                Require<IAgreementsManager>(*own_.locator, "Failed to get AgreementsManager");
            return Query<IAgreementsStatisticsSender>(*manager)->SendAgreementsStatistics();
        });
        lock.lock();
        // The copy keeps the completion alive while it is called without the lock, so it may call
        // Start or Stop. A Stop during the send doesn't suppress this call.
        const auto completion = completion_;
        lock.unlock();
        if (completion) std::ignore = completion->OnCompleted({result, {}});
        return 0;
    }

private:
    void TraceCall(const char* operation) const {
        AGREEMENTS_TRACE(own_.tracer.get(), 700)
            << "licensing::agreements::StatisticSendTask::" << operation << ", " << task_;
    }

    const tuva::ObjectEnvironment own_;
    const void* const task_;  // for traces
    std::mutex lock_;         // guards the rest
    bool stopped_ = false;
    tuva::InterfacePtr<ITaskCompletion> completion_;
};

class StatisticSendTask final : public tuva::Implements<IStatisticSendTask> {
public:
    static constexpr tuva::ClassId kClassId{0xD02D11A3};

    explicit StatisticSendTask(tuva::IServiceLocator& locator)
        : sending_(tuva::Make<Sending>(locator, this)),
          timer_(Require<tuva::ITimer>(locator, "Failed to obtain the timer interface")) {
        sending_->TraceCreation();
    }
    ~StatisticSendTask() override {
        sending_->Stop(*timer_);
        // Stop doesn't wait for a run that has already begun, so this does.
        std::ignore = timer_->CancelAndWait(sending_.get());
    }

    result_t Start(tuva::IObject*, ITaskCompletion* completion) override {
        return sending_->Start(*timer_, tuva::InterfacePtr(completion));
    }
    result_t Stop() override { return sending_->Stop(*timer_), tuva::sOk; }

private:
    const tuva::InterfacePtr<Sending> sending_;
    const tuva::InterfacePtr<tuva::ITimer> timer_;
};

}  // namespace

extern const product_platform::ServiceObject kStatisticSendTask =
    product_platform::ServiceObject::Of<StatisticSendTask>();

}  // namespace licensing::agreements
