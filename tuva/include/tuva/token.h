// Whose rights the calling thread acts with.
#pragma once

#include "tuva/handle.h"

namespace tuva::windows {

// The thread acts as the process, whoever it impersonated; the end gives the identity back.
class RevertToSelfScope {
public:
    RevertToSelfScope();
    ~RevertToSelfScope();  // ends the process when the identity can't be restored
    RevertToSelfScope(const RevertToSelfScope&) = delete;
    RevertToSelfScope& operator=(const RevertToSelfScope&) = delete;

private:
    Handle token_;
};

}  // namespace tuva::windows
