/*
 * Checks the brake that slows down password guessing: after a refusal, the next guess of the same
 * kind waits five seconds on the simulated clock. Check blocks meanwhile, so each guess runs on
 * its own thread and the test advances the clock.
 */
#include "bl/security/guess_brake.h"

#include <future>

#include "testing/logic_test.h"
#include "winapi/machine/clock.h"

namespace bl::security {

extern const product_platform::LogicRegistryRecord kGuessBrake;

namespace {

using namespace std::chrono_literals;

struct GuessBrakeTest : vesp::LogicTest {
    GuessBrakeTest() { Register(kGuessBrake); }

    // Runs on its own thread.
    std::future<tuva::result_t> Try(Guess guess, tuva::result_t answer) {
        // The brake is fetched on the calling thread, before the new one starts.
        return std::async(std::launch::async, [=, this, brake = Get<IGuessBrake>()] {
            const auto check = [&] { return ++checks, answer; };
            return brake->Check(guess, check, tuva::eAccessDenied);
        });
    }
    // Returns while the refusal still blocks the queue.
    std::future<tuva::result_t> Fail(Guess guess) {
        auto guessed = Try(guess, tuva::eAccessDenied);
        machine.clock().AwaitSleepers(1);
        return guessed;
    }

    std::atomic<int> checks = 0;
};

TEST_F(GuessBrakeTest, DelaysTheNextPasswordOfTheSameKindAfterARefusal) {
    auto wrong = Fail(Guess::OfProgram);
    auto right = Try(Guess::OfProgram, tuva::sOk);
    EXPECT_EQ(Try(Guess::AtPrompt, tuva::sOk).get(), tuva::sOk);
    EXPECT_EQ(Try(Guess::None, tuva::sOk).get(), tuva::sOk);
    machine.clock().Advance(4s);
    EXPECT_EQ(right.wait_for(20ms), std::future_status::timeout);
    // The three are the refused guess and the two of other kinds. After four seconds the waiting
    // one has not even been checked; the fifth second releases it.
    EXPECT_EQ(checks, 3);
    machine.clock().Advance(1s);
    EXPECT_EQ(wrong.get(), tuva::eAccessDenied);
    EXPECT_EQ(right.get(), tuva::sOk);
}

TEST_F(GuessBrakeTest, RefusesWaitingPasswordsWhenTheProductStops) {
    std::vector<std::future<tuva::result_t>> guesses;
    guesses.push_back(Fail(Guess::OfProgram));
    for (int i = 0; i < 5; ++i) guesses.push_back(Try(Guess::OfProgram, tuva::sOk));
    Stop();
    for (auto& guess : guesses) EXPECT_EQ(guess.get(), tuva::eAccessDenied);
    // Just the first guess was checked; the five waiting ones got the refusal value without a
    // check.
    EXPECT_EQ(checks, 1);
    EXPECT_EQ(
        CheckSlowly(*locator, Guess::OfProgram, [] { return tuva::sOk; }, tuva::eAccessDenied), tuva::sOk);
}

}  // namespace
}  // namespace bl::security
