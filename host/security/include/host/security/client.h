// For commands that a person gives to another program of the product.
#pragma once

#include <functional>

#include "host/process/package.h"
#include "tuva/host/authentication_services.h"

namespace host {

// Of the words LOGIN PASSWORD.
tuva::PasswordAnswer ReadLogin(Host& host, Arguments words);

// As a new process of the program, which the machine's user has started. It ends with the calls.
void CallAsProgram(std::string_view program, const std::function<void()>& calls);

}  // namespace host
