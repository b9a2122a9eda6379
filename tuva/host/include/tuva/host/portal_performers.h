// The portal's part in moving an anonymous registration into a customer's account.
#pragma once

#include "tuva/host/portal_client.h"

namespace tolk {

// The portal can't release the anonymous registration: the product has to leave it by itself.
inline constexpr tuva::result_t eMustUnregister = tuva::Result(0xA2CE0074);

// One of them is called for a start, unless it was cancelled; never from inside a call.
struct IDeanonymizationPerformerCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x41273B80};
    virtual tuva::result_t OnCompleted() = 0;
    virtual tuva::result_t OnFailed(tuva::result_t result, std::optional<bool> mayRetry) = 0;
};

struct IDeanonymizationPerformer : tuva::IObject {
    virtual tuva::result_t Start(std::string_view id, IDeanonymizationPerformerCallback* callback,
                                 tuva::InterfacePtr<IOperationController>& controller) = 0;
};

// Its performers leave the anonymous registration. The token stays good for the next one.
struct IDeanonymizationPerformerFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC38A77F1};
    virtual tuva::result_t CreatePerformer(ITolkClient* client, std::string_view token,
                                           tuva::InterfacePtr<IDeanonymizationPerformer>& performer) = 0;
};

// Its performers make the anonymous registration a named one.
struct IAnonymousIdPerformerFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4F1080AF};
    virtual tuva::result_t CreatePerformer(ITolkClient* client,
                                           tuva::InterfacePtr<IDeanonymizationPerformer>& performer) = 0;
};

}  // namespace tolk
