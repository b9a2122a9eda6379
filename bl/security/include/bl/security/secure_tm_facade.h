// The task manager for programs other than the user interface: each use of a profile needs a right.
#pragma once

#include "bl/security/secure_desktop.h"
#include "ostrel/tm_facade.h"

namespace secure_Ostrel_tm_facade {

using RequestReason = huxwend_common::secure_desktop_request_reason;

// The host's, one for each client.
struct ITmFacadeAuthorizer : tuva::IObject {
    // 0 authorises. Above 0 the call answers 0x80000066; a failure is its answer.
    virtual tuva::result_t Check(RequestReason reason) = 0;
};

struct ISecureOstrelTmFacadeFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x3A5F531A};
    virtual tuva::result_t Create(std::uint32_t clientProcessId, ITmFacadeAuthorizer* authorizer,
                                  tuva::InterfacePtr<ost::IOstrelTmFacade>& facade) = 0;
};

}  // namespace secure_Ostrel_tm_facade
