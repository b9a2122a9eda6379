// Makes guessing passwords slow, whichever way they come.
#pragma once

#include <functional>

#include "tuva/service_locator.h"

namespace bl::security {

// What a check is about to compare. The two kinds of password have a turn each: programs that guess must not
// keep out the user, who enters his at a prompt.
enum class Guess { None, AtPrompt, OfProgram };

struct IGuessBrake : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E1F0B7A};
    // Answers as `check` does, but a refusal only after five seconds, or when the product stops. Passwords
    // are checked one after the other, in the order of their coming, and a refused one keeps its turn for
    // that time: so guessing in parallel gains nothing. Who still waits for his turn when the product stops
    // is refused unchecked.
    virtual tuva::result_t Check(Guess guess, const std::function<tuva::result_t()>& check,
                                 tuva::result_t refusal) = 0;
};

// No product, no brake.
tuva::result_t CheckSlowly(tuva::IServiceLocator& locator, Guess guess,
                           const std::function<tuva::result_t()>& check, tuva::result_t refusal);

}  // namespace bl::security
