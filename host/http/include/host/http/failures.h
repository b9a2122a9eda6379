#pragma once

#include <string>

#include "tuva/result.h"

namespace host::http {

// Tells users why a request failed.
std::string WordFailure(tuva::result_t result);

}  // namespace host::http
