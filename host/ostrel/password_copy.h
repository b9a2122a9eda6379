// A second copy of the product's password protection. Profiles that are lost, or that an upgrade can't
// migrate, are reset, which alone would leave the product unprotected.
#pragma once

#include "profiles.h"

namespace host {

class PasswordCopy {
public:
    // Restores the protection if the profiles aren't `whole` and have none. Throws if LoadStore fails.
    void Open(const tuva::string16_t& path, Profiles& profiles, bool whole);
    // Call it after the profiles were stored. The next call retries a failed update.
    void Follow(Profiles& profiles);

private:
    tuva::string16_t path_;
    ost::Blob stored_;
};

}  // namespace host
