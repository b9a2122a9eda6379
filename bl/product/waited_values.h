// Waits for two values that other components pass only to callbacks. Late answers are ignored.
#pragma once

#include <chrono>
#include <mutex>

#include "bl/vpn/provider_mode.h"
#include "bl/vpn/providers.h"
#include "tuva/service_locator.h"

namespace bl::product {

// Waits for at most ten seconds. A timeout leaves `token` unchanged. Throws if the request can't be made.
tuva::result_t GetPortalAccessToken(tuva::IServiceLocator& locator, tuva::string16_t& token);

class VpnProviderModeFacade final : public tuva::Implements<vesp::IVpnProviderModeCallback> {
public:
    // Returns the most preferred provider if there is no answer in time. Doesn't keep the locator, because
    // the requester may hold this object indefinitely.
    tuva::result_t RequestMode(tuva::IServiceLocator& locator, vesp::VpnProviderMode& mode,
                               std::chrono::milliseconds timeout = std::chrono::seconds(5));

    tuva::result_t OnVpnProviderModeReceived(const vesp::VpnProviderMode& mode) override;

private:
    std::mutex mutex_;
    vesp::VpnProviderMode current_{vesp::GetSupportedVpnProviders().front(),
                                   vesp::VpnProviderModeSource::RegionalSettings};
};

}  // namespace bl::product
