// The product's password protection, kept a second time. Profiles that are lost, or that an upgrade can't
// take over, start anew as after the installation, and that alone would open the product to everybody.
#pragma once

#include "profiles.h"

namespace host {

class PasswordCopy {
public:
    // Gives the protection back to profiles that were not `whole` and have none now. Throws when the copy is
    // there and can't be read.
    void Open(const tuva::string16_t& path, Profiles& profiles, bool whole);
    // After the profiles were stored. What fails is tried again the next time.
    void Follow(Profiles& profiles);

private:
    tuva::string16_t path_;
    ost::Blob stored_;
};

}  // namespace host
