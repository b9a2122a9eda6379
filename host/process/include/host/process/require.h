// Failures that a person reads: one plain line, where tuva::Check would give a call stack.
#pragma once

#include <stdexcept>
#include <string>

#include "tuva/result.h"

namespace host {

inline void Require(bool success, const std::string& problem) {
    if (!success) throw std::runtime_error(problem);
}

// "its core did not start: Not found"; without a step the result's text alone.
inline void Require(tuva::result_t result, const std::string& step = {}) {
    if (Succeeded(result)) return;
    const std::string reason(tuva::GetResultCodeText(result));
    throw std::runtime_error(step.empty() ? reason : step + ": " + reason);
}

// Any exception in one line, without the places and the call stack of the framework's.
std::string PlainWords(const std::exception& error);

}  // namespace host
