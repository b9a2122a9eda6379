// Describes failures to people in one plain line, without the call stack of tuva::Check.
#pragma once

#include <stdexcept>
#include <string>

#include "tuva/result.h"

namespace host {

std::string PlainWords(tuva::result_t result);

inline void Require(bool success, const std::string& problem) {
    if (!success) throw std::runtime_error(problem);
}

// Throws "the product's core didn't start: Not found", or only "Not found" without a step.
inline void Require(tuva::result_t result, const std::string& step = {}) {
    if (Succeeded(result)) return;
    throw std::runtime_error((step.empty() ? "" : step + ": ") + PlainWords(result));
}

// Describes any exception in one line, without source locations and call stacks.
std::string PlainWords(const std::exception& error);

}  // namespace host
