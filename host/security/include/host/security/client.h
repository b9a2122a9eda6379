// Functions for commands that act as another program.
#pragma once

#include <functional>

#include "host/process/package.h"
#include "tuva/host/authentication_services.h"

namespace host {

// Expects the words LOGIN PASSWORD.
tuva::PasswordAnswer ReadLogin(Host& host, Arguments words);

// Runs `calls` as remote calls from a new process of the program, in the session of the machine's user. The
// process ends afterwards.
void CallAsProgram(std::string_view program, const std::function<void()>& calls);

}  // namespace host
