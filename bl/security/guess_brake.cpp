#include "bl/security/guess_brake.h"

#include <condition_variable>
#include <mutex>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/security/outside_calls.h"
#include "tuva/windows/token.h"

namespace bl::security {
namespace {

using namespace product_platform;
using tuva::result_t;

// A mutex that serves callers in order. Otherwise, a program that keeps guessing could shut out the rest.
class Turn {
public:
    void lock() {
        std::unique_lock lock(mutex_);
        const std::uint64_t own = last_++;
        passed_.wait(lock, [&] { return own == current_ || ended_; });
    }
    void unlock() {
        std::scoped_lock lock(mutex_);
        ++current_;
        passed_.notify_all();
    }
    // From now on, no caller waits.
    void End() {
        std::scoped_lock lock(mutex_);
        ended_ = true;
        passed_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable passed_;
    std::uint64_t current_ = 0, last_ = 0;
    bool ended_ = false;
};

class GuessBrake final : public Logic<GuessBrake, Publishes<IGuessBrake>, Follows<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x5E1F0B7B};
    static constexpr char kName[] = "GuessBrake";
    using Logic::Logic;

    // Releases waiting callers early: the stop fails if they still hold product objects at its end.
    result_t OnGoingToStop() override {
        callers_.End();
        atPrompts_.End();
        ofPrograms_.End();
        return tuva::sOk;
    }
    void Shutdown() override { std::ignore = OnGoingToStop(); }

    // Keeps the turn during the check, which must not open a prompt or wait for another turn.
    result_t Check(Guess guess, const std::function<result_t()>& check, result_t refusal) override {
        constexpr std::uint32_t kFiveSeconds = 5000;
        std::unique_lock<Turn> turn;
        if (guess != Guess::None) {
            turn = std::unique_lock(guess == Guess::AtPrompt ? atPrompts_ : ofPrograms_);
            if (!callers_.Wait(0)) return refusal;
        }
        const result_t result = check();
        if (result == refusal) std::ignore = callers_.Wait(kFiveSeconds);
        return result;
    }

private:
    CallerDelay callers_{*this};
    Turn atPrompts_, ofPrograms_;
};

}  // namespace

result_t CheckSlowly(tuva::IServiceLocator& locator, Guess guess, const std::function<result_t()>& check,
                     result_t refusal) {
    tuva::InterfacePtr<IGuessBrake> brake;
    {
        const tuva::windows::RevertToSelfScope asService;  // the lookup may create the logic
        brake = tuva::TryGet<IGuessBrake>(locator);
    }
    return brake ? brake->Check(guess, check, refusal) : check();
}

extern const LogicRegistryRecord kGuessBrake = LogicRegistryRecord::Of<GuessBrake>();

}  // namespace bl::security
