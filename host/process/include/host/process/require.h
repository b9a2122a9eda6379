// Failures that a person reads: one plain line, where tuva::Check would give a call stack.
#pragma once

#include <stdexcept>
#include <string>

#include "tuva/result.h"

namespace host {

std::string PlainWords(tuva::result_t result);

inline void Require(bool success, const std::string& problem) {
    if (!success) throw std::runtime_error(problem);
}

// "its core did not start: Not found"; without a step the result's words alone.
inline void Require(tuva::result_t result, const std::string& step = {}) {
    if (Succeeded(result)) return;
    throw std::runtime_error((step.empty() ? "" : step + ": ") + PlainWords(result));
}

// Any exception in one line, without the places and the call stack of the framework's.
std::string PlainWords(const std::exception& error);

}  // namespace host
