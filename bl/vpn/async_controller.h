// Controllers for requests that are answered through a callback.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "tuva/exception.h"
#include "tuva/expect.h"
#include "tuva/host/async_controller.h"
#include "tuva/windows/sync.h"

namespace bl::vpn {

template <class Callback>
class AsyncController final : public tuva::Implements<tuva::IAsyncController> {
public:
    explicit AsyncController(Callback* callback) : callback_(callback) {
        tuva::Check(over_.Create(/*autoReset=*/false));
    }

    tuva::result_t Wait() override { return over_.Wait(); }
    tuva::result_t WaitFor(std::uint32_t milliseconds) override { return over_.Wait(milliseconds); }
    tuva::result_t Cancel() override {
        End([](Callback&) {});
        return tuva::sOk;
    }

    // Traces exceptions of the callback instead of passing them on.
    template <class Answer>
    void Complete(tuva::result_t (Callback::*receive)(const Answer&), const Answer& answer) {
        End([&](Callback& callback) {
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { return (callback.*receive)(answer); });
        });
    }

private:
    // Holds the lock during the call, so that no call is running once `Cancel` returns.
    void End(const auto& call) {
        tuva::InterfacePtr<Callback> callback;
        std::scoped_lock lock(lock_);
        callback = std::move(callback_);
        if (callback) call(*callback);
        std::ignore = over_.Set();
    }

    std::recursive_mutex lock_;  // the callback may call `Cancel`
    tuva::InterfacePtr<Callback> callback_;
    tuva::windows::Event over_;
};

// The answering side's reference to a controller. Releasing it without an answer, as when the pool has closed
// or the logic is destroyed, cancels the request, so that no caller waits forever.
template <class Callback>
using Caller = std::shared_ptr<AsyncController<Callback>>;

// Creates a request's controller. Returns null if an argument is invalid.
template <class Callback>
Caller<Callback> AdmitCaller(tuva::ITracer* tracer, Callback* callback,
                             tuva::InterfacePtr<tuva::IAsyncController>& controller) {
    if (!tuva::Expect(tracer, callback != nullptr, "callback") ||
        !tuva::Expect(tracer, !controller, "controller && !*controller"))
        return nullptr;
    const auto made = tuva::Make<AsyncController<Callback>>(callback);
    Caller<Callback> caller(made.get(), [made](auto*) { std::ignore = made->Cancel(); });
    controller = made;
    return caller;
}

// Returns a task that answers the callers in order.
template <class Callback, class Answer>
auto Answering(std::vector<Caller<Callback>> callers, tuva::result_t (Callback::*receive)(const Answer&),
               Answer answer) {
    return [callers = std::move(callers), receive, answer = std::move(answer)] {
        for (const auto& caller : callers) caller->Complete(receive, answer);
    };
}

}  // namespace bl::vpn
