// A user's environment variables, for a process that is started for him.
#pragma once

#include <utility>
#include <vector>

#include "tuva/string.h"
#include "winapi/types.h"

namespace tuva::windows {

class EnvironmentBlock {
public:
    // With `inherit` the variables of the own process are in it too. Throws WindowsErrorException.
    explicit EnvironmentBlock(winapi::HANDLE userToken, bool inherit = false);

    // Names match without regard to the case of A to Z. An empty value removes the variable.
    void Set(std::u16string_view name, std::u16string_view value);

    // As CreateProcessAsUserW takes it, with CREATE_UNICODE_ENVIRONMENT.
    string16_t Build() const;

private:
    std::vector<std::pair<string16_t, string16_t>> variables_;
};

}  // namespace tuva::windows
