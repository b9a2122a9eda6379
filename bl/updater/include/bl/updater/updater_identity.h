// Who asks for updates.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace updater {

struct UpdaterClientIdentity {
    std::uint32_t applicationId = 0;  // 0: the build isn't known
    std::uint8_t requestNumber = 0;
    tuva::Guid installationId{};
    std::array<std::uint32_t, 4> buildNumber{};
    TUVA_RECORD(UpdaterClientIdentity, 0x236C2371, applicationId, requestNumber, installationId, buildNumber)
};

struct IUpdaterIdentity : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9C1CC97E};
    // An UpdaterClientIdentity, with the next request number. A failure leaves the argument as it was.
    virtual tuva::result_t GetClientIdentity(tuva::any_struct_t& identity) = 0;
};

}  // namespace updater
