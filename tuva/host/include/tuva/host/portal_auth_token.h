// Tokens that open the customer portal in a browser without another sign-in.
#pragma once

#include "tuva/host/portal_client.h"

namespace tolk {

// Called once for each request, unless canceled, and never from within a call.
struct IPortalAuthTokenCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8F75C39A};
    // `result` is 0x80000063 if the client isn't connected. The token is secret.
    virtual tuva::result_t OnCompleted(tuva::result_t result, std::string_view token) = 0;
};

struct IPortalAuthTokenProvider : tuva::IObject {
    virtual tuva::result_t RequestToken(IPortalAuthTokenCallback* callback,
                                        tuva::InterfacePtr<IOperationController>& controller) = 0;
};

struct IPortalAuthTokenProviderFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xAD883187};
    virtual tuva::result_t CreateAuthTokenProvider(
        ITolkClient* client, tuva::InterfacePtr<IPortalAuthTokenProvider>& provider) = 0;
};

}  // namespace tolk
