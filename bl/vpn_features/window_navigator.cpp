// Forwards window requests to the user interfaces in order. If there is none, waits for one for a limited
// time. The timer does the waiting, so that it blocks neither a thread nor the shutdown.
#include "bl/vpn_features/window_navigator.h"

#include <deque>

#include "bl/core/autotest.h"
#include "bl/core/logic.h"
#include "bl/core/logic_callback.h"
#include "bl/notifications/ui_sessions.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

using Navigators = std::vector<tuva::InterfacePtr<IUiWindowNavigator>>;

constexpr std::uint32_t kPauseMs = 100;
// The first attempt comes at once and each later one after a pause, so 600 attempts of 100 ms take
// about one minute.
constexpr int kAttempts = 600;  // twice as many in automated tests

const char* GetName(UiWindow window) {
    if (window == UiWindow::MainWindow) return "MainWindow";
    return window == UiWindow::SettingsWindow ? "SettingsWindow" : "unknown window";
}

// Handles one request at a time. The front of `requests_` is the current one and stays there
// during its wait, and removing it starts the next.
class UiWindowNavigator final
    : public Logic<UiWindowNavigator, WithPipeline, Requires<IUiServiceLocatorProvider>, Uses<tuva::ITimer>,
                   Publishes<IUiWindowNavigator>> {
public:
    static constexpr tuva::ClassId kClassId{0x4D151799};
    static constexpr char kName[] = "UiWindowNavigator";
    using Logic::Logic;

    // Returns before the window is opened. The caller doesn't learn whether a user interface was
    // found or refused the request; that is only traced.
    result_t NavigateTo(UiWindow window) override {
        TUVA_TRACE(tracer(), 700) << "Navigate to " << GetName(window);
        return Guarded([&] {
            std::ignore = PushSequentialTask([this, window] {
                requests_.push_back(window);
                // A size of 1 means that nothing is in progress. Otherwise the task in `EndWait`
                // starts this request in its turn, and a second wait would break the order.
                if (requests_.size() == 1) Begin();
            });
        });
    }

    void Shutdown() override {
        {
            std::scoped_lock lock(generalLock_);
            isShutDown_ = true;
        }
        // The flag comes first: `Pause` checks it under the same lock, so the timer can't be set
        // again after this call. The lock must be released by now, or a callback waiting for it in
        // `Pause` would never finish.
        if (auto* const timer = Find<tuva::ITimer>()) std::ignore = timer->CancelAndWait(afterPause_.get());
        Logic::Shutdown();
    }

private:
    // --- Waiting for a user interface: on the pipeline, then on the timer's threads, never concurrently

    void Begin() {
        attemptsLeft_ = kAttempts * (ShouldSkipRemoteConnectionCheck(context().environment.get()) ? 2 : 1);
        Attempt();
    }

    // Only the two errors for a missing interface lead to another pause. Success and other errors
    // end the wait at once, as does a pause that can't begin.
    void Attempt() {
        Navigators navigators;
        lastResult_ = Guarded([&] { navigators = GetSessionInterfaces(); });
        const bool isMissing = lastResult_ == tuva::eInterfaceNotSupported || lastResult_ == tuva::eNotFound;
        if (!isMissing || !Pause()) EndWait(std::move(navigators));
    }

    bool Pause() {
        std::scoped_lock lock(generalLock_);
        // Once the timer is set, `AfterPause` may already run on another thread. The caller must
        // not touch the waiting state after a success.
        return !IsStopping() && !isShutDown_ &&
               Succeeded(Guarded([&] { return Get<tuva::ITimer>().Set(afterPause_.get(), kPauseMs); }));
    }

    void AfterPause() {
        TUVA_TRACE(tracer(), 800) << "Wait active session interfaces";
        // With 600 attempts, the 600th pause brings the counter to 0 and ends the wait.
        // `lastResult_` then still holds the error, so nothing is forwarded.
        --attemptsLeft_ > 0 ? Attempt() : EndWait({});
    }

    void EndWait(Navigators navigators) {
        // Returns to the pipeline, the only place where `requests_` may be used. The result is
        // copied, because the next request's attempts overwrite the member.
        std::ignore = PushSequentialTask([this, rc = lastResult_, navigators = std::move(navigators)] {
            if (Succeeded(TUVA_TRY(tracer(), rc))) Forward(requests_.front(), navigators);
            requests_.pop_front();
            // The next request gets the full number of attempts again, however long this one
            // waited.
            if (!requests_.empty()) Begin();
        });
    }

    Navigators GetSessionInterfaces() {
        tuva::vector_t<UiServiceLocator> uis;
        tuva::Check(Get<IUiServiceLocatorProvider>().GetLocators(IUiWindowNavigator::kIid, 0, uis));
        Navigators navigators;
        for (const UiServiceLocator& ui : uis) {
            tuva::InterfacePtr<IUiWindowNavigator> navigator;
            // A user interface without window support is traced and skipped. If none has it, the
            // list is empty but the result is a success, so the wait ends.
            if (const result_t error = GetInterfaceNoThrow(*ui.locator, navigator); Failed(error)) {
                TUVA_TRACE(tracer(), 300) << "GetSessionInterfaces: Failed to get interface -  "
                                          << IUiWindowNavigator::kIid << ", error -" << error;
            } else {
                navigators.push_back(std::move(navigator));
            }
        }
        return navigators;
    }

    void Forward(UiWindow window, const Navigators& navigators) {
        for (const auto& navigator : navigators) {
            // Guarded one by one, so that a failing user interface doesn't keep the request from
            // the rest.
            if (const result_t result = Guarded([&] { return navigator->NavigateTo(window); });
                Failed(result)) {
                TUVA_TRACE(tracer(), 300) << GetName(window) << " navigate error " << result;
            } else {
                TUVA_TRACE(tracer(), 700) << "Navigated to " << GetName(window);
            }
        }
    }

    std::deque<UiWindow> requests_;  // used only on the pipeline
    // This and `lastResult_` need no lock, because the steps of a wait follow one another even
    // when they change threads.
    int attemptsLeft_ = 0;
    result_t lastResult_ = tuva::sOk;
    bool isShutDown_ = false;  // guarded by `generalLock_`

    // Holds the navigator weakly: the navigator owns this callback, and a strong reference back
    // would keep both alive forever.
    const tuva::InterfacePtr<tuva::IRunnable> afterPause_ =
        MakeCallback(GetWeakSelf(), [this] { AfterPause(); });
};

}  // namespace

extern const LogicRegistryRecord kUiWindowNavigator = LogicRegistryRecord::Of<UiWindowNavigator>();

}  // namespace bl::vpn_features
