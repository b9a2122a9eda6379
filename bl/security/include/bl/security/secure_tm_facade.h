// The task manager for programs other than the user interface. Most operations on profiles require a
// permission.
#pragma once

#include "bl/security/secure_desktop.h"
#include "ostrel/tm_facade.h"

namespace secure_Ostrel_tm_facade {

using RequestReason = huxwend_common::secure_desktop_request_reason;

// Implemented by the host for each client.
struct ITmFacadeAuthorizer : tuva::IObject {
    // Returns 0 to permit the operation. A positive result turns into 0x80000066, and a failure is passed on.
    virtual tuva::result_t Check(RequestReason reason) = 0;
};

struct ISecureOstrelTmFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A5F531A};
    virtual tuva::result_t Create(std::uint32_t clientProcessId, ITmFacadeAuthorizer* authorizer,
                                  tuva::InterfacePtr<ost::IOstrelTmFacade>& facade) = 0;
};

}  // namespace secure_Ostrel_tm_facade
