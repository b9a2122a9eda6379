// The environment variables for a process that is started for a user.
#pragma once

#include <utility>
#include <vector>

#include "tuva/string.h"
#include "winapi/types.h"

namespace tuva::windows {

class EnvironmentBlock {
public:
    // `inherit` adds the variables of this process. Throws WindowsErrorException.
    explicit EnvironmentBlock(winapi::HANDLE userToken, bool inherit = false);

    // Ignores the case of A to Z in names. An empty value removes an existing variable.
    void Set(std::u16string_view name, std::u16string_view value);

    // Returns the block for CreateProcessAsUserW with CREATE_UNICODE_ENVIRONMENT.
    string16_t Build() const;

private:
    std::vector<std::pair<string16_t, string16_t>> variables_;
};

}  // namespace tuva::windows
