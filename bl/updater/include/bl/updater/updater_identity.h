// Identifies this installation to the update servers.
#pragma once

#include "tuva/guid.h"
#include "tuva/structure.h"

namespace updater {

struct UpdaterClientIdentity {
    std::uint32_t applicationId = 0;  // 0: the build is unknown
    std::uint8_t requestNumber = 0;
    tuva::Guid installationId{};
    std::array<std::uint32_t, 4> buildNumber{};
    TUVA_RECORD(UpdaterClientIdentity, 0x236C2371, applicationId, requestNumber, installationId, buildNumber)
};

struct IUpdaterIdentity : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x9C1CC97E};
    // Returns an UpdaterClientIdentity with the next request number. On failure, `identity` stays unchanged.
    virtual tuva::result_t GetClientIdentity(tuva::any_struct_t& identity) = 0;
};

}  // namespace updater
