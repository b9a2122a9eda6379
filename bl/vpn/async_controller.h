// Callers who are answered later, through a callback.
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

    // What the callback throws is traced, and goes no further.
    template <class Answer>
    void Complete(tuva::result_t (Callback::*receive)(const Answer&), const Answer& answer) {
        End([&](Callback& callback) {
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { return (callback.*receive)(answer); });
        });
    }

private:
    // The lock is held during the call, so that who has cancelled knows that none is under way.
    void End(const auto& call) {
        tuva::InterfacePtr<Callback> callback;
        std::scoped_lock lock(lock_);
        callback = std::move(callback_);
        if (callback) call(*callback);
        std::ignore = over_.Set();
    }

    std::recursive_mutex lock_;  // a callback may cancel
    tuva::InterfacePtr<Callback> callback_;
    tuva::windows::Event over_;
};

// The answering side's hold on a controller. When that ends without an answer, because the pool has closed or
// the logic has gone, the request is cancelled: nobody waits for ever.
template <class Callback>
using Caller = std::shared_ptr<AsyncController<Callback>>;

// Hands out the controller of a new request. Null for bad arguments.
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

// A task that answers them in their order.
template <class Callback, class Answer>
auto Answering(std::vector<Caller<Callback>> callers, tuva::result_t (Callback::*receive)(const Answer&),
               Answer answer) {
    return [callers = std::move(callers), receive, answer = std::move(answer)] {
        for (const auto& caller : callers) caller->Complete(receive, answer);
    };
}

}  // namespace bl::vpn
