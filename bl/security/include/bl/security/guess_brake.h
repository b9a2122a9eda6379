// Slows down guessing of passwords, at prompts and by other programs.
#pragma once

#include <functional>

#include "tuva/service_locator.h"

namespace bl::security {

// The kind of password that a check compares, or `None`. Each kind has its own queue, so that programs that
// guess don't delay prompts.
enum class Guess { None, AtPrompt, OfProgram };

struct IGuessBrake : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x5E1F0B7A};
    // Returns the result of `check`; if that is `refusal`, only after five seconds or when the product stops.
    // Each refused password delays the next one, so guessing in parallel gains nothing. Passwords that still
    // wait when the product stops are refused unchecked.
    virtual tuva::result_t Check(Guess guess, const std::function<tuva::result_t()>& check,
                                 tuva::result_t refusal) = 0;
};

// Calls IGuessBrake::Check, or just `check` if the product isn't running.
tuva::result_t CheckSlowly(tuva::IServiceLocator& locator, Guess guess,
                           const std::function<tuva::result_t()>& check, tuva::result_t refusal);

}  // namespace bl::security
