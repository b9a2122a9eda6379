#pragma once

#include <string>

#include "tuva/result.h"

namespace host::http {

// Why a request failed, for a person.
std::string WordFailure(tuva::result_t result);

}  // namespace host::http
