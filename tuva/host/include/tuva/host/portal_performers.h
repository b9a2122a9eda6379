// Portal operations that move an anonymous registration to a customer's account.
#pragma once

#include "tuva/host/portal_client.h"

namespace tolk {

// The portal can't release the anonymous registration; the product must unregister itself.
inline constexpr tuva::result_t eMustUnregister = tuva::Result(0xA2CE0074);

// Each start calls one of these methods, unless canceled, and never from within a call.
struct IDeanonymizationPerformerCallback : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x41273B80};
    virtual tuva::result_t OnCompleted() = 0;
    virtual tuva::result_t OnFailed(tuva::result_t result, std::optional<bool> mayRetry) = 0;
};

struct IDeanonymizationPerformer : tuva::IObject {
    virtual tuva::result_t Start(std::string_view id, IDeanonymizationPerformerCallback* callback,
                                 tuva::InterfacePtr<IOperationController>& controller) = 0;
};

// Creates performers that end the anonymous registration. The token remains valid for the next registration.
struct IDeanonymizationPerformerFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xC38A77F1};
    virtual tuva::result_t CreatePerformer(ITolkClient* client, std::string_view token,
                                           tuva::InterfacePtr<IDeanonymizationPerformer>& performer) = 0;
};

// Creates performers that turn the anonymous registration into a named one.
struct IAnonymousIdPerformerFactory : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x4F1080AF};
    virtual tuva::result_t CreatePerformer(ITolkClient* client,
                                           tuva::InterfacePtr<IDeanonymizationPerformer>& performer) = 0;
};

}  // namespace tolk
