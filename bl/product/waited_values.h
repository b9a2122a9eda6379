// Two values that others only answer to a callback. Whoever needs them at once waits here, by the machine's
// clock; an answer that comes too late is dropped.
#pragma once

#include <chrono>
#include <mutex>

#include "bl/vpn/provider_mode.h"
#include "bl/vpn/providers.h"
#include "tuva/service_locator.h"

namespace bl::product {

// Waits ten seconds at most, and leaves `token` alone after them. Throws when nobody can be asked.
tuva::result_t GetPortalAccessToken(tuva::IServiceLocator& locator, tuva::string16_t& token);

class VpnProviderModeFacade final : public tuva::Implements<vesp::IVpnProviderModeCallback> {
public:
    // Without an answer in time it is the most preferred provider. The locator isn't kept: the requester
    // holds this object for as long as it likes.
    tuva::result_t RequestMode(tuva::IServiceLocator& locator, vesp::VpnProviderMode& mode,
                               std::chrono::milliseconds timeout = std::chrono::seconds(5));

    tuva::result_t OnVpnProviderModeReceived(const vesp::VpnProviderMode& mode) override;

private:
    std::mutex mutex_;
    vesp::VpnProviderMode current_{vesp::GetSupportedVpnProviders().front(),
                                   vesp::VpnProviderModeSource::RegionalSettings};
};

}  // namespace bl::product
